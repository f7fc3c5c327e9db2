import { useEffect, useEffectEvent } from "react";

const KEEPS_ENTER =
  "button, a, input, textarea, select, summary, [role=radio], [role=switch], [role=dialog], [contenteditable]";

/** Hears Enter wherever no control has a use for it. A held key counts once, on a button too. */
export function useEnterKey(onEnter: () => void): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Enter" || !(event.target instanceof Element)) return;
    if (!event.repeat && !event.target.closest(KEEPS_ENTER)) onEnter();
    if (event.repeat && !event.target.matches("textarea")) event.preventDefault();
  });
  useEffect(() => {
    addEventListener("keydown", onKeyDown);
    return () => removeEventListener("keydown", onKeyDown);
  }, []);
}
