import type { MemoryToolName } from "#memory-tools";
import { implement, type MemoryToolImplementation } from "./implementation.ts";

const missing = (): never => {
  throw new Error("not built yet");
};

/** The implementation of each tool, in the order in which tools are listed. */
export const MEMORY_TOOL_IMPLS: { [Name in MemoryToolName]: MemoryToolImplementation<Name> } = {
  recall: implement("recall", missing),
  get_node: implement("get_node", missing),
  get_chunk: implement("get_chunk", missing),
  get_event: implement("get_event", missing),
  list_domains: implement("list_domains", missing),
  dictionary_lookup: implement("dictionary_lookup", missing),
  dictionary_propose: implement("dictionary_propose", missing),
  update_asset: implement("update_asset", missing),
  ingest_memory: implement("ingest_memory", missing),
  get_ingest_status: implement("get_ingest_status", missing),
  report_output: implement("report_output", ({ path }) => ({ recorded: true, path })),
  report_memory_discovery: implement("report_memory_discovery", missing),
  manage_memory: implement("manage_memory", missing),
  report_memory_signal: implement("report_memory_signal", missing),
};
