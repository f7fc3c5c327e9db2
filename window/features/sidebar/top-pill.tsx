import { PanelLeft, Plus } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { classes, keepFocus, NamedIconButton } from "#window/ui";

export function NewSessionButton({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation("sidebar");
  return (
    <NamedIconButton
      icon={Plus}
      label={t("sidebar.newSession")}
      onMouseDown={keepFocus}
      onClick={onClick}
    />
  );
}

interface SidebarTopPillProps {
  folded: boolean;
  onToggle: () => void;
  onNew: () => void;
  /** Stands first in the pill. */
  children?: ReactNode;
}

/** Floats at the panel's upper corner, and stays in reach when the panel is folded away. */
export function SidebarTopPill({ folded, onToggle, onNew, children }: SidebarTopPillProps) {
  const { t } = useTranslation("sidebar");
  return (
    <div
      className={classes(
        "absolute top-4.5 z-45 flex gap-0.5 rounded-full border p-0.5 transition-[left,translate] duration-300 motion-reduce:transition-none",
        folded
          ? "left-4 border-stone bg-surface"
          : "left-77.5 -translate-x-full border-transparent",
      )}
    >
      {children}
      {folded && <NewSessionButton onClick={onNew} />}
      <NamedIconButton
        icon={PanelLeft}
        label={t("sidebar.toggleSidebar")}
        aria-expanded={!folded}
        onClick={onToggle}
      />
    </div>
  );
}
