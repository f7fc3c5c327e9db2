import { classes } from "./classes.ts";

/** The product's name as its sign. It takes the theme's ink; `height` is in pixels. */
export function Wordmark({ height, className }: { height: number; className?: string }) {
  return (
    <span
      role="img"
      aria-label="Kestrilon"
      className={classes(
        "leading-none font-semibold tracking-[0.04em] text-ink select-none",
        className,
      )}
      style={{ fontSize: height }}
    >
      Kestrilon
    </span>
  );
}
