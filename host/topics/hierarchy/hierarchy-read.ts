import { getTopicMembers, type HitContext, type MemberRef } from "#access";
import type { EdgeEndsRecord, SqliteStoreImpl } from "#store";
import { gateContext } from "../read-context.ts";
import type { MemberOutline, SemanticMember } from "../semantic-members.ts";
import { CITING, isOriginalCitation } from "./citation.ts";
import type { Rules } from "./rules.ts";
import { topicState, type TopicState } from "./topic-state.ts";
import { memberKey, nodeRef } from "../member-refs.ts";

type ReadMembers<Member> = (context: HitContext, refs: readonly MemberRef[]) => Member[];

/** The most topics that are read. */
const MOST_TOPICS = 20_000;

/**
 * One look at the topics of a library. It reads only what it is asked for, each thing once, and finds members
 * by their ids, however old they are. What it says holds for the revision at which it began.
 */
export class HierarchyRead<Member extends MemberOutline = SemanticMember> {
  readonly store: SqliteStoreImpl;
  readonly rules: Rules;
  readonly context: HitContext;
  readonly #readMembers: ReadMembers<Member>;
  /** Null: gone, or not readable here. */
  readonly #members = new Map<string, Member | null>();
  readonly #states = new Map<string, TopicState | null>();
  readonly #refs = new Map<string, MemberRef[]>();
  #citations: EdgeEndsRecord[] | undefined;

  /** `readMembers` decides how much is known of each member. */
  constructor(
    store: SqliteStoreImpl,
    rules: Rules,
    readMembers: ReadMembers<Member>,
    context = gateContext(store, rules.now),
  ) {
    this.store = store;
    this.rules = rules;
    this.#readMembers = readMembers;
    this.context = context;
  }

  /** A new look after topics were written, which keeps what is known of all other memories. */
  afterTopicWrites(): HierarchyRead<Member> {
    const next = new HierarchyRead(this.store, this.rules, this.#readMembers);
    for (const [key, member] of this.#members) {
      if (member && !member.isTopic) next.#members.set(key, member);
    }
    return next;
  }

  /** Those of the memories that can be members and are readable, in the given order. */
  readable(refs: readonly MemberRef[]): Member[] {
    const unknown = refs.filter((ref) => !this.#members.has(memberKey(ref)));
    if (unknown.length > 0) {
      for (const ref of unknown) this.#members.set(memberKey(ref), null);
      for (const member of this.#readMembers(this.context, unknown)) {
        this.#members.set(memberKey(member.ref), member);
      }
    }
    return refs.flatMap((ref) => this.#members.get(memberKey(ref)) ?? []);
  }

  node(nodeId: string): Member | undefined {
    return this.readable([nodeRef(nodeId)])[0];
  }

  /** The topic nodes that are not hidden, readable or not; the one that changed last comes first. */
  topicIds(): string[] {
    return this.store.graph.listNodeIds({ assetClass: "nav", limit: MOST_TOPICS });
  }

  stateOf(topicId: string): TopicState | null {
    return this.#states.getOrInsertComputed(topicId, () => topicState(this.store, topicId));
  }

  /** A topic's members, whoever may see them. */
  refsOf(topicId: string): MemberRef[] {
    return this.#refs.getOrInsertComputed(topicId, () => getTopicMembers(this.store, topicId));
  }

  /** The readable members. A topic that has ended may still stand on the list of the one above it. */
  membersOf(topicId: string): Member[] {
    return this.readable(this.refsOf(topicId)).filter(
      ({ ref, isTopic }) => !isTopic || !this.stateOf(ref.id)?.dissolved,
    );
  }

  /** The readable memories of a topic and of the topics in it, each once. */
  leavesOf(topicId: string, seen = new Set([memberKey(nodeRef(topicId))])): Member[] {
    return this.membersOf(topicId).flatMap((member) => {
      const key = memberKey(member.ref);
      if (seen.has(key)) return [];
      seen.add(key);
      return member.isTopic ? this.leavesOf(member.ref.id, seen) : member;
    });
  }

  /** The edges by which a record says that one node supports or contradicts another, among these nodes. */
  citationsAmong(hasNode: (nodeId: string) => boolean): EdgeEndsRecord[] {
    this.#citations ??= this.store.graph.listActiveEnds(CITING);
    return this.#citations.filter(
      (edge) =>
        hasNode(edge.fromNodeId) &&
        hasNode(edge.toNodeId) &&
        isOriginalCitation(this.store, edge, this.context),
    );
  }

  /** The topic of every readable node that has one; of several, that of the edge whose id sorts first. */
  parents(): Map<string, string> {
    const memberships = this.store.graph
      .listActiveEnds(["member_of_cluster"])
      .filter(({ fromNodeId, toNodeId }) => fromNodeId !== toNodeId && this.#isLive(toNodeId));
    this.readable(memberships.map(({ fromNodeId }) => nodeRef(fromNodeId)));
    const parents = new Map<string, string>();
    for (const { fromNodeId, toNodeId } of memberships) {
      if (!parents.has(fromNodeId) && this.node(fromNodeId)) parents.set(fromNodeId, toNodeId);
    }
    return parents;
  }

  #isLive(topicId: string): boolean {
    return !this.stateOf(topicId)?.dissolved && this.node(topicId)?.isTopic === true;
  }
}
