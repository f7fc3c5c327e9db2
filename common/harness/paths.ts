/** Where files of an old absolute path prefix lie after a restore. */
export interface PathMapping {
  from: string;
  to: string;
}

/** A path with forward slashes and no slash at its end; the root alone becomes the empty text. */
export function normalized(path: string): string {
  return path.replaceAll("\\", "/").replace(/(?<!\/)\/+$/, "");
}

/** Whether a normalised path is the root or lies below it; Windows roots ignore letter case. */
export function contains(root: string, path: string): boolean {
  const windows = /^([a-z]:\/|\/\/)/i.test(root);
  const [folder, file] = windows ? [root.toLowerCase(), path.toLowerCase()] : [root, path];
  return file === folder || file.startsWith(`${folder}/`);
}

/** The present location of an absolute path that a restored session still names by its old one. */
export function restoredPath(input: string, mappings: readonly PathMapping[] = []): string {
  const path = normalized(input);
  if (!path.startsWith("/") && !/^[a-z]:\//i.test(path)) return input;
  const moves = mappings
    .map(({ from, to }) => ({ from: normalized(from), to: normalized(to) }))
    .filter(({ from, to }) => from && to && from !== to);
  if (moves.some(({ to }) => contains(to, path))) return input;

  let best: PathMapping | undefined;
  for (const move of moves) {
    if (contains(move.from, path) && move.from.length > (best?.from.length ?? 0)) best = move;
  }
  return best ? best.to + path.slice(best.from.length) : input;
}

/** The mappings after files have moved again: the earlier ones lead on to where their files lie now. */
export function withMoves(
  earlier: readonly PathMapping[] = [],
  moves: readonly PathMapping[],
): PathMapping[] {
  const paths = new Map(earlier.map(({ from, to }) => [from, restoredPath(to, moves)]));
  for (const { from, to } of moves) paths.set(from, to);
  return [...paths]
    .map(([from, to]) => ({ from, to }))
    .filter(({ from, to }) => from && normalized(from) !== normalized(to));
}
