import type { ReactNode } from "react";
import { classes } from "./classes.ts";

const variants = {
  default: "border-stone-strong bg-surface",
  info: "border-accent/35 bg-accent/8",
  danger: "border-error/45 bg-error/8 text-error",
};

interface AlertProps {
  variant?: keyof typeof variants;
  /** An icon in front stands beside the first line. */
  children: ReactNode;
}

export function Alert({ variant = "default", children }: AlertProps) {
  return (
    <div
      role="alert"
      className={classes(
        "flex items-start gap-2.5 rounded-card border px-3.5 py-2.5 text-[13px] leading-5 [&>svg]:mt-0.5 [&>svg]:size-4 [&>svg]:shrink-0",
        variants[variant],
      )}
    >
      {children}
    </div>
  );
}
