import { buildNodeHit, hitContext } from "#access";
import {
  BEHAVIOR_RULES_VERSION,
  isBehaviorContribution,
  withMemoryTx,
  type ChangeAccumulator,
  type MemoryTxResult,
} from "#memory";
import { nowIso, sha256, type SqliteStoreImpl } from "#store";
import { isMyCognition, isOneOf, isOpinionKind } from "#vocabulary";
import { ManagementRefusal } from "../management.ts";
import { directional, SIGNAL_KINDS, type SignalKind } from "./directional.ts";
import { publishCognitionInference, retractInferences, type BehaviorAudit } from "./inference.ts";
import { signalPolicy, type SignalPolicy } from "./policy.ts";
import { SIGNAL_BLOCK_PREFIX, SIGNAL_ITEM_PREFIX, SIGNAL_PROMOTION_PREFIX } from "./settings.ts";

/** What the user did with a view in one turn of a conversation; the host has checked that it happened. */
export type SignalInput = {
  /** The view. */
  nodeId: string;
  kind: SignalKind;
  /** What the agent had read of it. */
  evidenceIds: string[];
  sessionId: string;
  runId: string;
  messageId: string;
  /** The whole text of the user's message. */
  userQuote: string;
  at: string;
};

export type SignalRecord = SignalInput & { signalId: string; directional: boolean };

export type SignalReason =
  | "already_self"
  | "misclassification_block"
  | "opposing_evidence"
  | "already_promoted"
  | "insufficient_longitudinal_evidence"
  | "longitudinal_behavior_inferred";

export type SignalResult = {
  /** The signal is new. */
  recorded: boolean;
  signalId: string;
  promoted: boolean;
  /** The user's own opinion that was inferred from the view, now or earlier. */
  nodeId: string | null;
  reason: SignalReason;
};

const DAY = 86_400_000;

/**
 * Remembers that the user acted on somebody else's view. After enough such turns over enough days the view
 * becomes an inferred opinion of the user's own; one against it takes that back.
 */
export function recordCognitionSignal(
  store: SqliteStoreImpl,
  input: SignalInput,
  overrides: Partial<SignalPolicy> = {},
): MemoryTxResult<SignalResult> {
  requireTurn(input);
  const policy = signalPolicy(store, overrides);
  const { node, description, evidenceIds } = readView(store, input);
  const at = new Date(input.at).toISOString();
  const { nodeId, kind, sessionId, runId } = input;
  const signalId = sha256([nodeId, sessionId, runId, kind].join("|"));
  return withMemoryTx(store, "cognition:behavior-signal", (changes) => {
    const key = `${SIGNAL_ITEM_PREFIX}${nodeId}:${signalId}` as const;
    const recorded = store.settings.get(key) === null;
    if (recorded) {
      const signal = { ...pickSignal(input), at, signalId, directional: directional(input) };
      store.settings.set(key, signal satisfies SignalRecord);
      changes.add({ nodeIds: [nodeId] });
    }
    const promotionKey = `${SIGNAL_PROMOTION_PREFIX}${nodeId}` as const;
    const promotion = store.settings.get(promotionKey) as { nodeId: string } | null;
    if (promotion && kind === "opposition") {
      withdraw(store, promotion.nodeId, { signalId, at }, changes);
    }

    const ofView = store.settings.withPrefix(`${SIGNAL_ITEM_PREFIX}${nodeId}:`);
    const signals = [...ofView.values()] as SignalRecord[];
    const counted = signals
      .filter((signal) => signal.directional && signal.at <= at)
      .filter((signal) => signal.evidenceIds.every((id) => evidenceIds.has(id)));
    const answer = (reason: SignalReason): SignalResult => {
      const promotedId = promotion?.nodeId ?? null;
      return { recorded, signalId, promoted: false, nodeId: promotedId, reason };
    };
    if (isMyCognition(node)) return answer("already_self");
    if (store.settings.get(`${SIGNAL_BLOCK_PREFIX}${nodeId}`))
      return answer("misclassification_block");
    if (signals.some((signal) => signal.kind === "opposition")) return answer("opposing_evidence");
    if (promotion) return answer("already_promoted");
    if (!lastsEnough(counted, policy)) return answer("insufficient_longitudinal_evidence");

    const audit = auditOf(nodeId, counted, { signalId, at, policy });
    const inference = { sourceNode: node, description, audit, at };
    const promotedId = publishCognitionInference(store, inference, changes);
    store.settings.set(promotionKey, { nodeId: promotedId, at });
    const reason = "longitudinal_behavior_inferred";
    return { recorded, signalId, promoted: true, nodeId: promotedId, reason };
  });
}

function requireTurn(input: SignalInput): void {
  const { nodeId, sessionId, runId, messageId, userQuote, at, kind } = input;
  const texts = [nodeId, sessionId, runId, messageId, userQuote];
  const isWhole =
    texts.every((text) => /\S/.test(text ?? "")) &&
    userQuote.length <= 2000 &&
    !Number.isNaN(Date.parse(at)) &&
    isOneOf(SIGNAL_KINDS, kind);
  if (!isWhole) throw new ManagementRefusal("行为信号缺少真实轮次/原话审计");
}

/** The view as the session's agent may read it, without anything sensitive. */
function readView(store: SqliteStoreImpl, { nodeId, sessionId, evidenceIds }: SignalInput) {
  const node = store.graph.getNode(nodeId);
  const context = hitContext({ store, sessionId, allowSoftOnly: false }, "background", true);
  const admission = node && buildNodeHit(context, node);
  if (node?.assetClass === "cognition" && isOpinionKind(node.kind) && admission?.allowed) {
    const { description, evidence } = admission.hit;
    const readable = new Set(evidence.map((each) => each.evidenceId));
    if (evidenceIds.length > 0 && evidenceIds.every((id) => readable.has(id))) {
      return { node, description, evidenceIds: readable };
    }
  }
  throw new ManagementRefusal("行为信号只可引用本轮可读观点及其有效证据");
}

function pickSignal(input: SignalInput): SignalInput {
  const { nodeId, kind, evidenceIds, sessionId, runId, messageId, userQuote, at } = input;
  return { nodeId, kind, evidenceIds, sessionId, runId, messageId, userQuote, at };
}

function lastsEnough(signals: readonly SignalRecord[], policy: SignalPolicy): boolean {
  const runs = new Set(signals.map(({ sessionId, runId }) => `${sessionId} ${runId}`));
  const times = signals.map(({ at }) => Date.parse(at));
  const span = Math.max(...times) - Math.min(...times);
  return runs.size >= policy.minRuns && span >= policy.minSpanDays * DAY;
}

function auditOf(
  nodeId: string,
  signals: readonly SignalRecord[],
  { signalId, at, policy }: { signalId: string; at: string; policy: SignalPolicy },
): BehaviorAudit {
  return {
    rulesVersion: BEHAVIOR_RULES_VERSION,
    operationId: `behavior_${signalId}`,
    calibrated: false,
    policy,
    createdAt: at,
    inputRefs: {
      nodeIds: [nodeId],
      evidenceIds: [...new Set(signals.flatMap(({ evidenceIds }) => evidenceIds))],
      signalIds: signals.map((signal) => signal.signalId),
    },
    signals: signals.map(({ runId, sessionId, messageId, userQuote, kind, at: signalledAt }) => ({
      runId,
      sessionId,
      messageId,
      userQuote,
      kind,
      at: signalledAt,
    })),
  };
}

/** The user spoke against the view: what was inferred from it held until then. */
function withdraw(
  store: SqliteStoreImpl,
  promotedId: string,
  { signalId, at }: { signalId: string; at: string },
  changes: ChangeAccumulator,
): void {
  const inferences = store.contributions
    .listConclusions("node", promotedId, ["active"])
    .filter(isBehaviorContribution);
  if (inferences.length === 0) return;
  const behaviorWithdrawn = { signalId, at, reason: "opposition" };
  for (const { contribId, assertion } of inferences) {
    const attributes = { ...assertion.attributes, behaviorWithdrawn };
    const withdrawn = { ...assertion, validTo: at, attributes };
    store.contributions.updateAssertion(contribId, withdrawn, nowIso());
  }
  const reason = "cognition:opposition-withdrawal";
  retractInferences(store, promotedId, inferences, reason, changes);
}
