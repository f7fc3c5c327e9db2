import { useEffect, useEffectEvent, useRef } from "react";

/**
 * Closes what is open at Escape, and at a press or a focus outside the element that takes the returned ref:
 * it would cover the controls that Tab reaches next. A focus that closing takes away returns to where it was
 * at the opening.
 */
export function useDismiss<Inside extends HTMLElement>(isOpen: boolean, onDismiss: () => void) {
  const inside = useRef<Inside>(null);
  const dismiss = useEffectEvent(onDismiss);
  useEffect(() => {
    if (!isOpen) return undefined;
    const opener = document.activeElement;
    const listening = new AbortController();
    const { signal } = listening;
    const leave = ({ target }: Event) => inside.current?.contains(target as Node) || dismiss();
    addEventListener("mousedown", leave, { signal, capture: true });
    addEventListener("focusin", leave, { signal });
    // Before the window hears of it, where the key closes the page or card that lies below.
    document.addEventListener(
      "keydown",
      (event) => {
        if (event.key !== "Escape" || event.isComposing) return;
        event.preventDefault();
        dismiss();
      },
      { signal },
    );
    return () => {
      listening.abort();
      if (document.activeElement === document.body && opener instanceof HTMLElement) opener.focus();
    };
  }, [isOpen]);
  return inside;
}
