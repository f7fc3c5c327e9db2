import type { PublishedAnnouncement } from "./backend.ts";

/** What the program itself tells, and what the maker announces. */
export type NotificationChannel = "system" | "announcements";

/** Every kind of notification, and what it tells of. What tells of records is deleted with the memory. */
export const NOTIFICATION_SUBJECTS = {
  processing_done: "records",
  processing_failed: "records",
  processing_waiting: "records",
  review_pending: "records",
  conversation_done: "chat",
  conversation_failed: "chat",
  approval_needed: "chat",
  input_needed: "chat",
  announcement: "maker",
} as const;

export type NotificationKind = keyof typeof NOTIFICATION_SUBJECTS;

/** What opening a notification shows. */
export type NotificationTarget =
  | { type: "conversation"; sessionId: string }
  | { type: "source"; sourceId: string }
  | { type: "records" }
  | { type: "review"; sourceId?: string }
  | { type: "settings"; view: "models" }
  | { type: "announcement"; announcementId: string };

/** The values of a notification's texts. */
export interface NotificationData {
  /** The title of the record or chat. */
  subject?: string;
  sourceIds?: string[];
  total?: number;
  failed?: number;
  count?: number;
  /** Why records wait. */
  reason?: string;
  announcement?: PublishedAnnouncement;
}

export interface NotificationRecord {
  id: string;
  channel: NotificationChannel;
  /** Names the event; one event notifies once. */
  eventKey: string;
  kind: NotificationKind;
  /** Null for an announcement, which stands in every profile. */
  profileId: string | null;
  data: NotificationData;
  target: NotificationTarget;
  /** Times are milliseconds since the epoch. */
  createdAt: number;
  readAt: number | null;
}

/** A notification with its texts in the language of the moment. */
export interface NotificationItem extends NotificationRecord {
  title: string;
  body: string;
}

/** How many are unread. */
export interface NotificationCounts extends Record<NotificationChannel, number> {
  profileId: string;
  /** Grows with every change while the program runs. */
  revision: number;
  total: number;
}

export interface NotificationPage {
  items: NotificationItem[];
  nextCursor: string | null;
  counts: NotificationCounts;
}

export interface NotificationPreferences {
  /** Alerts in the window while it is in front. */
  inApp: boolean;
  /** Notifications of the operating system while it is not. */
  system: boolean;
}

/** What the window shows. */
export interface NotificationContext {
  conversationId?: string | undefined;
  sourceId?: string | undefined;
  page?: "review" | "records" | "settings" | undefined;
  settingsView?: string | undefined;
  reviewSourceId?: string | undefined;
}

export interface NotificationChange {
  counts: NotificationCounts;
  added?: NotificationItem;
  /** "inline": without any alert. */
  presentation?: "inline" | "in-app" | "system";
}

export type NotificationRefusal = "missing" | "busy";

export type NotificationOpening =
  | { ok: true; target: NotificationTarget }
  | { ok: false; reason: NotificationRefusal };

/** Where a click on the operating system's notification leads; kept until the window acknowledges it. */
export type NotificationNavigation = { id: string } & (
  | { target: NotificationTarget }
  | { error: NotificationRefusal }
);
