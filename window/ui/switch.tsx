import { Switch as Kit } from "@base-ui/react/switch";
import { classes } from "./classes.ts";

// The thumb moves by the track's width less the two borders, itself and its distance from the edge.
const sizes = {
  md: { track: "h-5 w-9", thumb: "size-3.5 translate-x-[3px] data-checked:translate-x-[17px]" },
  sm: { track: "h-3.5 w-6", thumb: "size-2.5 translate-x-px data-checked:translate-x-[11px]" },
};

interface SwitchProps extends Omit<Kit.Root.Props, "className" | "children"> {
  size?: keyof typeof sizes;
  className?: string;
}

export function Switch({ size = "md", className, ...props }: SwitchProps) {
  return (
    <Kit.Root
      className={classes(
        "focus-ring inline-flex shrink-0 cursor-pointer items-center rounded-full border border-ink/30 bg-ink/8 transition-colors duration-150 data-checked:border-accent-strong data-checked:bg-accent-strong data-disabled:pointer-events-none data-disabled:opacity-55",
        sizes[size].track,
        className,
      )}
      {...props}
    >
      <Kit.Thumb
        className={classes(
          // The border shows where the system allows no colours but its own.
          "rounded-full border border-transparent bg-paper transition-transform duration-150 data-checked:bg-on-accent",
          sizes[size].thumb,
        )}
      />
    </Kit.Root>
  );
}
