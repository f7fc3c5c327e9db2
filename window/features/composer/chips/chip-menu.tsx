import { ChevronDown } from "lucide-react";
import { useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from "react";
import { Button, classes, keepFocus, RovingList, useDismiss, type ButtonProps } from "#window/ui";

/** What opens above a control of the composer. */
export function useChipMenu() {
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  const anchor = useDismiss<HTMLDivElement>(isOpen, close);
  return { isOpen, close, anchor, toggle: () => setIsOpen(!isOpen) };
}

export const MENU_PANEL =
  "absolute bottom-full z-10 mb-2 w-72 rounded-[14px] border border-stone-strong bg-raised p-1.5 shadow-raised";

/** For a chip's text that its icon can stand for when the composer is narrow, as beside the file pane. */
export const DISPENSABLE_TEXT = "@max-md/chips:sr-only";

interface ChipMenuProps extends Omit<ButtonProps, "children"> {
  icon: ReactNode;
  text: ReactNode;
  /** Nothing is chosen, so the text tells no more than the icon. */
  isUnset?: boolean;
  onOpen?: () => void;
  /** Draws the menu; it is given the way to close it. */
  children: (close: () => void) => ReactNode;
}

/** Whoever opens a menu by keyboard goes on inside it, also when a choice leads to other rows. */
function useMenuFocus(isOpen: boolean, anchor: RefObject<HTMLElement | null>): void {
  const wasOpen = useRef(false);
  useLayoutEffect(() => {
    const isJustOpened = isOpen && !wasOpen.current;
    wasOpen.current = isOpen;
    const { activeElement, body } = document;
    const [chip, menu] = anchor.current!.children;
    if (activeElement === body || (isJustOpened && activeElement === chip))
      menu?.querySelector<HTMLElement>("[tabindex='0']")?.focus();
  });
}

/** A chip with a menu above it. The pointer never takes the focus from the composer's field. */
export function ChipMenu({
  icon,
  text,
  isUnset,
  onOpen,
  children,
  className,
  ...button
}: ChipMenuProps) {
  const { isOpen, close, anchor, toggle } = useChipMenu();
  useMenuFocus(isOpen, anchor);
  return (
    <div ref={anchor} className="relative flex min-w-0" onMouseDown={keepFocus}>
      <Button
        variant="composer-chip"
        size="composer-chip"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        className={classes("font-sans text-[11px] tracking-normal", className)}
        onClick={() => {
          if (!isOpen) onOpen?.();
          toggle();
        }}
        {...button}
      >
        {icon}
        <span className={classes("max-w-40 truncate", isUnset && DISPENSABLE_TEXT)}>{text}</span>
        <ChevronDown
          size={11}
          className={classes("transition-transform @max-xl/chips:hidden", isOpen && "rotate-180")}
          aria-hidden
        />
      </Button>
      {isOpen && (
        <RovingList role="menu" className={`${MENU_PANEL} left-0`}>
          {children(close)}
        </RovingList>
      )}
    </div>
  );
}

export function MenuHeader({
  children,
  title,
}: {
  children: ReactNode;
  title?: string | undefined;
}) {
  return (
    <p title={title} className="flex items-center gap-1.5 px-2.5 py-1.5 text-[11px] text-hint">
      {children}
    </p>
  );
}

export const MenuSeparator = () => <hr className="mx-2.5 my-1 border-stone" />;

interface MenuRowProps extends ButtonProps {
  icon?: ReactNode;
  label: string;
  description?: string | null | undefined;
  warning?: string | false;
  /** Left out for a row that is no choice. */
  isCurrent?: boolean;
}

export function MenuRow({
  icon,
  label,
  description,
  warning,
  isCurrent,
  className,
  ...button
}: MenuRowProps) {
  return (
    <Button
      variant="menu"
      role={isCurrent === undefined ? "menuitem" : "menuitemradio"}
      aria-checked={isCurrent}
      className={classes("min-w-0 shrink", className)}
      {...button}
    >
      <span className="flex w-full items-center gap-2">
        {icon}
        <span className="min-w-0 flex-1 truncate">{label}</span>
        {isCurrent && (
          <span aria-hidden className="text-accent">
            ✓
          </span>
        )}
      </span>
      {description && (
        <span className="line-clamp-5 text-[11px] wrap-anywhere text-hint">{description}</span>
      )}
      {warning && <span className="text-[11px] text-warning">⚠ {warning}</span>}
    </Button>
  );
}
