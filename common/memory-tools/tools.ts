import type { z } from "zod";
import type { MemoryToolContract } from "./contract.ts";
import { dictionary_lookup, dictionary_propose } from "./dictionary-tools.ts";
import { get_ingest_status, ingest_memory, report_output } from "./ingest-tools.ts";
import { manage_memory, update_asset } from "./manage-tools.ts";
import { get_chunk, get_event, get_node, list_domains, recall } from "./read-tools.ts";
import { report_memory_discovery, report_memory_signal } from "./signal-tools.ts";

/** The only way in which models read or change memories, for every outlet; in the order of listing. */
export const MEMORY_TOOLS = {
  recall,
  get_node,
  get_chunk,
  get_event,
  list_domains,
  dictionary_lookup,
  dictionary_propose,
  update_asset,
  ingest_memory,
  get_ingest_status,
  report_output,
  report_memory_discovery,
  manage_memory,
  report_memory_signal,
} as const satisfies Record<string, MemoryToolContract>;

export type MemoryToolName = keyof typeof MEMORY_TOOLS;
export type MemoryToolInput<Name extends MemoryToolName> = z.output<
  (typeof MEMORY_TOOLS)[Name]["input"]
>;
export type MemoryToolOutput<Name extends MemoryToolName> = z.output<
  (typeof MEMORY_TOOLS)[Name]["output"]
>;

export const MEMORY_TOOL_NAMES = Object.keys(MEMORY_TOOLS) as MemoryToolName[];
