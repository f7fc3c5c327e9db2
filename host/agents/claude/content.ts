import {
  agentText,
  KESTRILON_PLUGIN_NAME,
  loadInlineImages,
  type CodingAgentOptions,
  type SaidMessage,
} from "#sessions";
import type { Content } from "./process.ts";

/** `data` is Base64. */
export const imageBlock = (mime: string, data: string) =>
  ({
    type: "image",
    source: { type: "base64", media_type: mime as "image/png", data },
  }) as const;

/** A user's message as Claude Code takes it; a skill is called up as a command of the plugin. */
export async function userContent(
  options: CodingAgentOptions,
  said: SaidMessage,
  skill: string | null = null,
): Promise<Content> {
  const command = skill ? `/${KESTRILON_PLUGIN_NAME}:${skill} ` : "";
  const text = command + agentText(options, said);
  const images = await loadInlineImages(said.attachments);
  if (images.length === 0) return text;
  return [{ type: "text", text }, ...images.map(({ mime, data }) => imageBlock(mime, data))];
}
