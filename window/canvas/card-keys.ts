/** Marks the element of a stage that takes its keys. */
export const stageKeys = { "data-stage-keys": "" };

const focus = (element: HTMLElement | null | undefined) => element?.focus({ preventScroll: true });

/**
 * For the `ref` of a card over a stage, so that the keyboard keeps its place: a card that hides what had
 * the focus takes it, and one that closes with the focus hands it back, to that or to the stage.
 */
export function keepPlace(card: HTMLElement): () => void {
  const opener = document.activeElement?.closest("[hidden]")
    ? (document.activeElement as HTMLElement)
    : null;
  if (opener) focus(card);
  return () => {
    const focused = document.activeElement;
    if (!card.contains(focused) || !focused!.matches(":focus-visible")) return;
    // By then the page has changed, and the next card may have taken the focus.
    queueMicrotask(() => {
      if (document.activeElement === document.body)
        focus(opener ?? document.querySelector<HTMLElement>("[data-stage-keys]"));
    });
  };
}
