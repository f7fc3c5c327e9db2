import { Dialog as Kit } from "@base-ui/react/dialog";
import type { ComponentProps } from "react";
import { classes } from "./classes.ts";

type Styled<Props> = Omit<Props, "className"> & { className?: string };

const fade =
  "transition duration-150 ease-out data-ending-style:opacity-0 data-starting-style:opacity-0 motion-reduce:transition-none";

export const Dialog = Kit.Root;

export function DialogContent({ className, ...props }: Styled<Kit.Popup.Props>) {
  return (
    <Kit.Portal>
      <Kit.Backdrop className={classes("fixed inset-0 z-50 bg-black/45", fade)} />
      <Kit.Popup
        className={classes(
          "fixed top-1/2 left-1/2 z-50 max-h-[calc(100vh-2rem)] w-[min(30rem,100vw-2rem)] -translate-1/2 overflow-y-auto rounded-[14px] border border-stone-strong bg-raised p-6 shadow-raised outline-none data-ending-style:scale-98 data-starting-style:scale-98",
          fade,
          className,
        )}
        {...props}
      />
    </Kit.Portal>
  );
}

export function DialogTitle({ className, ...props }: Styled<Kit.Title.Props>) {
  return (
    <Kit.Title
      className={classes("text-[15px] leading-[1.45] font-semibold wrap-anywhere", className)}
      {...props}
    />
  );
}

export function DialogDescription({ className, ...props }: Styled<Kit.Description.Props>) {
  return (
    <Kit.Description
      className={classes("mt-2 text-[13px] leading-[1.6] whitespace-pre-line text-hint", className)}
      {...props}
    />
  );
}

export function DialogFooter({ className, ...props }: ComponentProps<"div">) {
  return <div className={classes("mt-6 flex justify-end gap-2.5", className)} {...props} />;
}
