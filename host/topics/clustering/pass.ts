import { setImmediate } from "node:timers/promises";
import type { GraphLinkResult } from "#api";
import type { AgentEngine } from "#engine";
import {
  createLocalEmbedder,
  embeddingCacheDirectory,
  embedSemanticMembers,
  type LocalEmbedder,
} from "#recall";
import { messageOf } from "#text";
import { untilAborted } from "#threads";
import { dissolveAutomaticTopic, materializeSemanticTopic } from "../hierarchy/materialize.ts";
import type { Tier } from "../hierarchy/rules.ts";
import { CANDIDATES, FINGERPRINT } from "./candidates.ts";
import type { Cycle } from "./cycle.ts";
import { nameGroup } from "./naming.ts";
import { INPUT_CHANGED } from "./tier-work.ts";

export type HierarchyDependencies = {
  engine: AgentEngine;
  /** Without one the pass starts its own, if a vector is missing. */
  embedder?: Pick<LocalEmbedder, "embed">;
  /** Its own may fetch the sentence model; else it only waits for a download that is under way. */
  allowDownload?: boolean;
};

/** "catalog" while memories are grouped, "link" while topics are. */
export type OnPhase = (phase: "catalog" | "link", done: number, total: number) => void;

/** The vectors of some members could not be computed; `cause` says why. */
export class EmbeddingFailure extends Error {
  override readonly name = "EmbeddingFailure";
}

type Pass = Required<Pick<HierarchyDependencies, "engine" | "embedder">> & {
  cycle: Cycle;
  result: GraphLinkResult;
  onPhase: OnPhase;
};

/**
 * Groups memories into topics and topics into larger ones. The thread reads and decides; here each topic is
 * named and written in a transaction of its own. `result` counts what is committed, also when this throws.
 */
export async function organizeEmbeddingHierarchy(
  cycle: Cycle,
  { engine, embedder, allowDownload = false }: HierarchyDependencies,
  result: GraphLinkResult,
  onPhase: OnPhase,
): Promise<void> {
  const { store } = cycle;
  const own = createLocalEmbedder({ cacheDir: embeddingCacheDirectory(store.path), allowDownload });
  try {
    const pass = { cycle, engine, embedder: embedder ?? own, result, onPhase };
    await organizeTier(pass, 2);
    await organizeTier(pass, 1);
  } finally {
    await own.close();
  }
  // A topic that waits for its name keeps the library stale.
  if (result.clusters.skipped > 0) return;
  const fingerprint = await cycle.ask("fingerprint");
  cycle.write(() => store.settings.set(FINGERPRINT, fingerprint));
}

async function organizeTier(pass: Pass, tier: Tier): Promise<void> {
  const { cycle, result } = pass;
  const phase = tier === 2 ? "catalog" : "link";
  const { belowFloor, memberCount, missingCount } = await cycle.ask("beginTier", tier);
  await dissolve(pass, belowFloor);
  pass.onPhase(phase, 0, Math.max(1, memberCount));
  await embedMissing(pass, missingCount, (done) => pass.onPhase(phase, done, missingCount));

  const { steps, unclaimed } = await cycle.ask("planTier");
  // The whole list is stored before any wait for the model, so that a failure doesn't restart a group's days.
  await storeCandidates(cycle, tier, []);
  const written: string[] = [];
  for (const [step, { isNew, size, isUnchanged }] of steps.entries()) {
    if (!isUnchanged) {
      const nodeId = await writeTopic(pass, step);
      if (!nodeId) continue;
      written.push(nodeId);
    }
    result.clusters[isNew ? "created" : "reused"]++;
    if (tier === 2) result.assigned += size;
    result.unassigned = Math.max(0, result.analyzed - result.assigned);
  }
  await dissolve(pass, unclaimed);
  if (written.length > 0) await storeCandidates(cycle, tier, written);
}

async function dissolve({ cycle, result }: Pass, topicIds: readonly string[]): Promise<void> {
  for (const topicId of topicIds) {
    cycle.write(() => dissolveAutomaticTopic(cycle.store, topicId, cycle.rules.now));
    result.retired++;
    await setImmediate();
  }
}

async function embedMissing(pass: Pass, count: number, onDone: (done: number) => void) {
  const { cycle } = pass;
  const embed = (texts: readonly string[]) =>
    untilAborted(pass.embedder.embed(texts), cycle.signal);
  for (let from = 0; from < count;) {
    const members = await cycle.ask("missingVectors", from);
    cycle.check();
    const before = from;
    const options = {
      isCurrent: () => cycle.isCurrent,
      onBatch: (done: number) => onDone(before + done),
      now: cycle.rules.now,
    };
    await embedSemanticMembers(cycle.store, members, { embed }, options).catch((cause: unknown) => {
      cycle.signal.throwIfAborted();
      const message = messageOf(cause);
      throw message === INPUT_CHANGED ? cause : new EmbeddingFailure(message, { cause });
    });
    from += members.length;
  }
}

async function storeCandidates(cycle: Cycle, tier: Tier, written: string[]): Promise<void> {
  const text = await cycle.ask("candidates", written);
  if (text !== null) cycle.write(() => cycle.store.settings.setJson(`${CANDIDATES}${tier}`, text));
}

/** Returns the topic's id; null when the model gave it no name, so that it waits for the next pass. */
async function writeTopic({ cycle, engine, result }: Pass, step: number): Promise<string | null> {
  const { store, runId, signal } = cycle;
  const topic = await cycle.ask("plannedTopic", step);
  cycle.check();
  const naming = untilAborted(nameGroup(engine, topic, runId, signal), signal);
  const named = await naming.catch((error: unknown) => {
    signal.throwIfAborted();
    result.error = messageOf(error);
    result.clusters.skipped++;
    return null;
  });
  if (!named) return null;
  cycle.write(() => materializeSemanticTopic(store, { ...topic, ...named }));
  return topic.nodeId;
}
