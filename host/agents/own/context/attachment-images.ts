import type { Attachment, AttachmentId } from "#harness";
import type { ImageContent } from "#models";
import { loadInlineImages, type ResolvedAttachment } from "#sessions";
import type { AttachmentResolver } from "./user-content.ts";

/** Adds the content of images that can be sent to a model; each file is read once. */
export function withImages(
  resolve: (attachment: Attachment) => ResolvedAttachment,
): AttachmentResolver {
  const images = new Map<AttachmentId, Promise<ImageContent | undefined>>();
  return async (attachment) => {
    const resolved = resolve(attachment);
    const image = images.get(attachment.id) ?? loadImage(resolved);
    images.set(attachment.id, image);
    return { ...resolved, image: await image };
  };
}

async function loadImage(attachment: ResolvedAttachment): Promise<ImageContent | undefined> {
  const [image] = await loadInlineImages([attachment]);
  return image && { type: "image", data: image.data, mimeType: image.mime };
}
