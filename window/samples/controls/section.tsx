/*
 * Lays out the samples: Section stacks its children under a label, and Row sets them side by side
 * and wraps them.
 */
import type { ReactNode } from "react";
import { SectionLabel } from "#window/ui";

export function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="space-y-3">
      <SectionLabel>{title}</SectionLabel>
      {children}
    </section>
  );
}

export function Row({ children }: { children: ReactNode }) {
  return <div className="flex flex-wrap items-center gap-x-3 gap-y-3">{children}</div>;
}
