import { useEffect, useEffectEvent } from "react";

/** What is open and closes at Escape; the last one lies on top. */
const open: (() => void)[] = [];

/** There the key has a meaning of its own; not in the empty message field, which takes the focus by itself. */
const OWN_MEANING = "input, textarea:not(:placeholder-shown), select, [role=dialog]";

addEventListener("keydown", (event) => {
  const { key, isComposing, defaultPrevented, target } = event;
  if (key !== "Escape" || isComposing || defaultPrevented || !(target instanceof Element)) return;
  if (!target.closest(OWN_MEANING)) open.at(-1)?.();
});

/** Closes a page or a card at Escape while it lies on top, wherever the focus is. */
export function useEscape(close: (() => void) | undefined): void {
  const dismiss = useEffectEvent(() => close?.());
  const canClose = close !== undefined;
  useEffect(() => {
    if (!canClose) return undefined;
    const own = () => dismiss();
    open.push(own);
    return () => void open.splice(open.indexOf(own), 1);
  }, [canClose]);
}
