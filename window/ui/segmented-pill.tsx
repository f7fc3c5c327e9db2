import type { ReactNode } from "react";
import { classes } from "./classes.ts";
import { RovingList } from "./roving-list.tsx";

interface SegmentedPillProps<Value extends string> {
  options: readonly { value: Value; label: string; icon?: ReactNode }[];
  value: Value;
  /** Hears of every press, also on the chosen option. */
  onChange: (value: Value) => void;
  /** Shares the width equally among the options. */
  stretch?: boolean;
}

const option =
  "focus-ring flex [--ring-offset:0px] h-6 cursor-pointer items-center justify-center gap-1.5 rounded-full font-mono text-[10px] tracking-widest text-hint transition-colors duration-100 hover:text-ink aria-selected:bg-track-chosen aria-selected:text-accent-strong aria-selected:inset-shadow-chosen [&_svg]:size-3.5";

/** Switches between the sides of one place. */
export function SegmentedPill<Value extends string>({
  options,
  value,
  onChange,
  stretch = false,
}: SegmentedPillProps<Value>) {
  return (
    <RovingList
      role="tablist"
      className={classes("rounded-full bg-track p-1", stretch ? "flex" : "inline-flex")}
    >
      {options.map(({ value: own, label, icon }) => (
        <button
          key={own}
          type="button"
          role="tab"
          aria-selected={own === value}
          className={classes(option, stretch ? "flex-1" : "px-4")}
          onClick={() => onChange(own)}
        >
          {icon}
          {label}
        </button>
      ))}
    </RovingList>
  );
}
