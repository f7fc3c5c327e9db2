/*
 * Lists the sessions of one agent by project, with a range switch and buttons to tick all new ones
 * or clear the picks. The scan passes through `visibleSessions`, and projects left without
 * sessions drop out. What remains is drawn as project blocks, or a notice takes the place of the
 * list. Range and folding are state of this component, while the picks belong to the parent and
 * change only through its callbacks.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { CliSessionKind } from "#api";
import { errorText, tildeCwd } from "#window/lib";
import { Button, ChoiceToggle, classes, Section, Spinner } from "#window/ui";
import type { OnPick, Picks } from "./picks.ts";
import { ProjectBlock } from "./project-block.tsx";
import { KIND_LABEL, scanSource, visibleSessions } from "./scan-rules.ts";
import type { useCliScan } from "./use-cli-scan.ts";

/** So many of an agent's newest projects are open at first. */
const OPEN_AT_FIRST = 2;

interface SessionPickerProps {
  scan: ReturnType<typeof useCliScan>;
  kind: CliSessionKind;
  picks: Picks;
  onPick: OnPick;
  /**
   * Empties the picks of both agents, not just those of the one shown.
   */
  onClear: () => void;
  disabled: boolean;
}

/** One agent's sessions by project, to be ticked. */
export function SessionPicker({ scan, kind, onClear, ...picking }: SessionPickerProps) {
  const { t } = useTranslation("settings", { keyPrefix: "importPage" });
  const [range, setRange] = useState<"30d" | "all">("30d");
  // Holds only the projects the user has folded or unfolded; all others follow their position in
  // the list.
  const [opened, setOpened] = useState<ReadonlyMap<string, boolean>>(new Map());
  const { scanning, refreshing, progress, error } = scan;
  const source = scanSource(scan.data, kind);
  // Memoised so that a tick doesn't filter and sort everything again. The 30-day limit is taken
  // from the clock whenever this runs, that is, when the source or the range changes.
  const projects = useMemo(
    () =>
      (source?.projects ?? [])
        .map((project) => ({ ...project, sessions: visibleSessions(project, range) }))
        .filter(({ sessions }) => sessions.length),
    [source, range],
  );

  // The order matters: a failure comes before a missing folder, and that before an empty list, so
  // the most telling reason wins. Null means that there are projects to show.
  function notice(): string | null {
    // The hook reports an error only while it has no earlier result, so a failed refresh leaves
    // the list standing.
    if (error) return t("scanFailed", { message: errorText(error) });
    if (source && !source.found)
      return t("noDir", { kind: KIND_LABEL[kind], root: tildeCwd(source.root) });
    if (projects.length) return null;
    return t(scanning ? "stillReading" : range === "30d" ? "empty30" : "emptyAll");
  }
  // Ticks the listed sessions without a record, in folded projects too, and adds them to the
  // present picks. Of 12 listed sessions with 4 imported, it ticks 8. Its button waits for the
  // first scan to end, since earlier it would catch only the part read so far.
  const pickAllNew = () =>
    picking.onPick(
      projects.flatMap(({ sessions }) =>
        sessions.filter(({ importedSourceId }) => !importedSourceId),
      ),
      true,
    );
  // `as const` keeps the values as the two literals that `setRange` accepts.
  const ranges = [
    { value: "30d", label: t("last30") },
    { value: "all", label: t("all") },
  ] as const;
  const text = notice();
  return (
    <Section title={t("pickFrom", { kind: KIND_LABEL[kind] })}>
      <div className="flex flex-wrap items-center gap-3 text-[11.5px]">
        <ChoiceToggle label={t("range")} options={ranges} value={range} onChange={setRange} />
        <span role="status" className="flex flex-1 items-center gap-2 text-hint">
          {!error && (scanning || refreshing) && (
            <>
              <Spinner />
              {scanning
                ? t("scanning", { done: progress?.done ?? 0, total: progress?.total ?? 0 })
                : t("refreshing")}
            </>
          )}
        </span>
        <Button
          variant="text-accent"
          size="inline"
          className="disabled:pointer-events-auto"
          title={scanning ? t("selectAllWait") : undefined}
          disabled={picking.disabled || scanning}
          onClick={pickAllNew}
        >
          {t("selectAll")}
        </Button>
        <Button variant="text-accent" size="inline" disabled={picking.disabled} onClick={onClear}>
          {t("clear")}
        </Button>
      </div>
      <div className="max-h-90 overflow-y-auto rounded-card border border-stone bg-surface [--ring-offset:-2px]">
        {text ? (
          <p
            className={classes(
              "px-4 py-8 text-center text-[12.5px] wrap-anywhere",
              error ? "text-error" : "text-hint",
            )}
          >
            {text}
          </p>
        ) : (
          <ul className="divide-y divide-stone">
            {projects.map((project, index) => {
              // The agent is part of the key because both may have sessions in the same folder,
              // and each keeps its own folding.
              const key = `${kind}:${project.cwd}`;
              // `??` lets a stored false win over the default, so a project the user has shut
              // stays shut even in first place.
              const isOpen = opened.get(key) ?? index < OPEN_AT_FIRST;
              // Copies the map because React redraws only for a new object.
              const toggle = () => setOpened(new Map(opened).set(key, !isOpen));
              return (
                <ProjectBlock
                  key={key}
                  project={project}
                  isOpen={isOpen}
                  onToggle={toggle}
                  {...picking}
                />
              );
            })}
          </ul>
        )}
      </div>
    </Section>
  );
}
