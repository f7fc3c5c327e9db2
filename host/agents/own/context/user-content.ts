import type { Attachment, SessionEventOf } from "#harness";
import type { ImageContent, TextContent } from "#models";
import { withAttachments, withUserTextSource, type ResolvedAttachment } from "#sessions";

/** An attachment as the model can get at it: by its path, and as an image where it takes one. */
export type AttachmentResolver = (
  attachment: Attachment,
) => Promise<ResolvedAttachment & { image?: ImageContent | undefined }>;

export interface ContentOptions {
  /** Without it only the names of attachments are told. */
  attachments: AttachmentResolver | undefined;
  /** The user's text carries the id by which the model can point at it. */
  userTextRefs: boolean;
  seesImages: boolean;
}

/** A user's message as the model gets it. */
export async function userContent(
  event: SessionEventOf<"message/user" | "steer">,
  { attachments: resolve, userTextRefs, seesImages }: ContentOptions,
): Promise<string | (TextContent | ImageContent)[]> {
  const { attachments } = event;
  const said = userTextRefs ? withUserTextSource(event.text, event.itemId) : event.text;
  const text = "skill" in event && event.skill ? withSkill(event.skill, said) : said;
  if (attachments.length === 0) return text;
  if (!resolve) {
    return `${text}\n\n[附件:${attachments.map(({ name }) => name).join("、")}]`.trim();
  }
  const resolved = await Promise.all(attachments.map(resolve));
  const withNote = withAttachments(text, resolved, { seesImages });
  const images = seesImages ? resolved.flatMap(({ image }) => image ?? []) : [];
  return images.length > 0 ? [{ type: "text", text: withNote }, ...images] : withNote;
}

const withSkill = (skill: string, text: string) =>
  `[用户指定用技能「${skill}」处理这条消息:先调用 load_skill 加载它的完整指引,再按指引来做。]\n\n${text}`;
