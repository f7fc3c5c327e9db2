/*
 * Draws two signs of waiting: a sweeping bar that is hidden from screen readers, and a turning
 * ring that is announced as a status.
 */
import type { ComponentProps } from "react";
import { useTranslation } from "react-i18next";
import { classes } from "./classes.ts";

/** Holds the place of content that is on its way; the caller gives the size. */
export function Skeleton({ className, ...props }: ComponentProps<"div">) {
  return (
    <div
      aria-hidden
      className={classes(
        "animate-sweep motion-reduce:animate-none rounded-[2px] bg-[linear-gradient(90deg,var(--stone),var(--stone-strong),var(--stone))] bg-size-[200%_100%]",
        className,
      )}
      {...props}
    />
  );
}

/**
 * The caller's `style` is spread after `size`, so a width or height given there wins. The other
 * props come last and can replace even the role and the label.
 */
export function Spinner({
  size = 14,
  className,
  style,
  ...props
}: ComponentProps<"span"> & { size?: number }) {
  const { t } = useTranslation("common");
  return (
    <span
      role="status"
      aria-label={t("loading")}
      className={classes(
        "inline-block shrink-0 animate-spin rounded-full border-[1.5px] border-stone-strong border-t-accent align-[-2px]",
        className,
      )}
      style={{ width: size, height: size, ...style }}
      {...props}
    />
  );
}
