import { Collapsible as Kit } from "@base-ui/react/collapsible";
import { classes } from "./classes.ts";

export const Collapsible = Kit.Root;
export const CollapsibleTrigger = Kit.Trigger;

export function CollapsiblePanel({
  className,
  ...props
}: Omit<Kit.Panel.Props, "className"> & { className?: string }) {
  return (
    <Kit.Panel
      className={classes(
        "h-(--collapsible-panel-height) overflow-hidden transition-[height] duration-200 ease-out data-ending-style:h-0 data-starting-style:h-0 motion-reduce:transition-none",
        className,
      )}
      {...props}
    />
  );
}
