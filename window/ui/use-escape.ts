import { useEffect, useEffectEvent } from "react";

interface Open {
  close: () => void;
  /** The id of the form that it is. */
  form: string | undefined;
}

/** What is open and closes at Escape; the last one lies on top. */
const open: Open[] = [];

/** There the key has a meaning of its own; not in the empty message field, which takes the focus by itself. */
const OWN_MEANING = "input, textarea:not(:placeholder-shown), select, [role=dialog]";

addEventListener("keydown", (event) => {
  const { key, isComposing, defaultPrevented, target } = event;
  if (key !== "Escape" || isComposing || defaultPrevented || !(target instanceof Element)) return;
  const form = target.closest("form")?.id;
  const around = form ? open.find((one) => one.form === form) : undefined;
  if (around) around.close();
  else if (!target.closest(OWN_MEANING)) open.at(-1)?.close();
});

/** Closes a page or a card at Escape while it lies on top, wherever the focus is; a form also while the focus is in it. */
export function useEscape(close: (() => void) | undefined, form?: string): void {
  const dismiss = useEffectEvent(() => close?.());
  const canClose = close !== undefined;
  useEffect(() => {
    if (!canClose) return undefined;
    const own = { close: () => dismiss(), form };
    open.push(own);
    return () => void open.splice(open.indexOf(own), 1);
  }, [canClose, form]);
}
