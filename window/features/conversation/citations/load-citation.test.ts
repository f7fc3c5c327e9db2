/*
 * Tests how a cited quote is checked against the library's present state, with the network
 * replaced by a stub. Each case changes a few fields of a library in which the quote is found, and
 * compares the verdict.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { initLocale, setServerInfo } from "#window/lib";
import type { EvidenceRef } from "../evidence/turn-evidence.ts";
import { loadCitation } from "./load-citation.ts";

beforeEach(() => {
  initLocale("en");
  setServerInfo({ origin: "http://library", token: "t", home: "/" });
});
// Takes the fetch stub away, so that it can't leak into the next test.
afterEach(() => void vi.unstubAllGlobals());

const cited = {
  evidenceId: "e",
  sourceId: "s",
  chunkId: "c",
  kind: "quote",
  matchStatus: "matched",
} as const;
/**
 * The quote differs from the library's "tea" on purpose: a result with "tea" shows that the
 * library's text was used, not the ref's.
 */
const ref: EvidenceRef = {
  ...cited,
  quote: "stale",
  sourceDeleted: false,
  owner: { kind: "node", id: "n" },
};

interface Library {
  callPolicy?: string;
  evidence?: object;
  content?: string;
  ownerStatus?: number;
  recordStatus?: number;
}

function load(
  { callPolicy, evidence, content = "green tea", ownerStatus, recordStatus }: Library,
  allowSoftOnly = false,
) {
  // The defaults agree with each other: in "green tea", "tea" runs from 6 to 9. Fields in a case's
  // evidence override them.
  const now = { ...cited, status: "active", quote: "tea", span: [6, 9], ...evidence };
  const chunk = { chunkId: "c", ordinal: 0, content, redacted: false };
  // The body is matched first, since an address containing both parts would otherwise get the
  // record's answer.
  vi.stubGlobal("fetch", async (url: string) =>
    url.includes("/body")
      ? Response.json({ items: [chunk], nextCursor: null })
      : url.includes("/sources/")
        ? Response.json({ sourceId: "s" }, { status: recordStatus ?? 200 })
        : Response.json({ callPolicy, evidence: [now] }, { status: ownerStatus ?? 200 }),
  );
  return loadCitation(ref, allowSoftOnly, new AbortController().signal);
}

// In "tea + tea" the stored span decides between two places; in "a tea" it fails, but the only
// match gives 2 to 5. "tea, or tea" has two matches and neither at the span, so it is a mismatch.
test.each<[Library, object]>([
  [{ content: "tea + tea" }, { status: "ready", quote: "tea", span: [6, 9] }],
  [{ content: "a tea" }, { status: "ready", span: [2, 5] }],
  [{ evidence: { evidenceId: "e_rb41f02" } }, { status: "ready" }],
  [{ evidence: { evidenceId: "e2" } }, { status: "unavailable" }],
  [{ content: "tea, or tea" }, { status: "mismatch" }],
  [{ content: "coffee" }, { status: "mismatch" }],
  [{ evidence: { chunkId: "other" } }, { status: "mismatch" }],
  [{ evidence: { status: "retracted" } }, { status: "unavailable" }],
  [{ evidence: { sourceDeleted: true, status: "retracted" } }, { status: "deleted" }],
  [{ callPolicy: "restricted" }, { status: "restricted" }],
  [{ callPolicy: "soft_only" }, { status: "restricted" }],
  [{ ownerStatus: 404 }, { status: "unavailable" }],
  [{ ownerStatus: 404, recordStatus: 404 }, { status: "deleted" }],
])("a quote is checked against the library: %j", async (library, expected) => {
  expect(await load(library)).toMatchObject(expected);
});

test("the chat's switch opens sensitive memories, but no forgotten ones", async () => {
  expect((await load({ callPolicy: "soft_only" }, true)).status).toBe("ready");
  expect((await load({ callPolicy: "restricted" }, true)).status).toBe("restricted");
});

test("a failure of the server is no verdict on the quote", async () => {
  // Only 403 and 404 become a verdict; a 500 has to reach the caller as an error.
  await expect(load({ ownerStatus: 500 })).rejects.toMatchObject({ status: 500 });
});
