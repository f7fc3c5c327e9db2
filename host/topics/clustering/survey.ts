import { EMBEDDING_REVISION } from "#recall";
import { fingerprintOf, type SqliteStoreImpl } from "#store";
import { HierarchyRead } from "../hierarchy/hierarchy-read.ts";
import { hasSettled, minimumOf, type Rules } from "../hierarchy/rules.ts";
import { topicStates } from "../hierarchy/topic-state.ts";
import { shownTopics } from "../hierarchy/view.ts";
import { newestMemberRefs, readMembers, type SemanticMember } from "../semantic-members.ts";
import { FINGERPRINT, storedCandidates } from "./candidates.ts";

/** `stale`: a pass would have something to do. `revision` is that of the library when it was read. */
export type HierarchyPreview = { analyzed: number; stale: boolean; revision: number };

/** The members of a library, read once for a whole cycle: its preview, its pass and its fingerprint. */
export class Survey {
  /** The newest readable memories, in the order of their keys. */
  readonly members: SemanticMember[];
  #read: HierarchyRead;
  #fingerprint: string | undefined;

  constructor(store: SqliteStoreImpl, rules: Rules) {
    this.#read = new HierarchyRead(store, rules, readMembers);
    this.members = this.#read.readable(newestMemberRefs(store));
  }

  /** The topics as they are now. Whoever uses the survey makes sure that nothing else has changed. */
  get read(): HierarchyRead {
    const { store, context } = this.#read;
    if (context.revision !== store.changes.currentRevision()) {
      this.#read = this.#read.afterTopicWrites();
      this.#fingerprint = undefined;
    }
    return this.#read;
  }

  /** Changes with the embedding model, the rules, any member, and the topics of tier 2. */
  fingerprint(): string {
    const { read } = this;
    return (this.#fingerprint ??= this.#fingerprintOf(read));
  }

  /** Whether a pass is due; no model is asked for it. */
  preview(): HierarchyPreview {
    const { store, rules, context } = this.read;
    const candidates = [...storedCandidates(store, 1), ...storedCandidates(store, 2)];
    const isDue = candidates.some(
      ({ materialized, refs, tier, stableSince }) =>
        !materialized && refs.length >= minimumOf(tier, rules) && hasSettled(stableSince, rules),
    );
    const hasEnough = () =>
      this.members.length >= rules.minMembers ||
      candidates.length > 0 ||
      topicStates(store)
        .values()
        .some(({ mature, dissolved }) => mature && !dissolved) ||
      tier2Topics(this.read).length >= minimumOf(1, rules);
    const stale = isDue || (hasEnough() && store.settings.get(FINGERPRINT) !== this.fingerprint());
    return { analyzed: this.members.length, stale, revision: context.revision };
  }

  #fingerprintOf(read: HierarchyRead): string {
    const { minMembers, dissolveMembers, stableDays, minConfidence, maxChangeRatio } = read.rules;
    const ruleKey = [minMembers, dissolveMembers, stableDays, minConfidence, maxChangeRatio];
    const topics = tier2Topics(read);
    // Members of topics count also when they are older than the newest memories.
    const all = new Set([
      ...this.members,
      ...topics.flatMap(({ nodeId }) => read.membersOf(nodeId)),
    ]);
    const versions = Array.from(all, (m) => [m.ref, m.contentVersion, m.policyVersion]);
    const memberships = topics.map(({ nodeId, memberRefs }) => [nodeId, memberRefs]);
    return fingerprintOf([EMBEDDING_REVISION, ruleKey, fingerprintOf(versions), memberships]);
  }
}

function tier2Topics(read: HierarchyRead) {
  return shownTopics(read).filter(({ tier }) => tier === 2);
}
