import type { ReactNode } from "react";
import { SectionLabel } from "#window/ui";

interface PageSectionProps {
  label: string;
  /** Stands beside the label. */
  aside?: ReactNode;
  children: ReactNode;
}

export function PageSection({ label, aside, children }: PageSectionProps) {
  return (
    <section aria-label={label}>
      <div className="mb-3 flex h-4 items-baseline gap-3">
        <SectionLabel className="shrink-0">{label}</SectionLabel>
        {aside && <span className="truncate text-[11px] text-hint">{aside}</span>}
      </div>
      {children}
    </section>
  );
}
