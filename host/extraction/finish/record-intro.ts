import { shorten } from "#text";

const MAX_INTRO_CHARS = 1000;
const MAX_POINTS = 5;
const CHARS_PER_POINT = 30;
/** The characters that a point needs for its mark and its line break. */
const POINT_OVERHEAD = 4;
/** With fewer characters than this there is no room for points. */
const SMALLEST_SPLIT = 60;

const HEADING = /^\s*#{1,6}\s/;
const FENCE = /^(```|~~~)/;

const sentences = new Intl.Segmenter("zh", { granularity: "sentence" });

/**
 * The few lines with which a record's page opens, made without a model: the summary itself where it is
 * short beside the record, else its points. `parts`: the summaries of the windows, where no whole one
 * was written.
 */
export function recordIntro(summary: string, sourceLength = 0, parts?: readonly string[]): string {
  const budget = sourceLength
    ? Math.min(MAX_INTRO_CHARS, sourceLength, Math.ceil(sourceLength * 0.15 + 30))
    : MAX_INTRO_CHARS;
  const whole = summary.trim();
  if (!parts && whole.length <= budget) return whole;

  const points = (parts ?? passagesOf(whole)).map(pointText).filter(Boolean);
  if (points.length < 2 || budget < SMALLEST_SPLIT) {
    return clipAtSentence(points.length === 1 ? points[0]! : whole, budget);
  }
  const count = Math.min(points.length, MAX_POINTS, Math.floor(budget / CHARS_PER_POINT));
  const room = Math.floor((budget - POINT_OVERHEAD * count) / count);
  const chosen = (parts ? spread(points, count) : points.slice(0, count)).map((point) =>
    clipAtSentence(point, room),
  );
  if (parts) return chosen.map((point) => `- ${point}`).join("\n");
  const [overview, ...others] = chosen;
  return `${overview}\n\n${others.map((point) => `- ${point}`).join("\n")}`;
}

/** The lines that say something; of a single one its sentences. */
function passagesOf(summary: string): string[] {
  const lines = contentLines(summary);
  return lines.length === 1 ? sentencesOf(lines[0]!) : lines;
}

function contentLines(text: string): string[] {
  return text
    .split(/\r?\n/)
    .filter((line) => line.trim() && !HEADING.test(line) && !FENCE.test(line));
}

function sentencesOf(text: string): string[] {
  return Array.from(sentences.segment(text), ({ segment }) => segment);
}

/** Evenly over the whole list, its first and last included. */
function spread(points: readonly string[], count: number): string[] {
  const step = (points.length - 1) / (count - 1);
  return Array.from({ length: count }, (_, index) => points[Math.round(index * step)]!);
}

/** The first sentence of a text's first line with content, without the mark of a list or quotation. */
function pointText(text: string): string {
  const line = contentLines(text)[0] ?? text.trim().split(/\r?\n/)[0] ?? "";
  const said = line.trim().replace(/^([-*+]\s+|\d+[.)]\s+|>\s*|#{1,6}\s+)/, "");
  return (sentencesOf(said)[0] ?? said).trim();
}

/** Cuts a text behind its last sentence that fits; a first sentence that is too long ends in "…". */
function clipAtSentence(text: string, budget: number): string {
  if (text.length <= budget) return text;
  let end = 0;
  for (const { segment, index } of sentences.segment(text)) {
    const sentenceEnd = index + segment.trimEnd().length;
    if (sentenceEnd > budget) break;
    end = sentenceEnd;
  }
  return end > 0 ? text.slice(0, end) : `${shorten(text, budget - 1).trimEnd()}…`;
}
