import type { SessionTurn } from "#api";

/**
 * Makes one turn of what a speaker says in a row, with the id and time of its last piece. A turn that has
 * reached `longest` characters takes no more.
 */
export function joinTurns(pieces: readonly SessionTurn[], longest = Infinity): SessionTurn[] {
  const turns: SessionTurn[] = [];
  for (const piece of pieces) {
    const last = turns.at(-1);
    if (last?.role !== piece.role || last.text.length >= longest) turns.push(piece);
    else turns[turns.length - 1] = { ...piece, text: `${last.text}\n\n${piece.text}` };
  }
  return turns;
}
