import { Button } from "./button.tsx";
import { classes } from "./classes.ts";
import { RovingList } from "./roving-list.tsx";

interface ChoiceToggleProps<Value extends string> {
  options: readonly { value: Value; label: string; title?: string | undefined }[];
  value: Value;
  /** Hears of every press, also on the chosen option. */
  onChange: (value: Value) => void;
  /** Names the group for assistive technology. */
  label: string;
  /** Single buttons in a row that wraps, instead of one joined pill. */
  separate?: boolean;
  className?: string;
}

const joined =
  "focus-ring relative [--ring-offset:0px] -ml-px h-6.5 cursor-pointer border border-ink/20 px-3 font-mono text-[10px] tracking-wide text-ink/65 first:ml-0 first:rounded-l-full last:rounded-r-full hover:text-ink focus-visible:z-2 aria-checked:z-1 aria-checked:border-accent-strong aria-checked:bg-accent/15 aria-checked:text-accent-strong";

/** One choice out of a few. */
export function ChoiceToggle<Value extends string>({
  options,
  value,
  onChange,
  label,
  separate = false,
  className,
}: ChoiceToggleProps<Value>) {
  return (
    <RovingList
      role="radiogroup"
      aria-label={label}
      className={classes("flex", separate && "flex-wrap justify-end gap-2", className)}
    >
      {options.map((option) => {
        const choice = {
          role: "radio",
          "aria-checked": option.value === value,
          "data-value": option.value,
          title: option.title,
          onClick: () => onChange(option.value),
        };
        return separate ? (
          <Button
            key={option.value}
            variant="settings-choice"
            size="label-action"
            data-active={option.value === value}
            {...choice}
          >
            {option.label}
          </Button>
        ) : (
          <button key={option.value} type="button" className={joined} {...choice}>
            {option.label}
          </button>
        );
      })}
    </RovingList>
  );
}
