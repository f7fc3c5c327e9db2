import type { DocFormat, SpeakerRole } from "#vocabulary";
import type { ChunkUnit } from "../chunks/chunking.ts";

/** How the user's own words are labelled in every stored conversation, whatever the interface's language. */
export const USER_SPEAKER = "我";
export const ASSISTANT_SPEAKERS = ["ChatGPT", "Claude Code", "Claude", "Kestrilon", "Codex"];

const RECORDING_SPEAKER = /^说话人\d+$/;
const KNOWN = [USER_SPEAKER, ...ASSISTANT_SPEAKERS].join("|");
const PREFIX = new RegExp(`(${KNOWN}|[^\\s:：]{1,16})[:：]\\s`, "y");

/** The label with which a paragraph that starts at `start` names its speaker, if it does. */
export function speakerPrefix(text: string, start = 0): string | null {
  PREFIX.lastIndex = start;
  return PREFIX.exec(text)?.[1] ?? null;
}

/** A label that opens a turn even when it occurs only once in a text. */
export function isKnownSpeaker(label: string): boolean {
  return (
    label === USER_SPEAKER || ASSISTANT_SPEAKERS.includes(label) || RECORDING_SPEAKER.test(label)
  );
}

/** Who speaks in a chunk; in anything but a conversation, its author. */
export function speakerRoleOf(
  docFormat: DocFormat | null,
  unit: ChunkUnit,
  content: string,
): { role: SpeakerRole; speaker: string | null } {
  if (docFormat !== "conversation_md") return { role: "author", speaker: null };
  // What is added to a conversation begins with a blank line.
  const label = /^\s*([^\r\n:：]{1,16})[:：]\s/.exec(content)?.[1]?.trim();
  if (unit !== "turn" || label === undefined) return { role: "unknown", speaker: null };
  if (label === USER_SPEAKER) return { role: "user", speaker: label };
  return {
    role: ASSISTANT_SPEAKERS.includes(label) ? "assistant" : "other_person",
    speaker: label,
  };
}
