import type { ReactNode } from "react";
import { classes } from "./classes.ts";
import { HelpTip } from "./tooltip.tsx";

interface SectionProps {
  title: string;
  /** A sentence under the title. */
  hint?: string;
  /** Told by a question mark beside the title. */
  help?: string;
  /** Stands beside the title. */
  count?: number;
  /** Stands at the other end of the title's line. */
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** A titled part of a page. */
export function Section({ title, hint, help, count, action, className, children }: SectionProps) {
  return (
    <section className={classes("space-y-2.5", className)}>
      <header className="flex min-h-6 items-center gap-2 font-mono text-[11px] text-hint">
        <h2 className="font-bold tracking-[0.14em]">{title}</h2>
        {count !== undefined && <span>{count}</span>}
        {help && <HelpTip about={title}>{help}</HelpTip>}
        {action && <div className="ml-auto font-sans text-ink">{action}</div>}
      </header>
      {hint && <p className="text-[12px] leading-5 text-hint">{hint}</p>}
      {children}
    </section>
  );
}
