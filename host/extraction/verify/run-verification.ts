import { config } from "#configuration";
import { resolveVerifier, type Verifier } from "#engine";
import { messages } from "#language";
import { consolidateAssetResult, type AssetResult } from "#model-results";
import { stagedWindowOf, type StagedWindow } from "#publishing";
import { pipelineMessages } from "#records";
import type { VerificationRecord } from "#store";
import { ExtractionFailure, type Attempt } from "../attempt.ts";
import { blockingItems, feedbackBlock } from "./feedback.ts";
import type { RecordMeta, WindowInput } from "./requests.ts";
import type { Blocking, DocumentSummary, WindowSummary } from "./summaries.ts";
import { verifyDocument, verifyWindow, type VerifyMode } from "./verdicts.ts";

/** Reasons for which the verifier won't answer later in the same run either. */
const STICKY_UNAVAILABLE = ["unconfigured", "auth"];

/** A window that is read once more because the verifier keeps some of its items back. */
export type Redo = {
  /** The first redo of a window is 1. */
  count: number;
  feedback: string;
  blocking: Blocking[];
  /** What the redo is patched into; null where the window was staged by an earlier attempt. */
  previous: AssetResult | null;
};

/** A window that has just been staged, or was found so. */
export type ReadWindow = Omit<WindowInput, "meta"> & {
  idx: number;
  total: number;
  /** The answer that was staged, where this attempt got it. */
  result: AssetResult | null;
  /** How often this attempt has redone the window. */
  redos: number;
};

/** The second opinion on one attempt at a run. Without a verifier it lets everything through. */
export class RunVerification {
  readonly #attempt: Attempt;
  readonly #mode: VerifyMode = config.KESTRILON_VERIFY_MODE === "gate" ? "gate" : "shadow";
  #verifier: Verifier | null;

  private constructor(attempt: Attempt, verifier: Verifier | null) {
    this.#attempt = attempt;
    this.#verifier = verifier;
  }

  static async begin(attempt: Attempt): Promise<RunVerification> {
    const isOff = config.KESTRILON_VERIFY_MODE === "off";
    return new RunVerification(attempt, isOff ? null : await resolveVerifier());
  }

  /**
   * Null when the window may be published. Otherwise it is pending again, and this is its redo; when it has
   * had all of those, the run fails.
   */
  async checkWindow(window: ReadWindow): Promise<Redo | null> {
    if (!this.#verifier) return null;
    const { runId } = this.#attempt;
    const input = { ...window, meta: this.#meta() };
    const verdict = await verifyWindow(
      this.#attempt,
      this.#verifier,
      this.#mode,
      window.idx,
      input,
    );
    const summary = verdict.summary as WindowSummary;
    const label = `[verify] run=${runId} window=${window.idx + 1}/${window.total}`;
    logVerdict(label, verdict, () => {
      const { wouldBe, highRisk, gray, blocking } = summary;
      return `${wouldBe} 高风险 ${highRisk.length} 灰区 ${gray.length} 阻断 ${blocking.length}`;
    });
    if (STICKY_UNAVAILABLE.includes(String(verdict.summary["reason"]))) this.#verifier = null;
    this.#requireRun();
    if (this.#mode !== "gate" || verdict.decision !== "high_risk") return null;

    const redo = this.#sendBack(window, summary.blocking);
    console.info(`${label} 带反馈重洗(第 ${redo.count} 次):${verdict.reason}`);
    return redo;
  }

  /** Has what several windows brought judged together. */
  async checkDocument(): Promise<void> {
    if (!this.#verifier) return;
    const { store, runId } = this.#attempt;
    const records = store.runs.listWindows(runId);
    if (records.length < 2) return;
    const windows = records.flatMap((record): StagedWindow | [] => stagedWindowOf(record) ?? []);
    const verdict = await verifyDocument(this.#attempt, this.#verifier, windows, this.#meta());
    logVerdict(`[verify] run=${runId} 整篇复核`, verdict, () => {
      const { wouldBe, duplicate, contradiction } = verdict.summary as DocumentSummary;
      return `${wouldBe} 重复 ${duplicate ?? "-"} 矛盾 ${contradiction ?? "-"}`;
    });
    this.#requireRun();
  }

  /** A request that was aborted reads as "unavailable", which must not let its window through. */
  #requireRun(): void {
    this.#attempt.require();
    if (this.#attempt.signal?.aborted)
      throw new ExtractionFailure(messages(pipelineMessages).extractCancelled);
  }

  #sendBack({ idx, total, staged, result, redos }: ReadWindow, blocking: Blocking[]): Redo {
    const { store, runId } = this.#attempt;
    const record = { ...store.runs.getWindow(runId, idx)!, staged: null };
    if (redos >= config.KESTRILON_VERIFY_REWASH) {
      const error = messages(pipelineMessages).qualityFailed(
        idx + 1,
        total,
        redos,
        blockingItems(blocking, staged),
      );
      store.runs.upsertWindow({ ...record, status: "failed", error });
      throw new ExtractionFailure(error, "quality");
    }
    store.runs.upsertWindow({ ...record, status: "pending", error: null });
    const count = redos + 1;
    const previous = result && consolidateAssetResult(result);
    return { count, feedback: feedbackBlock(blocking, staged, count), blocking, previous };
  }

  #meta(): RecordMeta {
    const source = this.#attempt.store.sources.get(this.#attempt.require().sourceId);
    const { mediaType = "document", docFormat, originalFilename, generatedTitle } = source ?? {};
    const isConversation = mediaType !== "image" && docFormat === "conversation_md";
    return {
      sourceKind: isConversation ? "conversation" : mediaType,
      filename: originalFilename ?? null,
      title: generatedTitle ?? null,
    };
  }
}

function logVerdict(label: string, verdict: VerificationRecord, brief: () => string): void {
  const { verifier, decision, reason, latencyMs, inputTokens } = verdict;
  const detail = decision === "unavailable" ? reason : brief();
  console.info(`${label} ${verifier} ${decision}:${detail}(${latencyMs}ms, ${inputTokens} tok)`);
}
