import { Fragment } from "react";
import { fieldsOf, isObject, textOf } from "#text";
import { revealMarks } from "./reveal-marks.ts";

interface JsonProps {
  label: string;
  value: unknown;
}

/** The fields that hold a whole text: one for a file, or what a command printed. */
const WHOLE_TEXTS = new Set([
  "content",
  "newText",
  "new_source",
  "new_string",
  "oldText",
  "old_string",
  "output",
]);

interface Block {
  text: string;
  /** Names the field that a whole text comes from, and its file where there are several. */
  field?: string;
}

/** A command and whole texts stand alone, in their own lines: nothing in them can pass for one of the other fields. */
function blocksOf(value: unknown): Block[] {
  if (typeof value === "string") return [{ text: value }];
  const { texts, others } = splitTexts(fieldsOf(value));
  const { command, ...fields } = others;
  const commands = typeof command === "string" ? [{ text: command }] : [];
  if (commands.length + texts.length === 0) return [{ text: JSON.stringify(value, null, 2) }];
  // Some tools take a command as a list, which stays among the other fields.
  const left = commands.length ? fields : others;
  const rest = hasFields(left) ? [{ text: JSON.stringify(left, null, 2) }] : [];
  return [...commands, ...rest, ...texts];
}

/** Takes the whole texts out of a call's fields. Several edits of one file come as a list. */
function splitTexts(fields: Record<string, unknown>, place = "") {
  const texts: Block[] = [];
  const others: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(fields)) {
    if (WHOLE_TEXTS.has(name) && typeof value === "string") {
      texts.push({ field: place + name, text: value });
    } else if (name === "edits" && Array.isArray(value)) {
      const edits = value.map((edit: unknown, index) => {
        if (!isObject(edit)) return edit;
        const file = textOf(edit.path);
        const split = splitTexts(edit, file ? `${file}: ` : `${place}edits[${index}].`);
        texts.push(...split.texts);
        return split.others;
      });
      if (edits.length === 0 || edits.some(hasFields)) others[name] = edits;
    } else others[name] = value;
  }
  return { texts, others };
}

const hasFields = (value: unknown) => !isObject(value) || Object.keys(value).length > 0;

/** What a call was given or gave back, to be read by people. */
export function Json({ label, value }: JsonProps) {
  return (
    <div className="space-y-1">
      <p className="text-[11px] text-hint">{label}</p>
      {blocksOf(value).map(({ text, field }, index) => (
        // oxlint-disable-next-line react/no-array-index-key
        <Fragment key={index}>
          {field && (
            <p className="pt-1 font-mono text-[11px] wrap-anywhere text-hint">
              {revealMarks(field)}
            </p>
          )}
          <pre
            // Long values scroll, by keyboard too.
            tabIndex={0}
            className="focus-ring max-h-55 overflow-y-auto rounded-card bg-ink/5 px-3 py-2 font-mono text-[11.5px] leading-[1.6] wrap-anywhere whitespace-pre-wrap text-paper"
          >
            {revealMarks(text)}
          </pre>
        </Fragment>
      ))}
    </div>
  );
}
