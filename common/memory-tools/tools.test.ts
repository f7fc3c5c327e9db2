import { expect, test } from "vitest";
import type { MemoryScope } from "#vocabulary";
import {
  MEMORY_TOOL_NAMES,
  MEMORY_TOOLS,
  MemoryHit,
  toolAllowedFor,
  type MemoryToolName,
} from "./index.ts";

const ids = (count: number) => Array.from({ length: count }, (_, i) => `id${i}`);
const words = { userMessageId: "m1", userQuote: "改一下" };
const discovery = {
  fromNodeId: "a",
  toNodeId: "b",
  relation: "supports",
  reason: "同一个决定的原因和结果",
  confidence: 0.8,
  answerQuote: "因为甲，所以乙",
  fromEvidenceIds: ["e1"],
  toEvidenceIds: ["e2"],
};

test("a model may leave out whatever has a default, and gets unknown fields forgiven", () => {
  expect(MEMORY_TOOLS.recall.input.parse({ query: "徒步", topK: 3 })).toEqual({
    query: "徒步",
    scope: "all",
    purpose: "background",
    limit: 8,
    format: "hits",
    includeCurrentSession: false,
  });
  expect(MEMORY_TOOLS.dictionary_propose.input.parse({ term: "老K", entryType: "alias" })).toEqual({
    term: "老K",
    entryType: "alias",
    referentKind: "unknown",
    scopeDomain: "",
    targetNodeId: null,
    exampleSpan: "",
    confirmedFrom: null,
  });
  const attachments = ["/a.pdf", { path: "/b.pdf", size: 1 }];
  expect(MEMORY_TOOLS.ingest_memory.input.parse({ attachments })).toEqual({ attachments });
});

test.each<[MemoryToolName, object]>([
  ["recall", { query: "" }],
  ["recall", { query: "a", limit: 51 }],
  ["recall", { query: "a", limit: 2.5 }],
  ["recall", { query: "a", budgetChars: 199 }],
  ["update_asset", { nodeId: "n", operation: "delete", reason: "删掉", patch: {} }],
  ["update_asset", { nodeId: "n", operation: "correct", reason: "改", patch: { text: "新" } }],
  ["ingest_memory", { source: { messageId: "m", startAnchor: "字".repeat(161) } }],
  ["ingest_memory", { attachments: [] }],
  ["manage_memory", { ...words, action: { type: "edit_node", nodeId: "n" } }],
  ["manage_memory", { ...words, userQuote: "字".repeat(2001), action: { type: "organize" } }],
  [
    "manage_memory",
    { ...words, action: { type: "preview_delete", sourceIds: ids(501), mode: "cascade" } },
  ],
  [
    "manage_memory",
    { ...words, action: { type: "delete_sources", sourceIds: ids(1), mode: "cascade" } },
  ],
  ["report_memory_discovery", { ...discovery, toEvidenceIds: [] }],
  ["report_memory_discovery", { ...discovery, fromEvidenceIds: ids(13) }],
  ["report_memory_discovery", { ...discovery, confidence: 1.2 }],
])("%s refuses %o", (name, input) => {
  expect(MEMORY_TOOLS[name].input.safeParse(input).success).toBe(false);
});

test("valid corrections and discoveries pass", () => {
  const { manage_memory, report_memory_discovery } = MEMORY_TOOLS;
  expect(report_memory_discovery.input.parse(discovery)).toEqual(discovery);
  const action = { type: "edit_event", eventId: "e", occurredAt: null };
  expect(manage_memory.input.parse({ ...words, action })).toEqual({ ...words, action });
});

test.each<[MemoryScope[], string]>([
  [[], ""],
  [["memory.read"], "read"],
  [["memory.write"], "read write"],
  [["memory.manage"], "read write manage"],
])("scopes %j allow the tiers %j", (scopes, allowed) => {
  const tiers = (["read", "write", "manage"] as const).filter((tier) =>
    toolAllowedFor(tier, scopes),
  );
  expect(tiers.join(" ")).toBe(allowed);
});

test("whatever changes memories needs approval, and nothing else does", () => {
  const names = MEMORY_TOOL_NAMES.filter((name) => "needsApproval" in MEMORY_TOOLS[name]);
  expect(names).toEqual(MEMORY_TOOL_NAMES.filter((n) => MEMORY_TOOLS[n].access === "manage"));
  expect(names).toEqual(["update_asset", "manage_memory"]);
});

test("a hit leaves with its defaults and without what its view doesn't name", () => {
  const event = {
    type: "event",
    id: "e1",
    memoryRevision: 3,
    provisional: false,
    text: "和小林见面",
    lifecycleStatus: "active",
    candidateReason: null,
    scope: { level: "global" },
    evidence: [],
    title: "和小林见面",
    eventType: "event",
    occurredAt: null,
    timePrecision: "unknown",
    assertedBy: "user",
    assertedName: null,
    stance: "undecided",
    evidenceLevel: "direct",
    verificationStatus: "unverified",
    claims: [],
  };
  const hit = MemoryHit.parse({ ...event, relatedEntityIds: ["n1"] });
  expect(hit).toEqual({ ...event, subjectKind: "unknown", subjectId: null });
  expect(MemoryHit.safeParse({ ...event, type: "memory" }).success).toBe(false);
});
