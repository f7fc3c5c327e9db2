import { CircleAlert, CircleCheck, Info } from "lucide-react";
import { useStore } from "#window/lib";
import { Button } from "./button.tsx";
import { classes } from "./classes.ts";
import { Notice } from "./notice.tsx";
import { dismissToast, toasts, type ToastItem, type ToastTone } from "./toasts.ts";

const tones: Record<ToastTone, { look: string; icon: typeof Info; iconLook: string }> = {
  info: { look: "", icon: Info, iconLook: "text-hint" },
  success: { look: "border-success/60", icon: CircleCheck, iconLook: "text-success" },
  error: { look: "border-error/70 text-error", icon: CircleAlert, iconLook: "text-error" },
};

function Toast({ id, text, tone, title, action }: ToastItem) {
  const { look, icon: Icon, iconLook } = tones[tone];
  return (
    <Notice className={classes("pointer-events-auto max-w-130", look)}>
      <Icon
        size={15}
        aria-hidden
        className={classes("shrink-0", title && "mt-0.5 self-start", iconLook)}
      />
      <span className="min-w-0 wrap-anywhere">
        {title && <strong className="block font-semibold">{title}</strong>}
        {text}
      </span>
      {action && (
        <Button
          variant="text-accent"
          size="inline"
          className="ml-1 text-[12.5px] text-accent"
          onClick={() => {
            dismissToast(id);
            action.onClick();
          }}
        >
          {action.label}
        </Button>
      )}
    </Notice>
  );
}

/** Draws the notices over the upper middle of the area that it stands in, clear of a chat's header. */
export function Toaster({ className }: { className?: string | undefined }) {
  return (
    <div
      // A dialog hides everything but itself and live regions from screen readers.
      aria-live="polite"
      className={classes(
        "pointer-events-none absolute inset-x-4 top-28 z-55 flex flex-col items-center gap-2",
        className,
      )}
    >
      {useStore(toasts).map((item) => (
        <Toast key={item.id} {...item} />
      ))}
    </div>
  );
}
