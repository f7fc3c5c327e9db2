import type { ReactNode } from "react";
import { HelpTip } from "#window/ui";

interface SettingRowProps {
  label: string;
  /** Told by a question mark beside the label. */
  help?: string;
  /** A sentence under the row. */
  note?: string;
  children: ReactNode;
}

/** One setting: its name at the left, its control at the right. */
export function SettingRow({ label, help, note, children }: SettingRowProps) {
  return (
    <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2 py-3.5">
      <span className="flex items-center gap-2 text-[13px]">
        {label}
        {help && <HelpTip about={label}>{help}</HelpTip>}
      </span>
      {children}
      {note && <p className="w-full text-[12px] leading-5 text-hint">{note}</p>}
    </div>
  );
}
