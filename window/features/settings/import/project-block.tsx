/*
 * Draws one project as a checkbox, a heading that folds and, when open, a row for each listed
 * session. It keeps no state: ticks and folding arrive as props, and clicks go back through
 * `onPick` and `onToggle`. Long lists stay cheap because the facts of a row are memoised and the
 * tick mark is one constant element, which takes its look from the `aria-checked` of the row
 * around it.
 */
import { Check, ChevronRight, Minus } from "lucide-react";
import { memo } from "react";
import { useTranslation } from "react-i18next";
import type { CliProject, CliSessionItem } from "#api";
import { formatWordCount, useRelativeDay } from "#window/lib";
import { Checkbox, classes } from "#window/ui";
import type { OnPick, Picks } from "./picks.ts";

/** The two folders above a deep one, whose own name stands beside them. */
function parentsOf(cwd: string): string {
  // Splits at both kinds of slash, so Windows paths work too, and drops the empty piece before a
  // leading slash.
  const segments = cwd.split(/[\\/]/).filter(Boolean);
  // For /srv/work/code/app the four segments give …/work/code, leaving out the folder's own name.
  // A path of three segments or fewer is returned whole.
  return segments.length > 3
    ? ["…", ...segments.slice(-3, -1)].join(cwd.includes("\\") ? "\\" : "/")
    : cwd;
}

/**
 * Ticking changes `picks` but not the session objects, so `memo` lets every row keep its text and
 * only the checkbox state is redrawn.
 */
const SessionFacts = memo(function SessionFacts({ session }: { session: CliSessionItem }) {
  const { t } = useTranslation("settings", { keyPrefix: "importPage" });
  const { title, lastAt, turns, chars, importedSourceId } = session;
  // Empty facts are filtered out before joining, so a session without a usable date leaves no
  // stray dot.
  const facts = [useRelativeDay(lastAt), t("turns", { count: turns }), formatWordCount(chars)];
  return (
    <span className="min-w-0 flex-1">
      <span className="block truncate text-[12.5px]" title={title}>
        {title}
      </span>
      <span className="block truncate font-mono text-[10.5px] text-hint">
        {importedSourceId && <span className="text-success">{t("imported")}</span>}
        {facts.filter(Boolean).join(" · ")}
      </span>
    </span>
  );
});

/** One element for all rows, which React skips when a thousand sessions are ticked. */
const TICK = (
  <span className="grid size-4 shrink-0 place-items-center rounded-[2px] border border-stone-strong text-transparent group-aria-checked:border-accent group-aria-checked:bg-accent group-aria-checked:text-on-accent">
    <Check size={12} strokeWidth={3.5} aria-hidden />
  </span>
);

interface ProjectBlockProps {
  /** With those of its sessions that are listed. */
  project: CliProject;
  /**
   * Holds the picks of both agents and of all projects, so it has to be looked up by path and its
   * size says nothing about this project.
   */
  picks: Picks;
  onPick: OnPick;
  isOpen: boolean;
  onToggle: () => void;
  /**
   * Blocks ticking only; the project can still be folded and unfolded.
   */
  disabled: boolean;
}

/** The sessions of one working folder. */
export function ProjectBlock({
  project: { name, cwd, sessions },
  picks,
  onPick,
  isOpen,
  onToggle,
  disabled,
}: ProjectBlockProps) {
  const { t } = useTranslation("settings", { keyPrefix: "importPage" });
  // Counts only listed sessions. Those picked under a wider range stay in `picks` but don't show
  // in this number.
  const picked = sessions.filter(({ path }) => picks.has(path)).length;
  // The parent passes only projects with at least one session; an empty one would compare 0 with 0
  // and look fully ticked. A click on the checkbox ticks whatever is missing: at 2 of 5 it picks
  // all five, and the next click unticks them all.
  const isAll = picked === sessions.length;
  const label = name || t("noCwd");
  return (
    <li>
      <div className="flex items-center gap-2.5 pl-3.5">
        <Checkbox
          aria-label={label}
          className="data-indeterminate:border-accent data-indeterminate:text-accent"
          checked={isAll}
          indeterminate={picked > 0 && !isAll}
          disabled={disabled}
          onCheckedChange={() => onPick(sessions, !isAll)}
        >
          {isAll ? undefined : <Minus size={12} strokeWidth={3.5} aria-hidden />}
        </Checkbox>
        <button
          type="button"
          aria-expanded={isOpen}
          title={cwd}
          className="focus-ring flex h-10 min-w-0 flex-1 cursor-pointer items-center gap-2 pr-3 text-left font-mono text-[12px]"
          onClick={onToggle}
        >
          <span className="truncate font-medium">{label}</span>
          <span className="min-w-0 flex-1 truncate text-[10.5px] text-hint">{parentsOf(cwd)}</span>
          <span className="shrink-0 text-[10.5px] text-hint">{`${picked} / ${sessions.length}`}</span>
          <ChevronRight
            size={13}
            aria-hidden
            className={classes("shrink-0 text-hint transition-transform", isOpen && "rotate-90")}
          />
        </button>
      </div>
      {isOpen &&
        sessions.map((session) => (
          <button
            key={session.path}
            type="button"
            role="checkbox"
            aria-checked={picks.has(session.path)}
            disabled={disabled}
            className="group focus-ring flex h-11.5 w-full cursor-pointer items-center gap-2.5 pr-3 pl-10 text-left [content-visibility:auto] hover:bg-ink/4 disabled:cursor-default disabled:opacity-55"
            onClick={() => onPick([session], !picks.has(session.path))}
          >
            {TICK}
            <SessionFacts session={session} />
          </button>
        ))}
    </li>
  );
}
