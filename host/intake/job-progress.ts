import { messages } from "#language";
import { pipelineMessages, type TranscriptionStatus } from "#records";
import { shortenTitle } from "#text";

/** What is known of a record in work. */
export type Activity = {
  title: string;
  /** The window in work and their number, such as "3/10". */
  part?: string;
  transcription?: TranscriptionStatus | null;
  isOffline?: boolean;
};

export type JobProgress = {
  stage: "extracting" | "transcribing";
  connection: "online" | "waiting_network";
  /** The numbers of this moment in the language of the reader. */
  line: () => string;
};

/** With the "…" of a longer one. */
const TITLE_LENGTH = 17;

export function progressOf(
  done: number,
  total: number,
  active: readonly Readonly<Activity>[],
): JobProgress {
  const statuses = active.map(({ transcription }) => transcription);
  const isTranscribing = active.length > 0 && statuses.every(Boolean);
  const isOffline = active.some((work) => work.isOffline || work.transcription === "reconnecting");
  const verb = isOffline
    ? "reconnecting"
    : !isTranscribing
      ? "processing"
      : statuses.every((status) => status === "uploading")
        ? "uploadingAudio"
        : "transcribing";
  const names = active.map(({ title, part }) => ({
    title: shortenTitle(title, TITLE_LENGTH),
    part,
  }));

  return {
    stage: isTranscribing ? "transcribing" : "extracting",
    connection: isOffline ? "waiting_network" : "online",
    line() {
      const text = messages(pipelineMessages);
      if (names.length === 0) return text.progress(done, total);
      const shown = names.map(({ title, part }) => (part ? text.part(title, part) : title));
      return text.progressOf(done, total, text[verb], text.names(shown));
    },
  };
}
