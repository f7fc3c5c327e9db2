import type { Transcript, TranscriptSentence } from "../conversations/transcripts.ts";

const TIME = String.raw`(?:(?:(\d{1,2}):)?(\d{1,2}):(\d{2})[.,](\d{1,3}))`;
const CUE = new RegExp(String.raw`^\s*${TIME}\s*-->\s*${TIME}`);

/** The time of a single word, which only automatic captions have. */
const WORD_TIME = /<\d\d:\d\d:\d\d\.\d{3}>/;

/** Reads a SubRip or WebVTT file as a transcript; without a cue it has no sentences. */
export function parseSubtitles(raw: string, kind: "srt" | "vtt"): Transcript {
  const text = raw.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n");
  const said = text.split(/\n(?:[ \t]*\n)+/).flatMap((block) => cueSentences(block, kind));
  const sentences = withNames(WORD_TIME.test(text) ? withoutRepeats(said) : said);
  return {
    text: sentences.map((sentence) => sentence.text).join("\n"),
    sentences,
    durationMs: sentences.at(-1)?.endMs ?? null,
    provider: kind,
    model: null,
  };
}

const NAMED = /^(?<speaker>[^:：]{1,60})(?::\s|：)\s*(?<text>.+)/;

/** Calls without voice tags have a name before the words of each cue; films only here and there. */
function withNames(sentences: TranscriptSentence[]): TranscriptSentence[] {
  const named = sentences.map((said) =>
    said.speaker ? said : { ...said, ...NAMED.exec(said.text)?.groups },
  );
  const speakers = new Set(named.map(({ speaker }) => speaker));
  return speakers.size > 1 && !speakers.has(null) ? named : sentences;
}

/** Roll-up captions show each line twice: alone, and then above the next one. */
function withoutRepeats(sentences: TranscriptSentence[]): TranscriptSentence[] {
  let last = "";
  return sentences.flatMap((sentence) => {
    const { text } = sentence;
    const isRepeat = last !== "" && `${text} `.startsWith(`${last} `);
    const fresh = isRepeat ? text.slice(last.length).trim() : text;
    last = fresh || last;
    return fresh ? { ...sentence, text: fresh } : [];
  });
}

function cueSentences(block: string, kind: "srt" | "vtt"): TranscriptSentence[] {
  const lines = block.split("\n").map((line) => line.trimEnd());
  if (kind === "vtt" && /^(WEBVTT|NOTE|STYLE|REGION)\b/.test(lines[0] ?? "")) return [];
  const cueAt = lines.findIndex((line) => CUE.test(line));
  const times = CUE.exec(lines[cueAt] ?? "");
  if (!times) return [];

  const [beginMs, endMs] = [milliseconds(times.slice(1, 5)), milliseconds(times.slice(5, 9))];
  const body = lines.slice(cueAt + 1).join("\n");
  return voices(body)
    .map(({ speaker, text }) => ({ beginMs, endMs, text: cleanText(text), speaker }))
    .filter((sentence) => sentence.text !== "");
}

function milliseconds([hours = "0", minutes, seconds, fraction = ""]: (
  | string
  | undefined
)[]): number {
  const whole = (Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds);
  return whole * 1000 + Number(fraction.padEnd(3, "0"));
}

/** The pieces of a cue by who says them; without a voice tag, all of it by nobody known. */
function voices(body: string): { speaker: string | null; text: string }[] {
  const [unvoiced = "", ...spans] = body.split(/<v(?:\.[^\s<>]*)?\s(?=[^<>]*>)/);
  if (spans.length === 0) return [{ speaker: null, text: unvoiced }];
  return spans.map((span) => {
    const nameEnd = span.indexOf(">");
    const [text = ""] = span.slice(nameEnd + 1).split("</v>", 1);
    return { speaker: span.slice(0, nameEnd).trim() || null, text };
  });
}

const CHARACTERS: Record<string, string> = { nbsp: " ", amp: "&", lt: "<", gt: ">" };

/** Tags, and the codes by which fan translations place their lines: "{\an8}". */
const MARKUP = /<[^<>]*>|\{\\[^{}]*\}/g;

function cleanText(text: string): string {
  return text
    .replace(MARKUP, "")
    .replaceAll("\\N", "\n")
    .replace(/&(nbsp|amp|lt|gt);/g, (_, name: string) => CHARACTERS[name]!)
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean)
    .join(" ");
}
