import { useEffect, useEffectEvent, useRef } from "react";

/**
 * Closes what is open at Escape, and at a press outside the element that takes the returned ref. A focus that
 * closing takes away returns to where it was at the opening.
 */
export function useDismiss<Inside extends HTMLElement>(isOpen: boolean, onDismiss: () => void) {
  const inside = useRef<Inside>(null);
  const dismiss = useEffectEvent(onDismiss);
  useEffect(() => {
    if (!isOpen) return undefined;
    const opener = document.activeElement;
    const listening = new AbortController();
    const { signal } = listening;
    const press = ({ target }: MouseEvent) => inside.current?.contains(target as Node) || dismiss();
    addEventListener("mousedown", press, { signal, capture: true });
    addEventListener(
      "keydown",
      ({ key, isComposing }) => key === "Escape" && !isComposing && dismiss(),
      { signal },
    );
    return () => {
      listening.abort();
      if (document.activeElement === document.body && opener instanceof HTMLElement) opener.focus();
    };
  }, [isOpen]);
  return inside;
}
