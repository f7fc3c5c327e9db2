import { z } from "zod";
import type { ExternalPermissions } from "#api";
import { MEMORY_TOOLS } from "#memory-tools";
import {
  callMemoryTool,
  submitExternalMemory,
  type ExternalCaller,
  type MemoryToolContext,
} from "#tools";
import { editMemory, MemoryEdit } from "./edit-memory.ts";
import type { OpenLibrary } from "./open-library.ts";
import { refusal } from "./refusals.ts";

type OutsideContext = MemoryToolContext & { external: ExternalCaller };

export interface OutsideTool<Input = unknown> {
  name: string;
  description: string;
  input: z.ZodType<Input>;
  permission: keyof ExternalPermissions;
  execute(input: Input, context: OutsideContext): unknown;
}

const READ_TOOLS = ["recall", "get_node", "get_event", "get_chunk", "list_domains"] as const;

const tool = <Input>(definition: OutsideTool<Input>): OutsideTool => definition;

/** What outside clients can do in one library. */
export function outsideTools({ taskBlockReason }: OpenLibrary): OutsideTool[] {
  let isIngesting = false;
  return [
    ...READ_TOOLS.map((name): OutsideTool => {
      const { description, input } = MEMORY_TOOLS[name];
      return {
        name,
        description,
        input,
        permission: "read",
        execute: (given, context) => callMemoryTool(name, given, context),
      };
    }),
    tool({
      name: "ingest_memory",
      description:
        "Submit text to the active Kestrilon library for processing. It is recorded as an external client submission.",
      input: z.object({
        text: z.string().min(1).max(100_000),
        title: z.string().trim().min(1).max(240).optional(),
      }),
      permission: "ingest",
      async execute(submission, context) {
        if (isIngesting || taskBlockReason?.()) throw refusal("busy");
        isIngesting = true;
        try {
          return await submitExternalMemory(submission, context);
        } finally {
          isIngesting = false;
        }
      },
    }),
    tool({
      name: "get_ingest_status",
      description: "Check processing status for a source submitted by this connection.",
      input: z.object({ sourceId: z.string().min(1) }),
      permission: "ingest",
      execute({ sourceId }, { store, external }) {
        const submitter = store.sources.get(sourceId)?.pipelineStats["externalClientId"];
        if (submitter !== external.clientId) return { status: "not_found" };
        return { status: store.runs.latestRun(sourceId)?.status ?? "interrupted" };
      },
    }),
    tool({
      name: "edit_memory",
      description:
        "Update a node (name or description) or an event (title or body) directly in Kestrilon. Requires Edit permission. Use memoryRevision from the latest read as expectedRevision when available.",
      input: MemoryEdit,
      permission: "edit",
      execute(edit, { store, external }) {
        if (taskBlockReason?.()) throw refusal("busy");
        return editMemory(store, edit, external);
      },
    }),
  ];
}
