export interface DiffLine {
  kind: "add" | "del" | "same" | "hunk";
  text: string;
}

/** The largest product of the two line counts that is aligned; the table then takes 8 MB. */
const CELL_LIMIT = 2_000_000;

function splitLines(text: string): string[] {
  const lines = text.split(/\r?\n/);
  if (lines.at(-1) === "") lines.pop();
  return lines;
}

const allAs = (kind: DiffLine["kind"], lines: string[]) => lines.map((text) => ({ kind, text }));

/** For every pair of starting lines, the length of the longest common subsequence from there on. */
function commonLengths(a: string[], b: string[]): (i: number, j: number) => number {
  const width = b.length + 1;
  const table = new Uint32Array((a.length + 1) * width);
  const at = (i: number, j: number) => table[i * width + j]!;
  for (let i = a.length - 1; i >= 0; i--)
    for (let j = b.length - 1; j >= 0; j--)
      table[i * width + j] =
        a[i] === b[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1));
  return at;
}

/** How one text became another, line by line. Very long texts count as replaced whole. */
export function diffLines(oldText: string, newText: string): DiffLine[] {
  const [a, b] = [splitLines(oldText), splitLines(newText)];
  const lines: DiffLine[] = [];
  let [i, j] = [0, 0];
  if (a.length * b.length <= CELL_LIMIT) {
    const common = commonLengths(a, b);
    while (i < a.length && j < b.length) {
      if (a[i] === b[j]) {
        lines.push({ kind: "same", text: a[i++]! });
        j++;
      } else if (common(i + 1, j) >= common(i, j + 1)) lines.push({ kind: "del", text: a[i++]! });
      else lines.push({ kind: "add", text: b[j++]! });
    }
  }
  return [...lines, ...allAs("del", a.slice(i)), ...allAs("add", b.slice(j))];
}

const SIGNS: Record<string, DiffLine["kind"]> = { "+": "add", "-": "del", " ": "same" };

/** The lines of one file's unified diff. Inside a hunk, "--- x" is the removed line "-- x", not a header. */
export function unifiedToLines(diff: string): DiffLine[] {
  let isInHunk = false;
  return splitLines(diff).flatMap((line): DiffLine[] => {
    if (line.startsWith("@@")) {
      isInHunk = true;
      return [{ kind: "hunk", text: line }];
    }
    const isHeader = !isInHunk && /^(\+\+\+|---) /.test(line);
    if (isHeader || !line || line === "\\ No newline at end of file") return [];
    const kind = SIGNS[line[0]!];
    return [kind ? { kind, text: line.slice(1) } : { kind: "same", text: line }];
  });
}

export function diffStats(lines: readonly DiffLine[]): { added: number; removed: number } {
  const count = (counted: DiffLine["kind"]) => lines.filter(({ kind }) => kind === counted).length;
  return { added: count("add"), removed: count("del") };
}
