import { isKeyboardInUse } from "./keyboard-in-use.ts";

/** Where the keyboard was: the element, and what stood beside it and beside everything around it. */
interface Place {
  element: HTMLElement;
  around: { element: Element; siblings: (Element | null)[] }[];
}

/** How many places are remembered: what goes away may take many of them along. */
const REMEMBERED = 40;

const CONTROLS = "a[href], button, input, select, textarea, [tabindex='0']";

const hasNoFocus = () => document.activeElement === document.body;

function placeOf(element: HTMLElement): Place {
  const around: Place["around"] = [];
  for (let one: Element = element; one.parentElement; one = one.parentElement) {
    // Dialogs lie beside the page itself and are no neighbours.
    if (one.parentElement === document.body) break;
    around.push({ element: one, siblings: [one.nextElementSibling, one.previousElementSibling] });
  }
  return { element, around };
}

/** Whether a control in it took the focus: those out of sight refuse it. */
function focusIn(area: Element): boolean {
  return [...area.querySelectorAll<HTMLElement>(CONTROLS)].some((control) => {
    control.focus();
    return !hasNoFocus();
  });
}

/** Some buttons show only while the focus is in their row: then a neighbour takes it first. */
function focusAgain({ element, around }: Place): void {
  element.focus();
  if (!hasNoFocus()) return;
  if (around.some((level) => focusIn(level.element))) element.focus();
}

/** From a row that has gone to the next one, else to the one before, else to what is around the list. */
function focusNextRow({ around }: Place): boolean {
  const at = around.findLastIndex(({ element }) => !element.isConnected && element.matches("li"));
  if (at < 0) return false;
  const rest = around.slice(at).find(({ element }) => element.isConnected);
  return [...around[at]!.siblings, rest?.element].some(
    (area) => area?.isConnected && focusIn(area),
  );
}

/**
 * Whoever works by keyboard keeps their place when what they were on goes away: a deleted row, a closed
 * card, a dialog whose opener has gone, a button that is switched off while it works. The page's own answers
 * to that come first.
 */
export function returnLostFocus(): void {
  let places: Place[] = [];
  /** The last place has gone, or was switched off. */
  let isLost = false;
  addEventListener("focusin", ({ target }) => {
    if (!(target instanceof HTMLElement)) return;
    isLost = false;
    const others = places.filter(({ element }) => element.isConnected && element !== target);
    places = [placeOf(target), ...others].slice(0, REMEMBERED);
  });

  function look(): void {
    if (!isKeyboardInUse() || !isLost || !hasNoFocus()) return;
    const place = places.find((one) => one.element.isConnected || focusNextRow(one));
    if (place?.element.isConnected) focusAgain(place);
  }
  new MutationObserver(() => {
    const last = places[0]?.element;
    if (!last) return;
    const isOff = last.isConnected && last.matches(":disabled");
    isLost ||= isOff || !last.isConnected;
    if (isLost && !isOff && hasNoFocus()) setTimeout(look);
  }).observe(document.body, { childList: true, subtree: true, attributeFilter: ["disabled"] });
}
