/*
 * Draws the side column of the settings: the identity header, a row for each entry of PAGES that
 * has an icon, and a wipe row below the scrolling list. Navigation holds no state: the shown page
 * comes in as active, a press goes out through show, and the wipe row follows the erase object it
 * is given. Both kinds of row are drawn by NavItem, so their look and disabled behaviour are set
 * in one place.
 */
import { ChevronRight, Trash2, type LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { classes } from "#window/ui";
import { settingsIconProps } from "./icon-props.ts";
import { IdentityHeader } from "./identity-header.tsx";
import { PAGES, type PageProps, type SettingsView } from "./pages.tsx";
import type { Erase } from "./use-erase.ts";

interface NavigationProps extends Pick<PageProps, "show"> {
  active: SettingsView;
  erase: Erase;
}

/**
 * Entries without an icon, such as models and models-add, get no row, so while one of them is
 * shown no row is marked as the current page. The root row is the one page row without a chevron.
 */
export function Navigation({ active, show, erase }: NavigationProps) {
  const { t } = useTranslation("settings");
  return (
    <div className="flex w-68 shrink-0 flex-col border-r border-stone @4xl:w-75">
      <IdentityHeader />
      <nav aria-label={t("shell.navLabel")} className="min-h-0 flex-1 overflow-y-auto">
        {PAGES.map(
          ({ view, Icon, Badge }) =>
            Icon && (
              <NavItem
                key={view}
                icon={Icon}
                label={t(`shell.title.${view}`)}
                active={view === active}
                trailing={Badge && <Badge />}
                chevron={view !== "root"}
                onClick={() => show(view)}
              />
            ),
        )}
      </nav>
      <div className="border-t border-stone pt-1">
        <NavItem
          danger
          icon={Trash2}
          label={t("shell.wipe")}
          trailing={
            <span className="font-mono text-[10px] text-hint">
              {t(erase.isErasing ? "shell.wiping" : "shell.wipeKeeps")}
            </span>
          }
          disabled={erase.isErasing || erase.isBlocked}
          onClick={erase.start}
        />
        <p className="px-5 pt-1 pb-4 font-mono text-[10px] text-hint">{t("shell.footer")}</p>
      </div>
    </div>
  );
}

interface NavItemProps {
  icon: LucideIcon;
  label: string;
  active?: boolean;
  trailing?: ReactNode;
  danger?: boolean;
  chevron?: boolean;
  /**
   * Drawn through aria-disabled, not the native attribute, so the button keeps its focus and a
   * press still calls onClick.
   */
  disabled?: boolean;
  onClick: () => void;
}

function NavItem(props: NavItemProps) {
  // The chevron is on unless a caller passes false, so the wipe row has one too; it shows only
  // where the container is wide.
  const { icon: Icon, label, active, trailing, danger, chevron = true, disabled, onClick } = props;
  return (
    <button
      type="button"
      aria-current={active ? "page" : undefined}
      aria-disabled={disabled}
      onClick={onClick}
      className={classes(
        "focus-ring flex h-11 w-full cursor-pointer items-center gap-2.5 border-l-2 border-transparent pr-4 pl-4.5 text-left text-[13px] whitespace-nowrap transition-colors [--ring-offset:-2px] aria-disabled:cursor-default aria-disabled:opacity-60 [&>svg]:shrink-0",
        active ? "border-accent bg-accent/8" : "hover:bg-ink/4",
        danger && "text-error",
      )}
    >
      <Icon {...settingsIconProps} />
      <span className="flex-1">{label}</span>
      {trailing}
      {chevron && <ChevronRight size={13} aria-hidden className="hidden text-hint @4xl:block" />}
    </button>
  );
}
