import { fileKindOf, uploadRejectionOf } from "#api";
import { currentLocale, messages } from "#language";
import { extensionOf, stemOf } from "./file-names.ts";
import { pipelineMessages } from "../messages.ts";
import type { ParsedDoc } from "./parse-file.ts";

/** Texts of these kinds are recognised by their content, whatever type the system reports for them. */
const STRUCTURED_TEXT = new Set(["json", "srt", "vtt"]);

/** The document of a picture or recording; its content isn't needed for it. */
export function mediaDoc(name: string): ParsedDoc[] | null {
  const kind = fileKindOf(extensionOf(name));
  if (kind?.group !== "image" && kind?.group !== "audio") return null;
  const doc: ParsedDoc = { filename: name, title: stemOf(name), text: "", docFormat: "plain_text" };
  return [{ ...doc, [kind.group]: { mime: kind.mime } }];
}

/** Why a file of this name and reported type isn't read at all; null when its content decides. */
export function typeRefusal(name: string, mime: string): string | null {
  const extension = extensionOf(name);
  const kind = fileKindOf(extension);
  if (kind?.packed || STRUCTURED_TEXT.has(extension)) return null;
  const text = messages(pipelineMessages);
  if (mime.startsWith("video/")) return text.videoUnsupported;
  if (mime.startsWith("audio/")) return text.audioUnsupported(extension || "?");
  const reason = uploadRejectionOf(name, currentLocale());
  // Some systems report RTF as text, but its words stand among control codes.
  const isText = kind?.group === "text" || /^text\/(?!rtf|richtext)/i.test(mime);
  if (reason !== null || isText) return reason;
  return extension ? text.extUnsupported(extension) : text.typeUnsupported;
}
