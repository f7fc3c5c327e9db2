// The routes of the maker's backend. Only the host calls them.
import { z } from "zod";
import { defineRoute, Ok, queryInt } from "./route.ts";

export const REGION_HEADER = "x-region";
export const LOCALE_HEADER = "accept-language";

const Iso = z.iso.datetime({ offset: true });
const Count = z.int().min(0);

/** 500 MiB: the largest recording that one transcription accepts. */
const TRANSCRIPTION_MAX_BYTES = 524_288_000;
/** 24 hours: the longest duration that the backend can be told. */
export const MAX_DURATION_MS = 86_400_000;
const DurationMs = z.int().positive().max(MAX_DURATION_MS).optional();

/** A presigned place in object storage; it takes the recording with exactly these headers. */
export const UploadTarget = z.object({
  url: z.url({ protocol: /^https?$/ }),
  method: z.literal("PUT"),
  headers: z.record(z.string(), z.string()),
});
export type UploadTarget = z.infer<typeof UploadTarget>;

/** The library stores a transcript unchanged, so fields that a later backend adds are kept. */
const Transcript = z.looseObject({
  text: z.string(),
  sentences: z.array(
    z.looseObject({
      beginMs: Count,
      endMs: Count,
      text: z.string(),
      speaker: z.string().nullable(),
    }),
  ),
  durationMs: Count.nullable(),
  provider: z.string(),
  model: z.string().nullable(),
});

export const TranscriptionState = z.object({
  id: z.string(),
  status: z.enum(["created", "submitted", "running", "succeeded", "failed"]),
  /** Present while the task has succeeded and is not acknowledged yet. */
  transcript: Transcript.nullable(),
  /** The recognition service's own words, for diagnosis. */
  error: z.string().nullable(),
  errorCode: z.enum(["timeout", "cancelled", "silent", "submit_failed", "asr_failed"]).nullish(),
  durationMs: z.int().nullable(),
  createdAt: Iso,
});
export type TranscriptionState = z.infer<typeof TranscriptionState>;

export const transcribeRoutes = {
  create: defineRoute({
    method: "POST",
    path: "/api/transcriptions",
    body: z.object({
      filename: z.string().trim().min(1).max(255),
      mime: z.string().trim().min(1).max(100),
      size: z.int().positive().max(TRANSCRIPTION_MAX_BYTES),
      ref: z
        .string()
        .trim()
        .regex(/^source:[\w-]{1,120}$/)
        .optional(),
      durationMs: DurationMs,
    }),
    /** `expiresIn`: for how many seconds the upload target is valid. */
    response: z.object({ id: z.string(), upload: UploadTarget, expiresIn: z.int() }),
  }),
  /** Refuses with 409 "upload_incomplete" when the recording has not arrived whole. */
  start: defineRoute({
    method: "POST",
    path: "/api/transcriptions/:id/start",
    body: z.object({
      languageHints: z.array(z.string().min(2).max(16)).max(4).optional(),
      durationMs: DurationMs,
    }),
    response: TranscriptionState,
  }),
  /** A task advances only when it is asked about. Refuses with 404 "not_found". */
  get: defineRoute({
    method: "GET",
    path: "/api/transcriptions/:id",
    response: TranscriptionState,
  }),
  /** Deletes the backend's copy of the transcript, or cancels a task that has not finished. */
  ack: defineRoute({ method: "DELETE", path: "/api/transcriptions/:id", response: Ok }),
};

const JsonText = z.union([z.string(), z.record(z.string(), z.unknown()), z.array(z.unknown())]);
const Probabilities = z.record(z.string(), z.number());

const VerifyQuestion = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("noul"),
    instructions: JsonText,
    criteria: z.object({ true: z.string(), false: z.string() }),
  }),
  z.object({
    type: z.literal("choice"),
    instructions: JsonText,
    criteria: z.record(z.string(), z.string()),
  }),
  z.object({
    type: z.literal("score"),
    instructions: JsonText,
    criteria: z.array(z.string()).min(2).max(10),
  }),
]);

const VerifyAnswer = z.discriminatedUnion("type", [
  z.object({ type: z.literal("noul"), noul: z.number() }),
  z.object({
    type: z.literal("choice"),
    choice: z.string(),
    probabilities: Probabilities,
    confidence: z.number().optional(),
  }),
  z.object({
    type: z.literal("score"),
    score: z.number(),
    probabilities: Probabilities,
    legend: z.record(z.string(), z.string()).optional(),
    confidence: z.number().optional(),
  }),
]);

export const verifyRoutes = {
  status: defineRoute({
    method: "GET",
    path: "/api/v1/verify/status",
    response: z.object({ enabled: z.boolean() }),
    public: true,
  }),
  /** Refuses with 503 "verifier_unconfigured" when the backend has no verifier. */
  verify: defineRoute({
    method: "POST",
    path: "/api/v1/verify",
    body: z.object({ state: JsonText, questions: z.record(z.string(), VerifyQuestion) }),
    response: z.object({
      model: z.string(),
      answers: z.record(z.string(), VerifyAnswer),
      usage: z.looseObject({ input_tokens: Count.default(0) }),
    }),
  }),
};

/** An edit is recognised by the JSON text, so the order of these fields must stay. */
export const PublishedAnnouncement = z.object({
  title: z.string().trim().min(1, "请输入公告标题").max(120, "标题最多120字"),
  body: z.string().trim().min(1, "请输入公告正文").max(20_000, "正文最多20000字"),
  audience: z.enum(["all", "cn", "global"]),
  id: z.string(),
  publishedAt: Iso,
  updatedAt: Iso,
});
export type PublishedAnnouncement = z.infer<typeof PublishedAnnouncement>;

export const announcementRoutes = {
  /** Refuses with "announcements_changed" when the list has changed since its first page. */
  list: defineRoute({
    method: "GET",
    path: "/api/announcements",
    query: z.object({
      cursor: z.string().max(1024).optional(),
      limit: queryInt(1, 50).default(20),
    }),
    response: z.object({
      items: z.array(PublishedAnnouncement),
      nextCursor: z.string().nullable(),
      revision: z.string(),
    }),
    public: true,
  }),
};
