import { X, type LucideIcon } from "lucide-react";
import type { ComponentProps } from "react";
import { Button, type ButtonProps } from "./button.tsx";
import { classes } from "./classes.ts";

const glassSizes = {
  control: "size-8.5 rounded-full bg-surface",
  ghost: "size-6.5 rounded-full",
  action: "h-7 w-7.5 rounded-[13px]",
};
const glassTones = {
  ink: "border-ink/20 text-ink/75 hover:border-accent-strong hover:text-accent-strong",
  danger: "border-error/45 text-error/80 hover:border-error hover:text-error",
  accent: "border-accent-strong text-accent-strong",
};

interface GlassIconButtonProps extends ComponentProps<"button"> {
  size?: keyof typeof glassSizes;
  tone?: keyof typeof glassTones;
}

/** A thin ring around an icon, for controls that float over content. */
export function GlassIconButton({
  size = "ghost",
  tone = "ink",
  className,
  ...props
}: GlassIconButtonProps) {
  return (
    <button
      type="button"
      className={classes(
        "focus-ring inline-flex shrink-0 cursor-pointer items-center justify-center border transition-colors duration-100 disabled:cursor-not-allowed disabled:opacity-40",
        glassSizes[size],
        glassTones[tone],
        className,
      )}
      {...props}
    />
  );
}

export function GhostIconButton({ className, ...props }: Omit<ButtonProps, "variant">) {
  return (
    <Button
      variant="icon-ghost"
      size="icon-sm"
      className={classes("rounded-full", className)}
      {...props}
    />
  );
}

/** Closes or removes what it stands on; `label` says what that is. */
export function DismissIconButton({ label, ...props }: ButtonProps & { label: string }) {
  return (
    <GhostIconButton title={label} aria-label={label} {...props}>
      <X size={12} aria-hidden />
    </GhostIconButton>
  );
}

interface NamedIconButtonProps extends Omit<ButtonProps, "variant" | "children"> {
  icon: LucideIcon;
  iconSize?: number;
  /** Its tooltip, and its name for those who don't see the icon. */
  label: string;
}

export function NamedIconButton({
  icon: Icon,
  iconSize = 15,
  label,
  ...props
}: NamedIconButtonProps) {
  return (
    <GhostIconButton title={label} aria-label={label} {...props}>
      <Icon size={iconSize} strokeWidth={1.8} aria-hidden />
    </GhostIconButton>
  );
}
