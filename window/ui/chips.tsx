import { Folder } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { Button } from "./button.tsx";
import { classes } from "./classes.ts";
import { KindDot, type Dimension } from "./kind-dot.tsx";
import { Tooltip } from "./tooltip.tsx";

/** The border and fill of a chip in each dimension's colour. */
export const DIM_TINT = [
  "border-dim-0/30 bg-dim-0/7",
  "border-dim-1/30 bg-dim-1/7",
  "border-dim-2/30 bg-dim-2/7",
  "border-dim-3/30 bg-dim-3/7",
];

export function FolderIcon() {
  return <Folder size={10} strokeWidth={1.8} aria-hidden />;
}

interface ChipProps extends Omit<ComponentProps<"button">, "children"> {
  kind: ComponentProps<typeof KindDot>["kind"];
  dim?: Dimension;
  label: string;
  /** Whether what a source chip unfolds is open. */
  open?: boolean;
  /** Only shows; nothing to press. */
  passive?: boolean;
}

/** Names a related thing, or folds out the sources. */
export function Chip({
  kind,
  dim = 0,
  label,
  open = false,
  passive = false,
  className,
  ...props
}: ChipProps) {
  const isSource = kind === "source";
  const source = open
    ? "border-accent-strong/70 bg-accent/12 text-accent"
    : "border-accent-strong/25 text-ink/75";
  const look = classes(
    "inline-flex h-6.5 items-center gap-1.5 rounded-full border px-2.5 text-[11px] whitespace-nowrap",
    isSource ? `font-mono text-[10px] tracking-wide ${source}` : DIM_TINT[dim],
    !passive && "focus-ring cursor-pointer transition-colors hover:border-current",
    className,
  );
  const content = (
    <>
      {isSource ? <FolderIcon /> : <KindDot kind={kind} dim={dim} />}
      {label}
      {isSource && <span aria-hidden>{open ? "▴" : "▾"}</span>}
    </>
  );
  if (passive) return <span className={look}>{content}</span>;
  return (
    <button type="button" className={look} aria-expanded={isSource ? open : undefined} {...props}>
      {content}
    </button>
  );
}

interface LabelChipProps {
  label: string;
  icon?: ReactNode;
  trailing?: ReactNode;
  /** Stands under the whole label in the tooltip. */
  hint?: string;
  onClick?: () => void;
  /** In pixels; a longer label ends in an ellipsis. */
  maxWidth?: number;
  className?: string;
  [data: `data-${string}`]: string | boolean | undefined;
}

/** A short label whose tooltip always tells the whole. */
export function LabelChip({
  label,
  icon,
  trailing,
  hint,
  onClick,
  maxWidth = 220,
  className,
  ...data
}: LabelChipProps) {
  const content = (
    <>
      {icon}
      <span className="truncate" style={{ maxWidth }}>
        {label}
      </span>
      {trailing && <span className="shrink-0 text-hint">{trailing}</span>}
    </>
  );
  const whole = (
    <>
      <span className="wrap-anywhere">{label}</span>
      {hint && <span className="block text-hint">{hint}</span>}
    </>
  );
  return (
    <Tooltip content={whole} side="bottom">
      {onClick ? (
        <Button
          variant="pill"
          size="label-action"
          className={className}
          onClick={onClick}
          {...data}
        >
          {content}
        </Button>
      ) : (
        <span
          className={classes(
            "inline-flex items-center gap-2 rounded-full border border-ink/25 px-2.5 py-1 text-[10px] leading-[14px] whitespace-nowrap",
            className,
          )}
          {...data}
        >
          {content}
        </span>
      )}
    </Tooltip>
  );
}
