import { z } from "zod";
import { defineRoute, Ok } from "./route.ts";

const Id = z.string().min(1).max(200);
const Label = Id;
const Milliseconds = z.number().min(0);

/** Names one version of a meeting. */
const Revision = z.string().regex(/^[0-9a-f]{64}$/);

/** The meeting summary as Plovik wrote it; keys that later versions add are kept. */
export const PlovikReport = z.looseObject({
  version: z.int().min(1),
  language: z.string().optional(),
  headline: z.string(),
  summary: z.string(),
  keyPoints: z.array(
    z.looseObject({ title: z.string(), detail: z.string(), speakers: z.array(z.string()) }),
  ),
  decisions: z.array(
    z.looseObject({ content: z.string(), reason: z.string(), impact: z.string() }),
  ),
  actionItems: z.array(
    z.looseObject({
      task: z.string(),
      owner: z.string(),
      due: z.string(),
      priority: z.enum(["low", "medium", "high"]),
    }),
  ),
  risks: z.array(z.looseObject({ title: z.string(), detail: z.string(), owner: z.string() })),
  openQuestions: z.array(z.looseObject({ question: z.string(), context: z.string() })),
  speakerSummaries: z.array(z.looseObject({ speaker: z.string(), summary: z.string() })),
  timeline: z.array(
    z.looseObject({ startMs: Milliseconds, title: z.string(), summary: z.string() }),
  ),
});
export type PlovikReport = z.infer<typeof PlovikReport>;

/** Clocks of the phone's recorder and its transcription differ a little at the end. */
const END_TOLERANCE_MS = 2000;

/**
 * One meeting as the Plovik service delivers it, without audio. A package that breaks any rule is
 * refused whole; nothing in it is repaired.
 */
export const PlovikMeetingPackage = z
  .object({
    schemaVersion: z.literal(2),
    sourceNamespace: z.string().min(1).max(100),
    ownerId: Id,
    deliveryId: Id,
    /** Order of deliveries: a decimal integer of any size. */
    sequence: z.string().regex(/^[1-9][0-9]{0,39}$/),
    /** The same for all versions of a meeting. */
    meetingId: Id,
    revision: Revision,
    recordedAt: z.iso.datetime({ offset: true }),
    title: z.string().max(1000).optional(),
    durationMs: Milliseconds,
    utterances: z
      .array(
        z.object({
          id: Id,
          speaker: Label,
          startMs: Milliseconds,
          endMs: Milliseconds,
          text: z.string(),
        }),
      )
      .min(1),
    speakers: z.array(
      z.object({
        label: Label,
        name: z.string().max(1000).optional(),
        personId: z.string().max(200).optional(),
        /** The voice is the user's own. */
        isMe: z.boolean(),
      }),
    ),
    summary: z.object({
      version: z.int().min(0),
      status: z.enum(["done", "partial"]),
      report: PlovikReport,
    }),
    interruptions: z.array(
      z.object({ atMs: Milliseconds, durationMs: Milliseconds, reason: z.string() }),
    ),
  })
  .superRefine(({ speakers, utterances, durationMs }, context) => {
    const labels = new Set(speakers.map(({ label }) => label));
    if (labels.size < speakers.length) {
      context.addIssue({
        code: "custom",
        path: ["speakers"],
        message: "Duplicate speaker label",
      });
    }
    const ids = new Set<string>();
    for (const [index, { id, speaker, startMs, endMs }] of utterances.entries()) {
      const sound =
        !ids.has(id) &&
        labels.has(speaker) &&
        startMs <= endMs &&
        endMs <= durationMs + END_TOLERANCE_MS;
      if (!sound) {
        context.addIssue({
          code: "custom",
          path: ["utterances", index],
          message: "Invalid utterance identity, speaker or time range",
        });
      }
      ids.add(id);
    }
  });
export type PlovikMeetingPackage = z.infer<typeof PlovikMeetingPackage>;

/** What the import of one package returns; only a durable one may be acknowledged to the service. */
export const PlovikImportReceipt = z.object({
  sourceId: z.string(),
  meetingId: z.string(),
  revision: z.string(),
  sequence: z.string(),
  durable: z.literal(true),
  outcome: z.enum([
    "created",
    "duplicate",
    /** Newer, with the same transcript: only title and summary move on. */
    "materials_updated",
    /** Newer, with another transcript: the user decides. */
    "pending_confirmation",
    /** Never seen, but older than the latest received: changes nothing. */
    "stale",
  ]),
  runId: z.string().nullable(),
  activeRevision: z.string(),
  pendingRevision: z.string().nullable(),
});
export type PlovikImportReceipt = z.infer<typeof PlovikImportReceipt>;

/** The paired account, for showing only. */
export const PlovikOwner = z.object({
  nickname: z.string().max(200),
  /** A phone number that isn't masked is refused. */
  maskedPhone: z
    .string()
    .max(40)
    .regex(/^[+\d ()-]*\*{2}[+\d ()*-]*$/)
    .optional(),
});
export type PlovikOwner = z.infer<typeof PlovikOwner>;

export const PlovikConnectorStatus = z.object({
  owner: PlovikOwner.nullish(),
  /** The library has a connector. */
  configured: z.boolean(),
  profileId: z.string().nullable(),
  profileName: z.string().nullable(),
  state: z.enum([
    "unavailable",
    "unlinked",
    "pairing",
    "connecting",
    "connected",
    "retrying",
    "closed",
  ]),
  lastReceivedAt: z.string().nullable(),
  lastError: z.string().nullable(),
  /** Deliveries that are stored here, of which the service has not heard yet. */
  pendingAcks: z.int(),
  /** Deliveries of this run that the service no longer had when they were fetched. */
  gone: z.object({
    count: z.int().min(0),
    lastId: z.string().nullable(),
    lastAt: z.string().nullable(),
  }),
});
export type PlovikConnectorStatus = z.infer<typeof PlovikConnectorStatus>;

export const PlovikPairing = z.object({
  code: z.string(),
  qrPayload: z.string(),
  expiresAt: z.string(),
});
export type PlovikPairing = z.infer<typeof PlovikPairing>;

export const PlovikMeetingListItem = z.object({
  sourceId: z.string(),
  meetingId: z.string(),
  title: z.string(),
  recordedAt: z.string(),
  /** Its transcript is the record's text. */
  activeRevision: z.string(),
  /** Its title and summary are the latest. */
  materialsRevision: z.string(),
  pendingRevision: z.string().nullable(),
  status: z.enum(["current", "pending_confirmation"]),
});
export type PlovikMeetingListItem = z.infer<typeof PlovikMeetingListItem>;

/** A package as it was stored; the rules of its day may not be today's. */
const Snapshot = z.custom<PlovikMeetingPackage>();

export const PlovikMeetingDetail = PlovikMeetingListItem.extend({
  active: Snapshot,
  materials: Snapshot,
  pending: Snapshot.nullable(),
});
export type PlovikMeetingDetail = z.infer<typeof PlovikMeetingDetail>;

/** Names the revision that the user has seen; when another one is pending by now, it is refused. */
const PlovikPendingDecision = z.object({ revision: Revision });

export const PlovikPendingConfirmed = z.object({
  sourceId: z.string(),
  activeRevision: z.string(),
  contentVersion: z.int().min(1),
  runId: z.string(),
  runStatus: z.enum(["queued", "waiting"]),
});
export type PlovikPendingConfirmed = z.infer<typeof PlovikPendingConfirmed>;

export const PlovikPendingRejected = z.object({
  sourceId: z.string(),
  activeRevision: z.string(),
  pendingRevision: z.null(),
});
export type PlovikPendingRejected = z.infer<typeof PlovikPendingRejected>;

export const plovikConnectorRoutes = {
  status: defineRoute({
    method: "GET",
    path: "/api/connectors/plovik/status",
    response: PlovikConnectorStatus,
  }),
  pair: defineRoute({
    method: "POST",
    path: "/api/connectors/plovik/pair",
    body: z.object({}),
    response: PlovikPairing,
  }),
  unlink: defineRoute({
    method: "POST",
    path: "/api/connectors/plovik/unlink",
    body: z.object({}),
    response: Ok,
  }),
};

export const plovikMeetingRoutes = {
  list: defineRoute({
    method: "GET",
    path: "/api/plovik/meetings",
    response: z.object({ items: z.array(PlovikMeetingListItem) }),
  }),
  detail: defineRoute({
    method: "GET",
    path: "/api/plovik/meetings/:sourceId",
    response: PlovikMeetingDetail,
  }),
  confirmPending: defineRoute({
    method: "POST",
    path: "/api/plovik/meetings/:sourceId/pending/confirm",
    beginsWork: true,
    body: PlovikPendingDecision,
    response: PlovikPendingConfirmed,
  }),
  rejectPending: defineRoute({
    method: "POST",
    path: "/api/plovik/meetings/:sourceId/pending/reject",
    beginsWork: true,
    body: PlovikPendingDecision,
    response: PlovikPendingRejected,
  }),
};
