import type { ChunkAnchor } from "#store";
import type { DocFormat } from "#vocabulary";
import { conversationBody, conversationHeader, turnText } from "./conversation-text.ts";
import { speakerLabels } from "./speakers.ts";

/** What was said in a recording. Times count milliseconds from its start. */
export type Transcript = {
  text: string;
  sentences: TranscriptSentence[];
  durationMs?: number | null;
  /** The service that made it, or the kind of a subtitle file. */
  provider: string;
  model?: string | null;
};

export type TranscriptSentence = {
  beginMs: number;
  endMs: number;
  text: string;
  speaker?: string | null;
};

type Turn = { speaker: string; text: string; beginMs: number };

/** A transcript as a record's text: a conversation when two or more people speak, else paragraphs. */
export function transcriptDoc(
  transcript: Transcript,
  title: string,
  join = joinSentences,
): { text: string; docFormat: DocFormat } {
  const { turns, paragraphs } = shapeTranscript(transcript, join);
  if (!turns) return { text: paragraphs.join("\n\n"), docFormat: "plain_text" };
  const text = `${conversationHeader(title)}\n\n${conversationBody(turns)}`;
  return { text, docFormat: "conversation_md" };
}

/**
 * When the turn was spoken in which each chunk of a recording begins, by chunk id. Needs all chunks
 * of the record; empty when only one person speaks.
 */
export function turnOffsetsOf(
  transcript: Transcript,
  chunks: { chunkId: string; anchor: ChunkAnchor }[],
): Map<string, number> {
  const placed = chunks
    .flatMap(({ chunkId, anchor: { unit, start } }) =>
      unit === "turn" && typeof start === "number" ? [{ chunkId, start }] : [],
    )
    .toSorted((a, b) => a.start - b.start);
  const offsets = new Map<string, number>();
  // Measured from the first turn, whose place depends on the title above it.
  let turnEnd = (placed[0]?.start ?? 0) - 2;
  let next = 0;
  for (const turn of shapeTranscript(transcript).turns ?? []) {
    turnEnd += 2 + turnText(turn).length;
    for (let chunk; (chunk = placed[next]) && chunk.start < turnEnd; next++) {
      offsets.set(chunk.chunkId, turn.beginMs);
    }
  }
  return offsets;
}

/** With two or more speakers their turns under their labels; otherwise null, and paragraphs. */
function shapeTranscript(
  transcript: Transcript,
  join = joinSentences,
): { turns: Turn[] | null; paragraphs: string[] } {
  const sentences = transcript.sentences.filter((sentence) => sentence.text.trim() !== "");
  const speakers = [...new Set(sentences.flatMap(({ speaker }) => speaker ?? []))];
  if (speakers.length < 2) {
    return { turns: null, paragraphs: paragraphsOf(transcript, sentences, join) };
  }

  const spoken: Turn[] = [];
  for (const { speaker, text, beginMs } of sentences) {
    const voice = speaker ?? speakers[0]!;
    const last = spoken.at(-1);
    if (last?.speaker === voice) last.text = join(last.text, text);
    else spoken.push({ speaker: voice, text: text.trim(), beginMs });
  }
  const labels = speakerLabels(spoken.map(({ speaker }) => speaker));
  const turns = spoken.map(({ speaker, text, beginMs }) => {
    const { label, name } = labels.get(speaker)!;
    return { speaker: label, text: name ? `${name}: ${text}` : text, beginMs };
  });
  return { turns, paragraphs: turns.map((turn) => turn.text) };
}

const PAUSE_MS = 1500;
const PARAGRAPH_LENGTH = 600;

/** A long pause or a long paragraph begins a new one. */
function paragraphsOf(
  transcript: Transcript,
  sentences: TranscriptSentence[],
  join: typeof joinSentences,
): string[] {
  if (sentences.length === 0) return [transcript.text.trim()].filter(Boolean);
  const paragraphs: string[] = [];
  let previousEnd = 0;
  for (const { text, beginMs, endMs } of sentences) {
    const current = paragraphs.at(-1);
    const isNew =
      current === undefined ||
      beginMs - previousEnd >= PAUSE_MS ||
      current.length >= PARAGRAPH_LENGTH;
    if (isNew) paragraphs.push(text.trim());
    else paragraphs[paragraphs.length - 1] = join(current, text);
    previousEnd = endMs;
  }
  return paragraphs;
}

/** Latin words need a blank between sentences, Chinese ones don't. */
function joinSentences(a: string, b: string): string {
  const [first, second] = [a.trimEnd(), b.trim()];
  const needsBlank = /[A-Za-z0-9.,;:!?)'"]$/.test(first) && /^[A-Za-z0-9('"]/.test(second);
  return first + (needsBlank ? " " : "") + second;
}

/** Subtitles rarely have punctuation at their ends: without a blank, Chinese ones would become one endless word. */
export function joinCues(a: string, b: string): string {
  const first = a.trimEnd();
  const isWideMark = /[\u3000-\u303F\uFF00-\uFF65]$/.test(first);
  return first + (isWideMark ? "" : " ") + b.trim();
}
