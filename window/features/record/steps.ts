import type { PipelineStep, SourceDetail } from "#api";
import { dotted, isConversationSource } from "#window/records";

type Status = PipelineStep["status"];
type Steps = Pick<SourceDetail, "steps" | "mediaType" | "ingestVia" | "pendingDictionaryCount">;

/** The names of the first and the middle step, by the kind of record. The last is always "extract". */
const LABELS = {
  audio: ["transcribe", "dictionary"],
  file: ["parse", "fields"],
  api: ["pull", "mapping"],
} as const;

/** Of several steps that are shown as one, the status that stands first here wins. */
const RANK: Status[] = ["failed", "running", "pending", "skipped", "done"];

export interface ProcessStep {
  key: "transcribe" | "chunk" | "dictionary" | "extract";
  label: (typeof LABELS)[keyof typeof LABELS][number] | "extract";
  /** "attention": a question about a word waits for the user. */
  status: Status | "attention";
  detail: string;
}

export function stepFamily(record: Steps): keyof typeof LABELS {
  const { mediaType, ingestVia, steps } = record;
  if (mediaType === "audio" || steps.some(({ key }) => key === "transcribe")) return "audio";
  if (isConversationSource(record)) return "file";
  return ingestVia === "api" || ingestVia === "pull" ? "api" : "file";
}

const detailOf = (...steps: (PipelineStep | undefined)[]) =>
  dotted(...steps.map((step) => step?.value !== "—" && step?.value));

/** Folds the server's steps into the three that the page shows; none for a record without steps. */
export function recordSteps(record: Steps): ProcessStep[] {
  if (record.steps.length === 0) return [];
  const step = (name: PipelineStep["key"]) => record.steps.find(({ key }) => key === name);
  const [transcribe, chunk] = [step("transcribe"), step("chunk")];
  const [dictionary, extract] = [step("dictionary"), step("extract")];

  const first = RANK.find((at) => at === transcribe?.status || at === chunk?.status) ?? "pending";
  const isReached = first === "done" || first === "skipped";
  const extraction = extract?.status ?? "pending";
  const last = extraction === "running" && !isReached ? "pending" : extraction;
  const middle = middleStatus(record.pendingDictionaryCount, dictionary?.status, last);
  const isValueStale = middle === "done" && dictionary?.status === "running";

  const [firstLabel, middleLabel] = LABELS[stepFamily(record)];
  return [
    {
      key: transcribe ? "transcribe" : "chunk",
      label: firstLabel,
      status: first,
      detail: detailOf(transcribe, chunk),
    },
    {
      key: "dictionary",
      label: middleLabel,
      status: middle,
      detail: isValueStale ? "" : detailOf(dictionary),
    },
    { key: "extract", label: "extract", status: last, detail: detailOf(extract) },
  ];
}

function middleStatus(
  questions: number,
  dictionary: Status | undefined,
  last: Status,
): ProcessStep["status"] {
  if (questions > 0) return "attention";
  if (dictionary === "done" || dictionary === "running") return "done";
  if (last === "running") return "running";
  return dictionary === "failed" ? "failed" : "pending";
}
