import type { ReactNode } from "react";
import { HelpTip } from "#window/ui";

interface SectionProps {
  title: string;
  help?: string;
  /** Stands beside the title. */
  count?: number;
  /** Stands at the other end of the title's line. */
  action?: ReactNode;
  children: ReactNode;
}

/** A titled part of the page. */
export function Section({ title, help, count, action, children }: SectionProps) {
  return (
    <section className="space-y-2.5">
      <header className="flex min-h-6 items-center gap-2">
        <h2 className="text-[13px] font-medium">{title}</h2>
        {count !== undefined && <span className="text-hint tabular-nums">{count}</span>}
        {help && <HelpTip>{help}</HelpTip>}
        {action && <div className="ml-auto">{action}</div>}
      </header>
      {children}
    </section>
  );
}
