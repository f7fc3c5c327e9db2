/*
 * Lets the user choose an agent's sessions, tick some and import them into the library of
 * `profileId`. The scan fills the source tabs and the picker, and ticks come back through
 * callbacks into one immutable map held here, which spans both agents. The button first passes
 * `isImportWanted`, then runs the import, hands the resulting marks to the scan and empties the
 * map. While `progress` is set, ticking and starting are both disabled and a stop button appears.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { CliSessionKind, type CliScanProgress } from "#api";
import { formatWordCount } from "#window/lib";
import { useDefaultModel, type DefaultModel } from "#window/models";
import { Button, classes, Section, Spinner } from "#window/ui";
import { charsOf, withPicks, type Picks } from "./picks.ts";
import { KIND_LABEL, preferredKind, scanSource, sessionCountOf } from "./scan-rules.ts";
import { SessionPicker } from "./session-picker.tsx";
import { useCliScan } from "./use-cli-scan.ts";
import { isImportWanted, useImport } from "./use-import.ts";

/**
 * One shared empty map, so clearing picks that are already this map leaves the state identical and
 * React can skip the redraw.
 */
const NO_PICKS: Picks = new Map();

interface SourceTabsProps {
  scan: CliScanProgress | undefined;
  value: CliSessionKind;
  onChange: (kind: CliSessionKind) => void;
}

function SourceTabs({ scan, value, onChange }: SourceTabsProps) {
  const { t } = useTranslation("settings", { keyPrefix: "importPage" });
  return (
    <Section title={t("source")} hint={t("sourceHint")}>
      <div className="grid grid-cols-2 gap-2.5">
        {CliSessionKind.options.map((kind) => {
          // Zero stands both for no scan yet and for no sessions, so the label below tells the
          // cases apart: a missing folder, a count once there is a scan, or a dash before it.
          const count = sessionCountOf(scan, kind);
          return (
            <Button
              key={kind}
              variant="card"
              size="auto"
              className={classes("justify-between", !count && kind !== value && "text-hint")}
              aria-pressed={kind === value}
              data-active={kind === value}
              onClick={() => onChange(kind)}
            >
              <span className="text-[13px] font-medium">{KIND_LABEL[kind]}</span>
              <span className="text-[11px] text-hint">
                {scanSource(scan, kind)?.found === false
                  ? t("notFound")
                  : scan
                    ? t("sessionCount", { count })
                    : "—"}
              </span>
            </Button>
          );
        })}
      </div>
    </Section>
  );
}

function PickedLine({ picks }: { picks: Picks }) {
  const { t } = useTranslation("settings", { keyPrefix: "importPage" });
  // A session that already has a record counts as an update. The pick is a copy made when it was
  // ticked, so this reflects the mark it had then.
  const updates = [...picks.values()].filter(({ importedSourceId }) => importedSourceId).length;
  // With nothing picked the line turns invisible but keeps its place, so the first tick doesn't
  // push the layout down.
  return (
    <p className={picks.size ? undefined : "invisible"}>
      {t("pickedLead")} <b>{picks.size}</b> {t("pickedSessions", { count: picks.size })}{" "}
      <b>{formatWordCount(charsOf(picks))}</b>
      {updates > 0 && t("pickedUpdates", { count: updates })}
    </p>
  );
}

function CleanerLine({ cleaner }: { cleaner: DefaultModel }) {
  const { t } = useTranslation("settings", { keyPrefix: "importPage" });
  // Draws nothing while the model is loading, so the warning below doesn't flash up before the
  // answer is known.
  if (cleaner.status === "loading") return null;
  if (cleaner.status === "ok")
    return (
      <p>
        {t("lineWill")} <b>{cleaner.provider}</b> {t("lineOf")} <b>{cleaner.model}</b>{" "}
        {t("lineClean")}
      </p>
    );
  // Every status but `loading` and `ok` ends in this warning, and only `unavailable` has an id to
  // name. It informs only: the import button doesn't depend on it.
  return (
    <p className="text-warning">
      {cleaner.status === "unavailable" ? t("lineUnavailable", { id: cleaner.id }) : t("lineNone")}
    </p>
  );
}

interface ImportBodyProps {
  /** Of the library that the sessions go into. */
  profileId: string;
  /**
   * Called when a run has brought in at least one session and this page is still mounted.
   */
  onImported: () => void;
}

/**
 * Picks, choice and the last result are plain state that a new `profileId` doesn't reset, so the
 * parent has to remount this component for another library.
 */
export function ImportBody({ profileId, onImported }: ImportBodyProps) {
  const { t } = useTranslation("settings", { keyPrefix: "importPage" });
  const scan = useCliScan();
  const cleaner = useDefaultModel();
  const { progress, result, run, stop } = useImport(profileId, onImported);
  const [picks, setPicks] = useState(NO_PICKS);
  const [choice, setChoice] = useState({ kind: "claude-code" as CliSessionKind, isChosen: false });
  const kind = preferredKind(scan.data, choice.kind, choice.isChosen);
  // Setting state while rendering makes React render again at once. It settles in one step: with
  // no Claude Code sessions and 3 of Codex, `kind` becomes `codex`, and the next pass finds
  // `codex` first and returns it unchanged. `isChosen` stays false, so the tab may still move
  // until the user clicks one.
  if (kind !== choice.kind) setChoice({ ...choice, kind });

  async function importPicks(): Promise<void> {
    // `picks` is the map of the render in which the button was pressed, so the sessions that were
    // confirmed are the ones that run.
    if (!(await isImportWanted(picks, cleaner))) return;
    // Marks cover what was really imported, even after a stop. The picks are then dropped as a
    // whole, so sessions that a stopped run didn't reach must be ticked again.
    scan.markImported((await run(picks)).marks);
    setPicks(NO_PICKS);
  }
  return (
    <div className="space-y-6">
      <SourceTabs
        scan={scan.data}
        value={kind}
        onChange={(chosen) => setChoice({ kind: chosen, isChosen: true })}
      />
      <SessionPicker
        scan={scan}
        kind={kind}
        picks={picks}
        disabled={progress !== null}
        onPick={(sessions, isPicked) => setPicks(withPicks(picks, kind, sessions, isPicked))}
        onClear={() => setPicks(NO_PICKS)}
      />
      <div className="space-y-3 text-[12px] leading-5 text-paper">
        <div>
          <PickedLine picks={picks} />
          <CleanerLine cleaner={cleaner} />
        </div>
        <div className="flex gap-2">
          <Button
            className="h-9 flex-1"
            disabled={progress !== null || !picks.size}
            onClick={() => void importPicks()}
          >
            {progress && <Spinner className="border-on-accent/30 border-t-on-accent" />}
            {progress
              ? t("importing", { done: progress.done, total: progress.total })
              : picks.size
                ? t("run", { count: picks.size })
                : t("runEmpty")}
          </Button>
          {progress && (
            <Button variant="outline" className="h-9" onClick={stop}>
              {t("stop")}
            </Button>
          )}
        </div>
        <p className="text-hint">{t("footer")}</p>
        {result && (
          <p role="status" className="rounded-card border border-stone bg-surface px-3.5 py-2.5">
            {t("last", { ...result })}
            {result.done < result.total && t("stoppedAt", { ...result })}
          </p>
        )}
      </div>
    </div>
  );
}
