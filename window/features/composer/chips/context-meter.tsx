import { useTranslation } from "react-i18next";
import type { ContextUsage } from "#harness";
import { formatTokens } from "#window/lib";
import { Button, classes, keepFocus } from "#window/ui";
import { MENU_PANEL, useChipMenu } from "./chip-menu.tsx";

/** The share of the window from which the meter warns. */
const HOT_RATIO = 0.8;

function Meter({ used, size, note }: { used: number; size: number; note: string | undefined }) {
  const { t } = useTranslation("model");
  const { isOpen, anchor, toggle } = useChipMenu();
  const ratio = used / size;
  const fill = Math.min(1, Math.max(0, ratio));
  const percent = Math.round(ratio * 100);
  const isHot = ratio >= HOT_RATIO;
  const label = t("contextMeter.usedPercent", { percent });
  const ring = { cx: 7, cy: 7, r: 5.5, fill: "none", stroke: "currentColor", strokeWidth: 2 };
  return (
    <div ref={anchor} className="relative flex" onMouseDown={keepFocus}>
      <Button
        variant="pill-icon"
        size="pill-icon-sm"
        className="border-0"
        data-tone={isHot ? "warning" : undefined}
        aria-label={label}
        aria-expanded={isOpen}
        title={isOpen ? undefined : label}
        onClick={toggle}
      >
        <svg width={14} height={14} className="-rotate-90" aria-hidden>
          <circle {...ring} opacity={0.28} />
          {fill > 0 && (
            <circle {...ring} pathLength={1} strokeDasharray={`${fill} 1`} strokeLinecap="round" />
          )}
        </svg>
      </Button>
      {isOpen && (
        <div className={classes(MENU_PANEL, "right-0 space-y-2 p-3 text-[12px]")}>
          <p className="flex gap-1.5">
            {t("contextMeter.used")}
            <span className={classes("font-semibold", isHot && "text-warning")}>{percent}%</span>
            <span className="ml-auto text-hint tabular-nums">
              ~{formatTokens(used)} / {formatTokens(size)}
            </span>
          </p>
          <div className="h-1 overflow-hidden rounded-full bg-track">
            <div
              className={classes("h-full", isHot ? "bg-warning" : "bg-accent")}
              style={{ width: `${fill * 100}%` }}
            />
          </div>
          {note && <p className="text-[11px] text-hint">{note}</p>}
        </div>
      )}
    </div>
  );
}

/** How much of the model's window the chat fills; nothing while either number is unknown. */
export function ContextMeter({
  usage,
  note,
}: {
  usage: ContextUsage | null;
  note?: string | undefined;
}) {
  return usage?.window ? <Meter used={usage.used} size={usage.window} note={note} /> : null;
}
