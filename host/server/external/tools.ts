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
  /** Submissions take turns: two of the same text at once would become two records. */
  let lastSubmission: Promise<unknown> = Promise.resolve();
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
        "Save a text to the user's memory in Kestrilon, when they say to remember it. It is read in the background.",
      input: z.object({
        text: z.string().min(1).max(100_000),
        title: z.string().trim().min(1).max(240).optional(),
      }),
      permission: "ingest",
      execute(submission, context) {
        const submitted = lastSubmission.then(() => {
          if (taskBlockReason?.()) throw refusal("busy");
          return submitExternalMemory(submission, context);
        });
        lastSubmission = submitted.catch(() => {});
        return submitted;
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
        "Reword a node (name or description) or an event (title or body). A view's words say only what it is about, and `stance` whether the user is for it: never reword a view into its opposite.",
      input: MemoryEdit,
      permission: "edit",
      execute(edit, { store, external }) {
        if (taskBlockReason?.()) throw refusal("busy");
        return editMemory(store, edit, external);
      },
    }),
  ];
}
