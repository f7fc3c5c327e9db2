import type { Attachment, AttachmentId, SessionEvent } from "#harness";
import type { ImageContent } from "#models";
import { loadInlineImages, type ResolvedAttachment } from "#sessions";
import type { AttachmentResolver } from "./user-content.ts";

/** The images of a session's messages, each read once. */
export class AttachmentImages {
  readonly #resolve: (attachment: Attachment) => ResolvedAttachment;
  readonly #images = new Map<AttachmentId, ImageContent | undefined>();
  /** How far the log was looked through. */
  #seen = 0;

  constructor(resolve: (attachment: Attachment) => ResolvedAttachment) {
    this.#resolve = resolve;
  }

  /** Reads what the log has brought since the last time. */
  async follow(events: readonly SessionEvent[]): Promise<AttachmentResolver> {
    const sent = events
      .slice(this.#seen)
      .flatMap((event) =>
        event.type === "message/user" || event.type === "steer" ? event.attachments : [],
      );
    this.#seen = events.length;
    await Promise.all(sent.map((attachment) => this.#load(attachment)));
    return (attachment) => ({
      ...this.#resolve(attachment),
      image: this.#images.get(attachment.id),
    });
  }

  async #load(attachment: Attachment): Promise<void> {
    if (this.#images.has(attachment.id)) return;
    const [image] = await loadInlineImages([this.#resolve(attachment)]);
    const content = image && { type: "image" as const, data: image.data, mimeType: image.mime };
    this.#images.set(attachment.id, content);
  }
}
