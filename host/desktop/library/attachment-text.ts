import { fileKindOf } from "#api";
import { extensionOf, parseUpload } from "#records";
import type { AttachmentUpload } from "#sessions";

/** The text of a document that a model can't read as it is. */
export async function attachmentText(upload: AttachmentUpload): Promise<string | null> {
  if (fileKindOf(extensionOf(upload.name))?.group !== "document") return null;
  const parsed = await parseUpload(upload);
  if (!parsed.ok) return null;
  const [first, ...others] = parsed.docs;
  if (!first || !others.length) return first?.text ?? null;
  return parsed.docs.map(({ title, text }) => `# ${title}\n\n${text}`).join("\n\n");
}
