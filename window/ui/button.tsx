import type { ComponentProps } from "react";
import { buttonVariants, type ButtonSize, type ButtonVariant } from "./button-styles.ts";
import { classes } from "./classes.ts";

const common =
  "focus-ring inline-flex shrink-0 cursor-pointer items-center justify-center gap-2 rounded-card border border-transparent font-semibold whitespace-nowrap transition-colors duration-100 select-none active:not-[[aria-haspopup]]:translate-y-px disabled:pointer-events-none disabled:opacity-55 aria-disabled:pointer-events-none aria-disabled:opacity-55 [&_svg]:pointer-events-none [&_svg]:shrink-0";

export interface ButtonProps extends ComponentProps<"button"> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  fullWidth?: boolean;
  /** Marks the chosen one of several. */
  "data-active"?: boolean;
  "data-on"?: boolean;
  "data-tone"?: "accent" | "warning" | "danger" | undefined;
}

/**
 * Classes that a caller adds are for layout; they win over the button's own. With `aria-disabled` it looks
 * disabled but keeps the focus, and `onClick` itself has to do nothing.
 */
export function Button({
  variant = "default",
  size = "default",
  fullWidth = false,
  className,
  ...props
}: ButtonProps) {
  return (
    <button
      type="button"
      className={classes(
        common,
        buttonVariants.size[size],
        buttonVariants.variant[variant],
        fullWidth && "w-full",
        className,
      )}
      {...props}
    />
  );
}
