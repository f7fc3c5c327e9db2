/*
 * Picks a record's title by falling through its sources: the user's title, the generated one, the
 * stem of the file name, and last the local date with a word for the medium.
 */
import { archiveNameOf } from "#api";
import { messages } from "#language";
import { localDate, stemOf } from "#records";
import type { SourceRecord } from "#store";
import { viewMessages } from "./messages.ts";

/** The name that lists and pages show for a record; every record has one. */
export function displayTitle(source: SourceRecord): string {
  const { userTitle, generatedTitle, originalFilename } = source;
  if (userTitle?.trim()) return userTitle;
  if (generatedTitle?.trim()) return generatedTitle;
  // A name such as ".md" leaves an empty stem, so `||` is needed here to reach the date; `??`
  // would return the empty text.
  return stemOf(archiveNameOf(originalFilename ?? "")).trim() || provisionalTitle(source);
}

function provisionalTitle({ capturedAt, mediaType }: SourceRecord): string {
  const media: Partial<Record<string, string>> = messages(viewMessages).media;
  return `${localDate(new Date(capturedAt))} ${media[mediaType] ?? media.other}`;
}
