import { useLayoutEffect, useRef, type ComponentProps, type KeyboardEvent } from "react";

const buttonsOf = (list: HTMLElement) => [
  ...list.querySelectorAll<HTMLButtonElement>("button:not(:disabled)"),
];

/** Tab stops at the button that has the focus, else at the chosen one, else at the first. */
function placeTabStop(list: HTMLElement): void {
  const buttons = buttonsOf(list);
  const stop =
    buttons.find((button) => button === document.activeElement) ??
    buttons.find((button) => button.matches("[aria-checked=true], [aria-selected=true]")) ??
    buttons[0];
  for (const button of buttons) button.tabIndex = button === stop ? 0 : -1;
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const buttons = buttonsOf(event.currentTarget);
  const at = buttons.indexOf(event.target as HTMLButtonElement);
  const places: Record<string, number> = {
    ArrowDown: at + 1,
    ArrowRight: at + 1,
    ArrowUp: at - 1,
    ArrowLeft: at - 1,
    Home: 0,
    End: -1,
  };
  const next = places[event.key];
  // With Alt or ⌘ an arrow goes back or forward.
  if (next === undefined || event.altKey || event.metaKey) return;
  event.preventDefault();
  buttons.at(next % buttons.length)?.focus();
}

/** A list or row of buttons that is one stop for Tab, however long; the arrow keys move inside it. */
export function RovingList(props: Omit<ComponentProps<"div">, "ref" | "onFocus" | "onKeyDown">) {
  const list = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => placeTabStop(list.current!));
  return (
    <div
      ref={list}
      onFocus={({ currentTarget }) => placeTabStop(currentTarget)}
      onKeyDown={moveFocus}
      {...props}
    />
  );
}
