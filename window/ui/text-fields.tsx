import { Input as Kit } from "@base-ui/react/input";
import { useImperativeHandle, useLayoutEffect, useRef, type ComponentProps } from "react";
import { classes } from "./classes.ts";

const field =
  "text-ink outline-none placeholder:text-hint disabled:cursor-not-allowed disabled:opacity-55";
const accentOnFocus =
  "focus-visible:border-accent focus-visible:ring-3 focus-visible:ring-accent/25";

const inputs = {
  default: `h-8 w-full rounded-card border border-stone-strong bg-background px-2.5 text-[14px] placeholder:text-[12px] ${accentOnFocus}`,
  bare: "w-full bg-transparent text-[12px]",
  pill: "h-6.5 rounded-full border border-ink/25 bg-transparent px-3 text-[11.5px] focus-visible:border-ink/70",
  soft: "h-7.5 w-full rounded-card border border-ink/12 bg-transparent px-2.5 text-[12px] focus-visible:border-accent",
  underline: "border-b border-stone-strong bg-transparent text-[11px] focus-visible:border-accent",
};

interface InputProps extends Omit<Kit.Props, "className"> {
  variant?: keyof typeof inputs;
  className?: string;
}

export function Input({ variant = "default", className, ...props }: InputProps) {
  return <Kit className={classes(field, inputs[variant], className)} {...props} />;
}

const areas = {
  default: `min-h-24 w-full rounded-[3px] border border-stone-strong bg-background px-3 py-2 text-[14px] leading-7 ${accentOnFocus}`,
  /** Grows with its text, for a field inside a frame that the caller draws. */
  bare: "field-sizing-content max-h-70 w-full resize-none overflow-y-auto bg-transparent",
};

interface TextareaProps extends Omit<ComponentProps<"textarea">, "value" | "defaultValue"> {
  variant?: keyof typeof areas;
  value?: string;
}

export function Textarea({ variant = "default", value, ref, className, ...props }: TextareaProps) {
  const area = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(ref, () => area.current!);
  // React itself would write the text anew at every key, and undo would take back single letters.
  useLayoutEffect(() => {
    if (value !== undefined && value !== area.current!.value) area.current!.value = value;
  });
  return <textarea ref={area} className={classes(field, areas[variant], className)} {...props} />;
}
