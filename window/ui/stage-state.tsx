import type { ReactNode } from "react";
import { classes } from "./classes.ts";
import { Mascot } from "./mascot.tsx";

interface StageStateProps {
  title: string;
  description: string;
  action?: ReactNode;
  className?: string;
}

/** Fills the middle of an empty page: what will be here, and how to begin. */
export function StageState({ title, description, action, className }: StageStateProps) {
  return (
    <div className={classes("flex flex-col items-center px-6 text-center", className)}>
      <Mascot size={72} title={title} />
      <h2 className="mt-4 text-[17px] font-semibold">{title}</h2>
      <p className="mt-1.5 max-w-90 text-[13px] text-balance leading-[1.7] text-hint">
        {description}
      </p>
      {action && <div className="mt-4.5">{action}</div>}
    </div>
  );
}
