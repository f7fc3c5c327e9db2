import { uploadRejectionOf } from "#api";
import { currentLocale, messages } from "#language";
import { AUDIO_MIME_BY_EXT, extensionOf, IMAGE_MIME_BY_EXT, stemOf } from "./file-names.ts";
import { pipelineMessages } from "../messages.ts";
import type { ParsedDoc } from "./parse-file.ts";

/** Kinds with a reader of their own, which tells by the content what it can't read. */
const OWN_READER = new Set("pdf docx xlsx xlsm zip json srt vtt".split(" "));
const TEXT_EXT = new Set("txt md markdown csv tsv html htm log".split(" "));

/** The document of a picture or recording; its content isn't needed for it. */
export function mediaDoc(name: string): ParsedDoc[] | null {
  const extension = extensionOf(name);
  const image = IMAGE_MIME_BY_EXT[extension];
  const audio = AUDIO_MIME_BY_EXT[extension];
  if (!image && !audio) return null;
  const doc: ParsedDoc = { filename: name, title: stemOf(name), text: "", docFormat: "plain_text" };
  return [
    { ...doc, ...(image && { image: { mime: image } }), ...(audio && { audio: { mime: audio } }) },
  ];
}

/** Why a file of this name and reported type isn't read at all; null when its content decides. */
export function typeRefusal(name: string, mime: string): string | null {
  const extension = extensionOf(name);
  if (OWN_READER.has(extension)) return null;
  const text = messages(pipelineMessages);
  if (mime.startsWith("video/")) return text.videoUnsupported;
  if (mime.startsWith("audio/")) return text.audioUnsupported(extension || "?");
  const reason = uploadRejectionOf(name, currentLocale());
  if (reason !== null || TEXT_EXT.has(extension) || mime.toLowerCase().startsWith("text/")) {
    return reason;
  }
  return extension ? text.extUnsupported(extension) : text.typeUnsupported;
}
