import type { MemoryToolName } from "#memory-tools";
import { implement, type MemoryToolImplementation } from "./implementation.ts";
import { recallImpl } from "./reading/recall.ts";
import { getNodeImpl } from "./reading/get-node.ts";
import { getChunkImpl } from "./reading/get-chunk.ts";
import { getEventImpl } from "./reading/get-event.ts";
import { listDomainsImpl } from "./reading/list-domains.ts";
import { dictionaryLookupImpl } from "./reading/dictionary-lookup.ts";
import { getIngestStatusImpl } from "./reading/get-ingest-status.ts";
import { reportOutputImpl } from "./reading/report-output.ts";

const missing = (): never => {
  throw new Error("not built yet");
};

/** The implementation of each tool, in the order in which tools are listed. */
export const MEMORY_TOOL_IMPLS: { [Name in MemoryToolName]: MemoryToolImplementation<Name> } = {
  recall: recallImpl,
  get_node: getNodeImpl,
  get_chunk: getChunkImpl,
  get_event: getEventImpl,
  list_domains: listDomainsImpl,
  dictionary_lookup: dictionaryLookupImpl,
  dictionary_propose: implement("dictionary_propose", missing),
  update_asset: implement("update_asset", missing),
  ingest_memory: implement("ingest_memory", missing),
  get_ingest_status: getIngestStatusImpl,
  report_output: reportOutputImpl,
  report_memory_discovery: implement("report_memory_discovery", missing),
  manage_memory: implement("manage_memory", missing),
  report_memory_signal: implement("report_memory_signal", missing),
};
