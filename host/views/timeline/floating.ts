/*
 * Puts each event into one cluster, under the first key that applies: project, person, rough year,
 * then domain. The names come from the resolver in `items`, which also shapes the events, so
 * labels and items agree.
 */
import type { FloatingCluster } from "#api";
import { messages } from "#language";
import type { MemoryEventRecord } from "#store";
import { viewMessages } from "../messages.ts";
import { named, type NodeNames } from "../node-names.ts";
import type { TimelineItems } from "./items.ts";

type Group = Pick<FloatingCluster, "groupKey" | "groupKind" | "label">;

/** Memories without a sure time, by project, person, rough year or domain; each group shows its first few. */
export function groupFloating(
  events: readonly MemoryEventRecord[],
  items: TimelineItems,
  per = Infinity,
): FloatingCluster[] {
  const clusters = new Map<string, FloatingCluster>();
  for (const event of events) {
    const group = floatingGroupKey(event, items.nameOf);
    const cluster = clusters.getOrInsert(group.groupKey, { ...group, count: 0, items: [] });
    // The count goes on past `per`, so it covers the whole cluster while `items` keeps only the
    // first events in the order given.
    if (++cluster.count <= per) cluster.items.push(items.plain(event));
  }
  return [...clusters.values()].toSorted((a, b) => a.groupKey.localeCompare(b.groupKey));
}

function floatingGroupKey(event: MemoryEventRecord, nameOf: NodeNames): Group {
  const { projectId, ownerId, participants, timeStatus, occurredAt, scope } = event;
  const text = messages(viewMessages);
  // A project without a name to show is passed over, and the event goes on to the next key.
  const project = nameOf(projectId);
  if (project) return { groupKey: `project:${projectId}`, groupKind: "project", label: project };
  // The owner is put before the participants to be the first choice for the group.
  const [person] = named(ownerId ? [ownerId, ...participants] : participants, nameOf);
  if (person) {
    return { groupKey: `person:${person.nodeId}`, groupKind: "person", label: person.name };
  }
  if (timeStatus === "candidate" && occurredAt) {
    // The year is the first four characters of the time: "2024-05-01" goes to `window:2024`.
    const year = occurredAt.slice(0, 4);
    return { groupKey: `window:${year}`, groupKind: "time_window", label: text.aroundYear(year) };
  }
  // The key is the same in every language.
  const groupKey = `topic:${scope.domain || "未归类"}`;
  // `||` treats an empty domain like a missing one; a real domain is its own label, untranslated.
  return { groupKey, groupKind: "topic", label: scope.domain || text.uncategorized };
}
