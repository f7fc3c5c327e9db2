import { fieldsOf } from "#text";
import { revealMarks } from "./reveal-marks.ts";

interface JsonProps {
  label: string;
  value: unknown;
}

/** A command stands alone, in its own lines: nothing in it can pass for one of the other fields. */
function textsOf(value: unknown): string[] {
  if (typeof value === "string") return [value];
  const { command, ...others } = fieldsOf(value);
  if (typeof command !== "string") return [JSON.stringify(value, null, 2)];
  return [command, ...(Object.keys(others).length > 0 ? textsOf(others) : [])];
}

/** What a call was given or gave back, to be read by people. */
export function Json({ label, value }: JsonProps) {
  return (
    <div className="space-y-1">
      <p className="text-[11px] text-hint">{label}</p>
      {textsOf(value).map((text, index) => (
        <pre
          // oxlint-disable-next-line react/no-array-index-key
          key={index}
          // Long values scroll, by keyboard too.
          tabIndex={0}
          className="focus-ring max-h-55 overflow-y-auto rounded-card bg-ink/5 px-3 py-2 font-mono text-[11.5px] leading-[1.6] break-all whitespace-pre-wrap text-paper"
        >
          {revealMarks(text)}
        </pre>
      ))}
    </div>
  );
}
