// What several pages of the settings draw alike.
import type { ReactNode } from "react";
import { classes } from "#window/ui";

export const CARD = "rounded-card border border-stone bg-surface";

/** The state of a connection; its dot is lit while the connection works. */
export function StatePill({ isLive, children }: { isLive: boolean; children: ReactNode }) {
  return (
    <span
      role="status"
      className="inline-flex shrink-0 items-center gap-1.5 rounded-full bg-ink/6 px-2.5 py-1 text-[11px] text-paper"
    >
      <span
        aria-hidden
        className={classes("size-1.5 rounded-full", isLive ? "bg-success" : "bg-stone-strong")}
      />
      {children}
    </span>
  );
}

export function Hint({ children }: { children: ReactNode }) {
  return <p className="text-[12px] leading-5 text-hint">{children}</p>;
}

export function Failure({ children }: { children: ReactNode }) {
  return (
    <p role="alert" className="text-[12px] leading-5 wrap-anywhere text-error">
      {children}
    </p>
  );
}
