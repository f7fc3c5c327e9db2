/*
 * Draws one notification as a single wide button with a dot, title, age, body and the name of the
 * action that a click leads to. Unread state and tone together decide the colours, while the click
 * itself is left to the caller. The age is worked out during rendering, so it moves on only when
 * the row renders again; the full date and time is in the tooltip.
 */
import { ChevronRight } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { NotificationItem, NotificationTarget } from "#api";
import { intlLocale } from "#window/lib";
import { classes } from "#window/ui";
import { notificationTone, relativeTime } from "./feed.ts";

/**
 * Gives the last part of a translation key under "actions": settings use their view, records use
 * "source", and other targets use their type. A new view or type therefore needs a text of that
 * name.
 */
function actionOf(target: NotificationTarget) {
  if (target.type === "settings") return target.view;
  return target.type === "records" ? "source" : target.type;
}

export function NotificationRow({ item, onOpen }: { item: NotificationItem; onOpen: () => void }) {
  const { t } = useTranslation("main", { keyPrefix: "notifications" });
  const isUnread = item.readAt === null;
  // Reading a failure calms it: the pulsing red dot and accent colour need an unread item, and a
  // read one has no dot colour at all.
  const needsAttention = isUnread && notificationTone(item.kind) === "attention";
  return (
    <li className="border-stone not-first:border-t">
      <button
        type="button"
        title={new Date(item.createdAt).toLocaleString(intlLocale())}
        onClick={onOpen}
        className={classes(
          "focus-ring grid w-full cursor-pointer grid-cols-[6px_minmax(0,1fr)_auto] items-baseline gap-x-2.5 gap-y-1 px-4 py-3 text-left text-[12px] transition-colors [--ring-offset:-2px] hover:bg-ink/6",
          isUnread && "bg-ink/3",
        )}
      >
        <span
          className={classes(
            "size-1.5 -translate-y-px rounded-full",
            needsAttention ? "bg-error motion-safe:animate-pulse" : isUnread && "bg-hint",
          )}
        />
        <span
          className={classes("text-[13px] wrap-anywhere", isUnread ? "font-medium" : "text-hint")}
        >
          {item.title}
        </span>
        <span className="text-[11px] text-hint">{relativeTime(item.createdAt, intlLocale())}</span>
        <span className="col-span-2 col-start-2 leading-normal wrap-anywhere text-hint">
          {item.body}
        </span>
        <span
          className={classes(
            "col-span-2 col-start-2 flex items-center gap-0.5",
            needsAttention ? "text-accent" : "text-hint",
          )}
        >
          {t(`actions.${actionOf(item.target)}`)}
          <ChevronRight size={12} aria-hidden />
        </span>
      </button>
    </li>
  );
}
