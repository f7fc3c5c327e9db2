import type { NotificationRecord } from "#api";
import type { HostTexts } from "#catalogue";
import { shorten } from "#text";

/** How many characters of an announcement stand in the list. */
const PREVIEW_LENGTH = 180;

/** A notification's texts are never stored, so that the list follows a change of language. */
export function formatNotification(
  { kind, data, target }: NotificationRecord,
  t: HostTexts,
): { title: string; body: string } {
  if (kind === "announcement") {
    const { title = "Kestrilon", body = "" } = data.announcement ?? {};
    return { title, body: shorten(body, PREVIEW_LENGTH, "…") };
  }
  const fallback = target.type === "conversation" ? "fallbackConversation" : "fallbackSubject";
  const subject = data.subject || t(`notifications.${fallback}`);
  const reason = t(`notifications.reasons.${data.reason === "no_model" ? "no_model" : "other"}`);
  const count = kind === "processing_done" ? data.total : (data.count ?? data.failed);
  return {
    title: t(`notifications.events.${kind}.title`),
    body: t(`notifications.events.${kind}.body`, { ...data, subject, reason, count }),
  };
}
