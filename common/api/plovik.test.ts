/*
 * Checks the package schema against one valid meeting. The first test shows that this meeting
 * parses; the second lays one change at a time over it and expects a refusal. The refusals mean
 * something only while the unchanged meeting stays valid, since otherwise they would pass for
 * another reason.
 */
import { expect, test } from "vitest";
import { PlovikMeetingPackage } from "./index.ts";

const utterance = { id: "u1", speaker: "A", startMs: 0, endMs: 900, text: "Hello" };
const meeting = {
  schemaVersion: 2,
  sourceNamespace: "phone",
  ownerId: "owner",
  deliveryId: "delivery",
  sequence: "9",
  meetingId: "meeting",
  revision: "0a".repeat(32),
  recordedAt: "2026-03-01T09:00:00+08:00",
  durationMs: 1000,
  utterances: [utterance],
  speakers: [{ label: "A", isMe: true }],
  summary: {
    version: 0,
    status: "done",
    report: {
      version: 1,
      headline: "h",
      summary: "s",
      keyPoints: [{ title: "t", detail: "d", speakers: ["A"], weight: 3 }],
      decisions: [],
      actionItems: [],
      risks: [],
      openQuestions: [],
      speakerSummaries: [],
      timeline: [],
    },
  },
  interruptions: [],
  extra: true,
};

test("a delivered meeting keeps unknown keys in its report only", () => {
  const parsed = PlovikMeetingPackage.parse(meeting);
  // Report objects are loose, so `weight` survives; the package around them is a plain object,
  // which drops `extra` without refusing it.
  expect(parsed.summary.report.keyPoints[0]).toHaveProperty("weight", 3);
  expect(parsed).not.toHaveProperty("extra");
});

// Several values lie just past a limit: 41 digits where 40 fit, a start of 901 after an end of
// 900, and an end of 3001 where 1000 of duration plus 2000 of tolerance allow 3000.
test.each([
  ["another format version", { schemaVersion: 1 }],
  ["a sequence with a leading zero", { sequence: "09" }],
  ["a sequence of 41 digits", { sequence: "1".repeat(41) }],
  ["a revision in capitals", { revision: "0A".repeat(32) }],
  ["a time without a zone", { recordedAt: "2026-03-01T09:00:00" }],
  ["no utterances", { utterances: [] }],
  ["an unknown speaker", { utterances: [{ ...utterance, speaker: "B" }] }],
  ["a repeated utterance", { utterances: [utterance, utterance] }],
  ["an utterance that ends before it starts", { utterances: [{ ...utterance, startMs: 901 }] }],
  ["an utterance long after the end", { utterances: [{ ...utterance, endMs: 3001 }] }],
  ["a repeated speaker label", { speakers: [...meeting.speakers, ...meeting.speakers] }],
])("a delivery with %s is refused", (_, change) => {
  expect(PlovikMeetingPackage.safeParse({ ...meeting, ...change }).success).toBe(false);
});
