import { useState, type KeyboardEvent, type PointerEvent, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { readStored, writeStored } from "#window/lib";
import { classes } from "#window/ui";

const KEY = "kestrilon.filePane.width";
const PANE_MIN = 440;
const DIVIDER = 16;
/** What the pane leaves of the row: the divider, and 420 px for the stage. */
const RESERVED = 420 + DIVIDER;
/** The pixels by which a key widens the pane. */
const KEY_STEPS: Partial<Record<string, number>> = { ArrowLeft: 40, ArrowRight: -40 };

function readPaneWidth(): number {
  const stored = Number(readStored(KEY));
  return Number.isFinite(stored) ? Math.max(PANE_MIN, stored) : PANE_MIN;
}

const clampPaneWidth = (width: number, total: number) =>
  Math.round(Math.max(PANE_MIN, Math.min(width, total - RESERVED)));

/** A pane at the right end of a row, with the divider that sets its width. A drag draws only these two. */
export function SplitPane({ children }: { children: ReactNode }) {
  const { t } = useTranslation("files");
  const [width, setWidth] = useState(readPaneWidth);
  const [isDragged, setIsDragged] = useState(false);

  function resize(next: number): void {
    setWidth(next);
    writeStored(KEY, String(next));
  }
  function press(event: PointerEvent) {
    if (event.button !== 0) return;
    event.preventDefault();
    // Otherwise a PDF's frame would swallow the moves.
    event.currentTarget.setPointerCapture(event.pointerId);
    setIsDragged(true);
  }
  function move({ currentTarget, clientX }: PointerEvent) {
    const row = currentTarget.parentElement?.getBoundingClientRect();
    if (isDragged && row) resize(clampPaneWidth(row.right - clientX - DIVIDER / 2, row.width));
  }
  function nudge({ key, currentTarget }: KeyboardEvent) {
    const step = KEY_STEPS[key];
    if (!step) return;
    const total = currentTarget.parentElement!.clientWidth;
    resize(clampPaneWidth(clampPaneWidth(width, total) + step, total));
  }

  return (
    <>
      <div
        role="separator"
        aria-orientation="vertical"
        aria-label={t("files.paneLabel")}
        aria-valuenow={width}
        aria-valuemin={PANE_MIN}
        aria-valuemax={Math.max(width, innerWidth)}
        tabIndex={0}
        onKeyDown={nudge}
        className="group flex w-4 shrink-0 cursor-col-resize touch-none justify-center py-3 outline-none select-none"
        onPointerDown={press}
        onPointerMove={move}
        onLostPointerCapture={() => setIsDragged(false)}
      >
        <div
          className={classes(
            "w-px transition-colors group-hover:bg-accent group-focus-visible:w-0.5 group-focus-visible:bg-accent",
            isDragged && "bg-accent",
          )}
        />
      </div>
      <div className="shrink-0 py-3 pr-3" style={{ width, maxWidth: `calc(100% - ${RESERVED}px)` }}>
        {children}
      </div>
    </>
  );
}
