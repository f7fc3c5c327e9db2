import type { MemoryToolName } from "#memory-tools";
import type { MemoryToolImplementation } from "./implementation.ts";
import { manageMemoryImpl } from "./managing/manage-memory.ts";
import { updateAssetImpl } from "./managing/update-asset.ts";
import { dictionaryLookupImpl } from "./reading/dictionary-lookup.ts";
import { getChunkImpl } from "./reading/get-chunk.ts";
import { getEventImpl } from "./reading/get-event.ts";
import { getIngestStatusImpl } from "./reading/get-ingest-status.ts";
import { getNodeImpl } from "./reading/get-node.ts";
import { listDomainsImpl } from "./reading/list-domains.ts";
import { recallImpl } from "./reading/recall.ts";
import { reportOutputImpl } from "./reading/report-output.ts";
import { dictionaryProposeImpl } from "./saving/dictionary-propose.ts";
import { ingestMemoryImpl } from "./saving/ingest-memory.ts";
import { reportMemoryDiscoveryImpl } from "./saving/report-discovery.ts";
import { reportMemorySignalImpl } from "./saving/report-signal.ts";

/** The implementation of each tool, in the order in which tools are listed. */
export const MEMORY_TOOL_IMPLS: { [Name in MemoryToolName]: MemoryToolImplementation<Name> } = {
  recall: recallImpl,
  get_node: getNodeImpl,
  get_chunk: getChunkImpl,
  get_event: getEventImpl,
  list_domains: listDomainsImpl,
  dictionary_lookup: dictionaryLookupImpl,
  dictionary_propose: dictionaryProposeImpl,
  update_asset: updateAssetImpl,
  ingest_memory: ingestMemoryImpl,
  get_ingest_status: getIngestStatusImpl,
  report_output: reportOutputImpl,
  report_memory_discovery: reportMemoryDiscoveryImpl,
  manage_memory: manageMemoryImpl,
  report_memory_signal: reportMemorySignalImpl,
};
