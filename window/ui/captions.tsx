import type { ReactNode } from "react";
import { classes } from "./classes.ts";

interface CaptionProps {
  children: ReactNode;
  className?: string;
}

/** The small heading of a section. */
export function SectionLabel({ children, className }: CaptionProps) {
  return (
    <div className={classes("font-mono text-[10px] tracking-[0.2em] text-hint", className)}>
      {children}
    </div>
  );
}

/** A small tag in a line of text; the caller gives the colour. */
export function MonoTag({ children, className }: CaptionProps) {
  return (
    <span className={classes("font-mono text-[10px] tracking-[0.18em]", className)}>
      {children}
    </span>
  );
}
