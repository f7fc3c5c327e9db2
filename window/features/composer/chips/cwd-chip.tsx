import { Folder } from "lucide-react";
import { useTranslation } from "react-i18next";
import { basenameOf, tildeCwd } from "#window/lib";
import { ChipMenu, MenuRow, MenuSeparator } from "./chip-menu.tsx";

interface CwdChipProps {
  /** Null: a folder that the program keeps for the chat. */
  value: string | null;
  recents: readonly string[];
  disabled: boolean;
  onChange: (folder: string | null) => void;
  /** Opens the system's folder dialog. */
  onPick: () => void;
}

/** The folder in which the agent works. */
export function CwdChip({ value, recents, disabled, onChange, onPick }: CwdChipProps) {
  const { t } = useTranslation("model");
  const folders = value && !recents.includes(value) ? [value, ...recents] : recents;
  const nameOf = (folder: string | null) => (folder ? basenameOf(folder) : t("cwdChip.defaultDir"));

  function menu(close: () => void) {
    const row = (folder: string | null) => (
      <MenuRow
        key={folder}
        label={nameOf(folder)}
        description={folder ? tildeCwd(folder) : t("cwdChip.managedDesc")}
        isCurrent={folder === value}
        onClick={() => {
          close();
          if (folder !== value) onChange(folder);
        }}
      />
    );
    return (
      <>
        {row(null)}
        {folders.length > 0 && <MenuSeparator />}
        <div className="max-h-60 overflow-y-auto">{folders.map(row)}</div>
        <MenuSeparator />
        <MenuRow
          label={t("cwdChip.pickOther")}
          onClick={() => {
            close();
            onPick();
          }}
        />
      </>
    );
  }
  return (
    <ChipMenu
      icon={<Folder size={12} aria-hidden />}
      text={nameOf(value)}
      isUnset={value === null}
      title={value ? tildeCwd(value) : t("cwdChip.managedTitle")}
      disabled={disabled}
    >
      {menu}
    </ChipMenu>
  );
}
