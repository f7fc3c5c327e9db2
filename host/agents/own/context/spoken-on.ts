import type { ImageContent, TextContent } from "#models";
import { localDate } from "#records";

type Parts = (TextContent | ImageContent)[];

/**
 * Tells the model on which day the user said something. Every message keeps its own day, so that all
 * that was sent before is sent again unchanged, and the vendor's cache of it holds.
 */
export function spokenOn(time: number, content: string | Parts): Parts {
  const parts: Parts = typeof content === "string" ? [{ type: "text", text: content }] : content;
  const day = localDate(new Date(time));
  return [...parts, { type: "text", text: `（系统时间参考:${day};非用户输入）` }];
}
