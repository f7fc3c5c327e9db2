// Asks the verifier and keeps its verdicts, so that nothing is asked about twice.
import type { Verifier, VerifyOutcome, VerifyRequest } from "#engine";
import type { StagedWindow } from "#publishing";
import { newId, nowIso, shortHash, type VerificationRecord } from "#store";
import { messageOf, shorten } from "#text";
import type { Attempt } from "../attempt.ts";
import {
  buildDocumentPlan,
  buildWindowPlans,
  type RecordMeta,
  type WindowInput,
} from "./requests.ts";
import { summarize, summarizeDocument, type Answers, type Blocking } from "./summaries.ts";

const VERIFY_POLICY_VERSION = "v2-2026-09-22";
/** Stands for the whole document where a window's index does. */
const WHOLE_DOCUMENT = -1;
/** How many characters of a reason are kept. */
const REASON_CAP = 500;

/** "shadow" only stores verdicts; "gate" keeps back what they find wrong. */
export type VerifyMode = "shadow" | "gate";

type Judgement = Pick<VerificationRecord, "decision" | "reason" | "summary">;

/** The same for the same content, in every generation of a run. */
function stagedHash(staged: StagedWindow): string {
  return shortHash(JSON.stringify({ ...staged, generation: undefined }));
}

/** The verdict on one window. Never throws: a verifier that fails is "unavailable". */
export async function verifyWindow(
  attempt: Attempt,
  verifier: Verifier,
  mode: VerifyMode,
  windowIdx: number,
  input: WindowInput,
): Promise<VerificationRecord> {
  const resultHash = stagedHash(input.staged);
  const known = attempt.store.runs.findVerification(attempt.runId, windowIdx, resultHash);
  if (known && (known.decision !== "unavailable" || mode === "shadow")) return known;

  const plans = buildWindowPlans(input);
  const requests = plans.map(({ request }) => request);
  return judge(attempt, verifier, { windowIdx, resultHash }, requests, (answers) => {
    const summary = summarize(plans, answers);
    const { blocking, gray } = summary;
    if (mode === "shadow") return { decision: "shadow", reason: null, summary };
    if (blocking.length > 0)
      return { decision: "high_risk", reason: blocking.map(blockingText).join(";"), summary };
    return { decision: gray.length > 0 ? "gray" : "pass", reason: null, summary };
  });
}

/** The verdict on what all windows brought together. It is stored, and never keeps anything back. */
export async function verifyDocument(
  attempt: Attempt,
  verifier: Verifier,
  windows: readonly StagedWindow[],
  meta: RecordMeta,
): Promise<VerificationRecord> {
  const resultHash = shortHash(windows.map(stagedHash).join("|"));
  const known = attempt.store.runs.findVerification(attempt.runId, WHOLE_DOCUMENT, resultHash);
  if (known && known.decision !== "unavailable") return known;

  const subject = { windowIdx: WHOLE_DOCUMENT, resultHash };
  return judge(attempt, verifier, subject, [buildDocumentPlan(windows, meta)], (answers) => ({
    decision: "shadow",
    reason: null,
    summary: summarizeDocument(windows, answers),
  }));
}

function blockingText(found: Blocking): string {
  const item = "asset" in found ? found.asset : `event:${found.event}`;
  return `${item}:${found.dim}=${found.risk.toFixed(2)}`;
}

/** Sends the requests one after another, until one fails, and stores what they come to. */
async function judge(
  attempt: Attempt,
  verifier: Verifier,
  subject: Pick<VerificationRecord, "windowIdx" | "resultHash">,
  requests: readonly VerifyRequest[],
  decide: (answers: Answers) => Judgement,
): Promise<VerificationRecord> {
  const answers: Answers = {};
  const usage = { model: null as string | null, inputTokens: 0, latencyMs: 0 };
  let failure: Judgement | undefined;
  for (const request of requests) {
    const reply = await ask(verifier, request, attempt.signal);
    usage.latencyMs += reply.latencyMs;
    if (!reply.ok) {
      const { reason, message } = reply;
      failure = { decision: "unavailable", reason: `${reason}:${message}`, summary: { reason } };
      break;
    }
    Object.assign(answers, reply.answers);
    usage.model = reply.model;
    usage.inputTokens += reply.inputTokens;
  }
  const { decision, reason, summary } = failure ?? decide(answers);
  const record: VerificationRecord = {
    ...subject,
    ...usage,
    verificationId: newId("verify"),
    runId: attempt.runId,
    generation: attempt.generation,
    verifier: verifier.name,
    policyVersion: VERIFY_POLICY_VERSION,
    decision,
    reason: reason && shorten(reason, REASON_CAP),
    answers,
    summary,
    createdAt: nowIso(),
  };
  keep(attempt, record);
  return record;
}

async function ask(
  verifier: Verifier,
  request: VerifyRequest,
  signal: AbortSignal | undefined,
): Promise<VerifyOutcome> {
  try {
    return await verifier.ask(request, signal);
  } catch (error) {
    return { ok: false, reason: "network", message: messageOf(error), latencyMs: 0 };
  }
}

/** An attempt that was stopped stores nothing: its "unavailable" would never be asked again in shadow mode. */
function keep(attempt: Attempt, record: VerificationRecord): void {
  try {
    if (!attempt.signal?.aborted && attempt.current())
      attempt.store.runs.insertVerification(record);
  } catch (error) {
    console.warn(
      `[verify] run=${record.runId} window=${record.windowIdx + 1} 验证记录没能保存:${messageOf(error)}`,
    );
  }
}
