import { beforeEach, expect, test } from "vitest";
import { applyUserOperation, confirmAttribution } from "#managing";
import { DELETED_SOURCE_QUOTE, type SqliteStoreImpl } from "#store";
import { remember } from "#test/samples/memory";
import { openTestStore } from "#test/samples/store";
import { claimsAndEvidence } from "#views";

let store: SqliteStoreImpl;
beforeEach(() => {
  store = openTestStore();
});

test("each claim tells whose it is now, and what no longer holds stays listed", () => {
  const opinion = { assetClass: "cognition", kind: "opinion", name: "Tea beats coffee" } as const;
  const first = remember(
    store,
    { ...opinion, assertedName: "Li Lei", assertedBy: "other_person" },
    { source: { originalFilename: "call.md" } },
  );
  const { memoryId } = first;
  const retired = remember(store, { ...opinion, stance: "opposed" }, { memoryId });
  store.contributions.setStatus([retired.contribId], "retired", "2026-03-02T08:00:00.000Z");
  const restated = { of: first.contribId, state: "merged" };
  remember(store, { ...opinion, attributes: { restatement: restated } }, { memoryId });
  confirmAttribution(store, {
    nodeId: memoryId,
    contribId: first.contribId,
    assertedBy: "user",
    rememberForSource: false,
  });

  const { claims } = claimsAndEvidence(store, "node", memoryId);
  expect(claims).toMatchObject([
    {
      contribId: first.contribId,
      sourceTitle: "call.md",
      description: "Tea beats coffee",
      assertedBy: "user",
      assertedName: null,
      attributionBasis: "user_confirmed",
      opinionState: "self",
      canApplyToSource: true,
      attributionAudit: { contribId: first.contribId },
    },
    { contribId: retired.contribId, status: "retired", assertedBy: "author", stance: "opposed" },
  ]);
});

test("what an outside tool reworded names the tool", () => {
  const { memoryId: nodeId } = remember(store, { assetClass: "knowledge", name: "Tea" });
  const externalAuthorization = { client: "codex", connectionId: "connection_1" };
  for (const [name, who] of [
    ["Green tea", { actor: "model", externalAuthorization } as const],
    ["Black tea", {}],
  ] as const)
    applyUserOperation(store, {
      ...who,
      nodeId,
      operation: "correct",
      patch: { name },
      reason: "",
    });
  const { claims } = claimsAndEvidence(store, "node", nodeId);
  expect(claims.map(({ editedBy }) => editedBy)).toEqual([null, "codex", null]);
});

test("evidence shows where it comes from, or that its record was deleted", () => {
  const says = { assetClass: "knowledge", kind: "claim", name: "Water boils" } as const;
  const { memoryId, evidenceId } = remember(store, says, { source: { userTitle: "Notes" } });
  const gone = remember(store, says, { memoryId, quote: DELETED_SOURCE_QUOTE });
  const { evidence } = claimsAndEvidence(store, "node", memoryId);
  expect(evidence).toMatchObject([
    { evidenceId, quote: "Water boils", span: [0, 11], sourceTitle: "Notes", sourceDeleted: false },
    { evidenceId: gone.evidenceId, sourceDeleted: true, sourceTitle: null },
  ]);
});

test("what an event's record says of it is its claim", () => {
  const says = { title: "Dinner", body: "With Li Lei", eventType: "event" } as const;
  const { memoryId } = remember(store, says, { memoryKind: "event" });
  const { claims } = claimsAndEvidence(store, "event", memoryId);
  expect(claims).toMatchObject([{ description: "With Li Lei", opinionState: null }]);
});
