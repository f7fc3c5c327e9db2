import type { ItemId } from "#harness";
import {
  KESTRILON_ARBITRATION,
  KESTRILON_ATTACHMENT_POLICY,
  KESTRILON_MEMORY_POLICY,
  KESTRILON_OUTPUT_POLICY,
  KESTRILON_SKILL_POLICY,
  kestrilonKnowledgePolicy,
} from "#memory-tools";
import { withAttachments, type ResolvedAttachment } from "../attachments/attachment-notes.ts";
import { withUserTextSource } from "../user-text-marker.ts";
import type { CodingAgentOptions } from "./options.ts";

/** What a coding agent is told in addition to its own system prompt. */
export function agentInstructions({ mcp, skills }: CodingAgentOptions): string {
  return [
    kestrilonKnowledgePolicy({ canRecall: mcp !== undefined }),
    ...(mcp ? [KESTRILON_MEMORY_POLICY, KESTRILON_OUTPUT_POLICY] : []),
    ...(skills ? [KESTRILON_SKILL_POLICY] : []),
    KESTRILON_ATTACHMENT_POLICY,
    KESTRILON_ARBITRATION,
  ].join("\n\n");
}

/** Something that the user said, with the id of its item in the transcript. */
export interface SaidMessage {
  itemId: ItemId | null;
  text: string;
  attachments: ResolvedAttachment[];
}

/** The text of a user's message as a coding agent gets it. */
export const agentText = ({ mcp }: CodingAgentOptions, said: SaidMessage): string =>
  withAttachments(withUserTextSource(said.text, mcp ? said.itemId : null), said.attachments);
