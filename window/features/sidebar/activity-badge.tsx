/*
 * Sums up the background work as one clickable line, or renders nothing when there is none to
 * report. The graph's state comes in from the parent, while the source counts come from
 * `useSourceActivity`; both are turned into short texts that share one row. A click anywhere on it
 * calls `onOpen`.
 */
import { ChevronRight } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useSourceActivity } from "#window/records";
import { classes } from "#window/ui";

/** The graph is being organised, or the outcome of that waits to be seen. */
export type GraphOrganization = "running" | "result";

interface ActivityBadgeProps {
  graphOrganization: GraphOrganization | undefined;
  onOpen: () => void;
}

/** All background work in one line; nothing while there is none. */
export function ActivityBadge({ graphOrganization, onOpen }: ActivityBadgeProps) {
  const { t } = useTranslation("sidebar");
  // Without activity data every count falls back to 0, so just the graph's state can then make the
  // badge appear.
  const {
    running = 0,
    waiting = 0,
    failed = 0,
    interrupted = 0,
  } = useSourceActivity()?.counts ?? {};
  // A count of 0 is falsy, so `filter(Boolean)` drops its text. With 2 running, 1 failed and 1
  // interrupted, two parts remain: running with 2, and broken with 1 + 1 = 2.
  const parts = [
    graphOrganization === "running" && t("sidebar.graphOrganizationRunning"),
    graphOrganization === "result" && t("sidebar.graphOrganizationResult"),
    running && t("sidebar.running", { count: running }),
    waiting && t("sidebar.waiting", { count: waiting }),
    failed + interrupted && t("sidebar.broken", { count: failed + interrupted }),
  ].filter(Boolean);
  if (parts.length === 0) return null;
  // Waiting or broken sources alone leave the dot still.
  const isAtWork = running > 0 || graphOrganization === "running";
  return (
    <button
      type="button"
      className="focus-ring m-2 mt-1 flex min-h-8 shrink-0 cursor-pointer items-center gap-2 rounded-card bg-warning/10 px-3 py-1.5 text-left text-[11.5px] text-warning transition-colors hover:bg-warning/16"
      onClick={() => onOpen()}
    >
      <span
        aria-hidden
        className={classes(
          "size-1.5 shrink-0 rounded-full bg-current",
          isAtWork && "motion-safe:animate-breathe",
        )}
      />
      {/* The line breaks between its parts, not inside them. */}
      <span className="flex min-w-0 flex-1 flex-wrap gap-x-1">
        {parts.map((part, place) => (
          <span key={place}>
            {part}
            {place < parts.length - 1 && " · "}
          </span>
        ))}
      </span>
      <ChevronRight size={12} aria-hidden className="shrink-0" />
    </button>
  );
}
