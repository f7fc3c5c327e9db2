/** The most that a model gets of one result; the bytes are those of UTF-8. */
export const MAX_OUTPUT_BYTES = 65_536;
export const MAX_OUTPUT_LINES = 2000;

interface Truncation {
  text: string;
  truncated: boolean;
  totalLines: number;
  totalBytes: number;
  keptLines: number;
}

/** As many whole lines from one end of a text as the limits allow. */
export function truncateText(text: string, keep: "head" | "tail"): Truncation {
  const lines = text.split("\n");
  const total = { totalLines: lines.length, totalBytes: Buffer.byteLength(text) };
  if (total.totalBytes <= MAX_OUTPUT_BYTES && lines.length <= MAX_OUTPUT_LINES) {
    return { text, truncated: false, ...total, keptLines: lines.length };
  }
  const lineAt = (index: number) => (keep === "head" ? lines[index] : lines.at(-1 - index))!;
  const most = Math.min(lines.length, MAX_OUTPUT_LINES);
  let kept = 0;
  for (let bytes = -1; kept < most; kept++) {
    bytes += Buffer.byteLength(lineAt(kept)) + 1;
    if (bytes > MAX_OUTPUT_BYTES) break;
  }
  const rest = keep === "head" ? lines.slice(0, kept) : lines.slice(lines.length - kept);
  return { text: rest.join("\n"), truncated: true, ...total, keptLines: kept };
}
