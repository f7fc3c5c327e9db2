const sentences = new Intl.Segmenter("zh", { granularity: "sentence" });
const PAUSE = /[\s。！？.!?；;]/u;

/**
 * Cuts a text into pieces of at most so many tokens, between sentences where it can. Each is as long as the
 * limit allows, since a scrap of a few words is near to every short question. Joined they are the whole text.
 */
export function splitToTokenLimit(
  text: string,
  countTokens: (text: string) => number,
  limit = 128,
): string[] {
  const fits = (piece: string) => countTokens(piece) <= limit;
  const pieces: string[] = [];
  for (const part of text ? fittingParts(text, fits) : []) {
    const last = pieces.at(-1);
    if (last !== undefined && fits(last + part)) pieces[pieces.length - 1] = last + part;
    else pieces.push(part);
  }
  return pieces;
}

/** Sentences, and halves of those that are too long. */
function fittingParts(text: string, fits: (piece: string) => boolean): string[] {
  if (fits(text)) return [text];
  const parts = Array.from(sentences.segment(text), ({ segment }) => segment);
  return (parts.length > 1 ? parts : halves(text)).flatMap((part) => fittingParts(part, fits));
}

/** Two pieces, cut behind the last pause before the middle unless that is far away. */
function halves(sentence: string): string[] {
  const characters = Array.from(sentence);
  if (characters.length < 2) throw new Error("embedding_token_limit");
  const middle = Math.floor(characters.length / 2);
  const earliest = Math.floor(middle / 2);
  const pause = characters.findLastIndex(
    (character, at) => at <= middle && at >= earliest && PAUSE.test(character),
  );
  const cut = pause < 0 ? middle : Math.min(pause + 1, characters.length - 1);
  return [characters.slice(0, cut).join(""), characters.slice(cut).join("")];
}
