import { Tabs as Kit } from "@base-ui/react/tabs";
import { classes } from "./classes.ts";

type Styled<Props> = Omit<Props, "className"> & { className?: string };

export function Tabs({ className, ...props }: Styled<Kit.Root.Props>) {
  return <Kit.Root className={classes("flex min-h-0 flex-col", className)} {...props} />;
}

export function TabsList({ className, ...props }: Styled<Kit.List.Props>) {
  return <Kit.List className={classes("flex gap-7.5", className)} {...props} />;
}

export function TabsTrigger({ className, ...props }: Styled<Kit.Tab.Props>) {
  return (
    <Kit.Tab
      className={classes(
        "focus-ring cursor-pointer rounded-t-[3px] border-b border-transparent py-1.5 font-mono text-[10.5px] tracking-widest text-hint transition-colors duration-100 hover:text-ink data-active:border-accent-strong data-active:text-ink",
        className,
      )}
      {...props}
    />
  );
}

export function TabsPanel({ className, ...props }: Styled<Kit.Panel.Props>) {
  return <Kit.Panel className={classes("min-h-0 flex-1 outline-none", className)} {...props} />;
}
