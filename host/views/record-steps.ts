/*
 * Works out the processing bar of a record from its chunks, its extract status and its nodes.
 * recordSteps asks one function per step, and these lean on brokenAt to agree on the single step
 * where reading stopped: that one is shown as failed, later ones stay pending. The dictionary step
 * is the exception, since waiting words show whatever the run's status.
 */
import type { PipelineStep, SourceDetail, SourceListItem } from "#api";
import { messages } from "#language";
import { extractViewOf, tallyStored } from "#records";
import type { SourceRecord } from "#store";
import { viewMessages } from "./messages.ts";

/**
 * Hides TypeScript's built-in Record type in this module.
 */
type Record = {
  source: SourceRecord;
  item: Pick<SourceListItem, "extractStatus" | "windows" | "pendingDictionaryCount">;
  assets: SourceDetail["assets"];
};

type Step = Pick<PipelineStep, "value" | "status"> & { href?: string };

/** The window reads the dash as "nothing to say yet". */
const PENDING: Step = { value: "—", status: "pending" };

/** The processing bar: always every step, of which the first that is not done tells what is wrong. */
export function recordSteps(record: Record): PipelineStep[] {
  const text = messages(viewMessages).steps;
  const steps: [PipelineStep["key"], Step][] = [
    ["chunk", chunkStep(record)],
    ["extract", extractStep(record)],
    ["dictionary", dictionaryStep(record)],
    ["finish", isDone(record) ? { value: text.inMemory, status: "done" } : PENDING],
  ];
  // Put in front, as transcription comes before chunking.
  if (record.source.mediaType === "audio") steps.unshift(["transcribe", transcribeStep(record)]);
  return steps.map(([key, { href = null, ...step }]) => ({ key, label: text[key], href, ...step }));
}

const isDone = ({ item }: Record) => item.extractStatus === "done";

/** The step at which reading stopped before its end; null when it did not. */
function brokenAt({ source, item }: Record): "transcribe" | "chunk" | "extract" | null {
  if (!["failed", "interrupted", "cancelled"].includes(item.extractStatus)) return null;
  // Chunks show that the earlier steps were passed. Without them, audio with no known duration
  // stopped at transcription: 0 chunks and no duration gives "transcribe", 0 chunks and 90 seconds
  // gives "chunk".
  if (source.chunkCount > 0) return "extract";
  return source.mediaType === "audio" && !source.durationSec ? "transcribe" : "chunk";
}

function transcribeStep(record: Record): Step {
  const text = messages(viewMessages).steps;
  const { durationSec } = record.source;
  const { extractStatus } = record.item;
  const broken = brokenAt(record);
  // A recording under 30 seconds rounds to 0 minutes, but still counts as done.
  if (durationSec) return { value: text.minutes(Math.round(durationSec / 60)), status: "done" };
  if (broken === "transcribe") return { value: text.notTranscribed, status: "failed" };
  // Reading broke later, so transcription is done, though without a duration there is nothing to
  // tell but the dash.
  if (broken) return { ...PENDING, status: "done" };
  return extractStatus === "queued" || extractStatus === "running"
    ? { value: text.transcribing, status: "running" }
    : PENDING;
}

function chunkStep(record: Record): Step {
  const text = messages(viewMessages).steps;
  const { chunkCount } = record.source;
  if (chunkCount > 0) return { value: text.chunks(chunkCount), status: "done" };
  if (record.item.extractStatus === "running") return { value: text.chunking, status: "running" };
  if (brokenAt(record) === "chunk") return { value: text.notChunked, status: "failed" };
  return PENDING;
}

function extractStep(record: Record): Step {
  const text = messages(viewMessages).steps;
  const { extractStatus, windows } = record.item;
  const broken = brokenAt(record);
  if (extractStatus === "done") return producedStep(record);
  // An earlier step broke, so this one has nothing to say.
  if (broken && broken !== "extract") return PENDING;
  // Windows are null where a single one holds the record, and no progress is added.
  const progress = windows ? ` ${text.partial(windows.done, windows.total)}` : "";
  // Cancelled and interrupted runs are drawn as failed too; the text is still chosen by the status
  // itself.
  return {
    value: text[extractStatus] + progress,
    status: broken ? "failed" : extractStatus === "running" ? "running" : "pending",
  };
}

function producedStep({ source, assets }: Record): Step {
  const text = messages(viewMessages).steps;
  const countOf = (key: "knowledge" | "cognition", kinds: string[]) => {
    // A stored count wins, even 0; the nodes are counted only for records without one.
    const counted = source.pipelineStats[key];
    if (typeof counted === "number") return counted;
    return assets.filter(({ nodeKind }) => kinds.includes(nodeKind)).length;
  };
  const knowledge = countOf("knowledge", ["knowledge", "fact"]);
  const cognition = countOf("cognition", ["cognition"]);
  const { entity, memories } = tallyStored(source.pipelineStats);
  const view = extractViewOf(source);
  // Nodes also count as a result when all four numbers are 0.
  const hasProduced = knowledge + cognition + entity + memories > 0 || assets.length > 0;
  return {
    value: text.produced(knowledge, cognition) + (view ? text.tableView(view.rows) : ""),
    status: hasProduced ? "done" : "skipped",
    href: `/library?tab=graph&source=${source.sourceId}`,
  };
}

function dictionaryStep(record: Record): Step {
  const text = messages(viewMessages).steps;
  const { pendingDictionaryCount: pending } = record.item;
  if (pending > 0) {
    const value = text.pendingDictionary(pending);
    return { value, status: "running", href: "/library?tab=chat" };
  }
  return isDone(record) ? { value: text.noPending, status: "done" } : PENDING;
}
