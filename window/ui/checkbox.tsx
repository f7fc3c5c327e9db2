import { Checkbox as Kit } from "@base-ui/react/checkbox";
import { Check } from "lucide-react";
import type { ReactNode } from "react";
import { classes } from "./classes.ts";

const variants = {
  default:
    "size-4 rounded-[2px] border-stone-strong bg-background text-on-accent data-checked:border-accent data-checked:bg-accent",
  round:
    "size-3.5 rounded-full border-ink/35 text-accent-strong data-checked:border-accent-strong data-checked:bg-accent-strong/15",
};

interface CheckboxProps extends Omit<Kit.Root.Props, "className" | "children"> {
  variant?: keyof typeof variants;
  className?: string;
  /** Takes the tick's place. */
  children?: ReactNode;
}

export function Checkbox({ variant = "default", className, children, ...props }: CheckboxProps) {
  return (
    <Kit.Root
      className={classes(
        "inline-flex shrink-0 cursor-pointer items-center justify-center border transition-colors duration-100 outline-none focus-visible:ring-3 focus-visible:ring-accent/45 data-disabled:cursor-not-allowed data-disabled:opacity-55",
        variants[variant],
        className,
      )}
      {...props}
    >
      <Kit.Indicator className="flex">
        {children ?? <Check size={variant === "round" ? 9 : 12} strokeWidth={3.5} aria-hidden />}
      </Kit.Indicator>
    </Kit.Root>
  );
}
