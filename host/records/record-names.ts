import { archiveNameOf } from "#api";
import { defineMessages, messages } from "#language";
import type { SourceRecord } from "#store";
import { localDate } from "./conversations/conversation-text.ts";
import { stemOf } from "./files/file-names.ts";
import { cliOriginOf, sessionOf } from "./statistics.ts";

/** They name a record that has no name of its own. */
const media = defineMessages<Record<string, string>>(
  {
    conversation: "对话",
    audio: "录音",
    document: "文档",
    image: "图片",
    webpage: "网页",
    other: "记录",
  },
  {
    conversation: "Chat",
    audio: "Recording",
    document: "Document",
    image: "Image",
    webpage: "Web page",
    other: "Record",
  },
);

/** The name of the file that a record came in. A saved chat came in none: what is stored there is its id. */
export const fileNameOf = (source: SourceRecord): string | null =>
  sessionOf(source) || cliOriginOf(source) ? null : source.originalFilename;

/** The name that lists and pages show for a record; every record has one. */
export function displayTitle(source: SourceRecord): string {
  const { userTitle, generatedTitle } = source;
  if (userTitle?.trim()) return userTitle;
  if (generatedTitle?.trim()) return generatedTitle;
  return stemOf(archiveNameOf(fileNameOf(source) ?? "")).trim() || provisionalTitle(source);
}

function provisionalTitle({ capturedAt, mediaType }: SourceRecord): string {
  const names = messages(media);
  return `${localDate(new Date(capturedAt))} ${names[mediaType] ?? names["other"]}`;
}
