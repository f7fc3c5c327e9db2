/*
 * Shows the bell for the current profile and joins three sources of events: clicks in the panel,
 * changes pushed by the host, and navigations from the operating system's notifications. Clicks on
 * a row or on an alert go through open, which asks the host for the target; navigations arrive
 * with their target already. Both end in show, which keeps announcements here as a dialog and
 * passes other targets to the caller. Counts live in the query cache, while the filter and the
 * open dialog are state of the bell.
 */
import { Bell } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { NotificationContext, NotificationRefusal, NotificationTarget } from "#api";
import { useProfiles } from "#window/lib";
import { NamedIconButton, toast, toastError, useDismiss } from "#window/ui";
import { AnnouncementDialog } from "./announcement-dialog.tsx";
import type { NotificationFilter } from "./feed.ts";
import { NotificationPanel } from "./panel.tsx";
import { applyCounts, useCounts } from "./queries.ts";
import { useChanges, useContextReport, useNavigations } from "./use-host-news.ts";

const ALERT_MS = 8000;

interface NotificationCenterProps {
  /** What the page shows, about which no notification appears. */
  context: NotificationContext;
  /** Announcements open inside the bell. */
  onNavigate: (target: Exclude<NotificationTarget, { type: "announcement" }>) => void;
}

/** The bell with its unread count and its panel; it also shows the alerts. */
export function NotificationCenter(props: NotificationCenterProps) {
  // Until the profiles have loaded there is no id, and nothing is drawn.
  const profileId = useProfiles().data?.currentId;
  // Each profile gets a new bell, which tells the host anew what the page shows.
  return profileId ? <ProfileBell key={profileId} profileId={profileId} {...props} /> : null;
}

function ProfileBell({
  profileId,
  context,
  onNavigate,
}: NotificationCenterProps & { profileId: string }) {
  const { t } = useTranslation("main", { keyPrefix: "notifications" });
  const [isOpen, setIsOpen] = useState(false);
  // Held here and not in the panel, which unmounts on closing, so the chosen tab is still there
  // when it opens again.
  const [filter, setFilter] = useState<NotificationFilter>("all");
  const [announcementId, setAnnouncementId] = useState<string | null>(null);
  const inside = useDismiss<HTMLDivElement>(isOpen, () => setIsOpen(false));
  // Ids whose open call is still running. A ref is up to date at once, so the second click of a
  // double click finds the id even before a render.
  const opening = useRef(new Set<string>());
  const counts = useCounts(profileId);

  function show(target: NotificationTarget): void {
    setIsOpen(false);
    if (target.type === "announcement") setAnnouncementId(target.announcementId);
    else onNavigate(target);
  }
  const refuse = (reason: NotificationRefusal) => void toast(t(reason));

  // The id is released on success and on failure alike, so a notification that could not be opened
  // can be tried again. A refusal by the host is a normal result with a reason; a rejected call
  // goes to toastError.
  function open(id: string): void {
    if (opening.current.has(id)) return;
    opening.current.add(id);
    void window.kestrilon.notifications
      .open(id)
      .then((result) => (result.ok ? show(result.target) : refuse(result.reason)), toastError)
      .finally(() => opening.current.delete(id));
  }

  useContextReport(context);
  // Counts are taken in first, because a change may bring no new item or call for no alert and
  // must still move the badge. With the panel open, the refreshed list shows the news, so no toast
  // is raised.
  useChanges(profileId, ({ counts: latest, added, presentation }) => {
    applyCounts(latest);
    if (!added || presentation !== "in-app" || isOpen) return;
    const tone = added.kind.endsWith("failed") ? "error" : "info";
    toast(added.body, tone, ALERT_MS, added.title, {
      label: t("open"),
      onClick: () => open(added.id),
    });
  });
  // A navigation carries either a target or an error, and the panel closes in both cases.
  useNavigations((navigation) => {
    setIsOpen(false);
    if ("target" in navigation) show(navigation.target);
    else refuse(navigation.error);
  });

  const { total } = counts;
  return (
    <div ref={inside} className="relative flex">
      <NamedIconButton
        icon={Bell}
        label={total > 0 ? `${t("title")} · ${t("unread", { count: total })}` : t("title")}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      />
      {total > 0 && (
        <span
          aria-hidden
          className="pointer-events-none absolute -top-0.5 left-3.5 min-w-3.5 select-none rounded-full bg-accent-strong px-1 text-center font-mono text-[9px] leading-3.5 text-on-accent"
        >
          {total > 99 ? "99+" : total}
        </span>
      )}
      {isOpen && (
        <NotificationPanel
          counts={counts}
          filter={filter}
          onFilterChange={setFilter}
          onOpen={open}
        />
      )}
      {announcementId && (
        <AnnouncementDialog
          profileId={profileId}
          id={announcementId}
          onClose={() => setAnnouncementId(null)}
        />
      )}
    </div>
  );
}
