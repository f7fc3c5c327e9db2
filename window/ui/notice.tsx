import type { ComponentProps } from "react";
import { classes } from "./classes.ts";

/** The floating shape of short news: notices, and the state of the network. */
export function Notice({ className, ...props }: ComponentProps<"div">) {
  return (
    <div
      role="status"
      className={classes(
        "flex items-center gap-2.5 rounded-[18px] border border-stone-strong bg-raised px-4 py-2 text-[12.5px] leading-[1.5] shadow-raised transition-opacity duration-200 motion-reduce:transition-none starting:opacity-0",
        className,
      )}
      {...props}
    />
  );
}
