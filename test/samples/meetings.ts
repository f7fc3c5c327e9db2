import { createHash } from "node:crypto";
import type { PlovikMeetingPackage } from "#api";

export type Meeting = Omit<PlovikMeetingPackage, "deliveryId" | "sequence">;

const SAID = [
  "The spring harvest ships on the ninth of April.",
  "I will book the cold room before Friday.",
  "Then the labels have to be printed this week.",
];

/** A meeting of two; its revision follows from what is said here. */
export function meeting({
  meetingId = "spring",
  guest = "Ravi",
  summary = "The harvest ships in April.",
  said = SAID,
} = {}): Meeting {
  const content = JSON.stringify([meetingId, guest, summary, said]);
  return {
    schemaVersion: 2,
    sourceNamespace: "plovik",
    ownerId: "mei",
    meetingId,
    revision: createHash("sha256").update(content).digest("hex"),
    recordedAt: "2026-03-02T09:00:00+08:00",
    title: `Planning the ${meetingId} harvest`,
    durationMs: said.length * 45_000,
    utterances: said.map((text, index) => ({
      id: `u${index}`,
      speaker: index % 2 ? "B" : "A",
      startMs: index * 45_000,
      endMs: index * 45_000 + 9000,
      text,
    })),
    speakers: [
      { label: "A", name: "Mei", isMe: true },
      { label: "B", name: guest, isMe: false },
    ],
    summary: {
      version: 1,
      status: "done",
      report: {
        version: 1,
        headline: "Shipping is settled",
        summary,
        keyPoints: [{ title: "Date", detail: "The ninth of April.", speakers: ["Mei"] }],
        decisions: [],
        actionItems: [
          { task: "Book the cold room", owner: "Ravi", due: "Friday", priority: "high" },
        ],
        risks: [],
        openQuestions: [],
        speakerSummaries: [],
        timeline: [],
      },
    },
    interruptions: [],
  };
}
