import { expect, test } from "vitest";
import { relatedOf } from "./related.ts";

test("every relation has its row; members, entities and events are listed once", () => {
  const chen = {
    nodeId: "chen",
    name: "Chen",
    assetClass: "entity",
    direction: "out",
    inference: null,
  } as const;
  const rows = relatedOf({
    neighbors: [
      { ...chen, relation: "about_person", edgeId: "e1" },
      { ...chen, relation: "related_to", edgeId: "" },
    ],
    topicMembers: [
      { kind: "event", id: "tea", name: "A tasting" },
      { kind: "node", id: "tea", name: "Tea" },
      { kind: "node", id: "chen", name: "Chen" },
    ],
    relatedEntities: [{ nodeId: "chen", name: "Chen", kind: "person", role: "about" }],
    relatedEvents: [{ eventId: "trip", title: "A trip", occurredAt: null }],
  });
  expect(rows.map(({ name, entityKind }) => entityKind ?? name)).toEqual([
    "person",
    "person",
    "Tea",
    "A trip",
    "A tasting",
  ]);
  expect(new Set(rows.map(({ key }) => key)).size).toBe(5);
});
