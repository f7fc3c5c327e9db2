import type { Span } from "#window/lib";

/** The window has one evidence highlight; the theme gives it its look under this name. */
const HIGHLIGHT_NAME = "qz-evidence";

/** Blocks that come into view take their real height, which moves the quote for a few frames. */
const SETTLING_FRAMES = 8;

/** The drawn text of a span. A chunk is drawn as one or more runs, each with its offset in the chunk. */
export function rangeOf(root: Element, chunkId: string, [start, end]: Span): Range | null {
  const runs = root.querySelectorAll<HTMLElement>(`[data-chunk-id="${CSS.escape(chunkId)}"]`);
  let range: Range | null = null;
  for (const run of runs) {
    const text = run.firstChild as Text;
    const [offset, length] = [Number(run.dataset["offset"]), Number(run.dataset["length"])];
    let [from, to] = [Math.max(start - offset, 0), Math.min(end - offset, length)];
    if (from >= to) continue;
    // What is drawn in other words is marked whole.
    if (text.length !== length) [from, to] = [0, text.length];
    if (!range) (range = new Range()).setStart(text, from);
    range.setEnd(text, to);
  }
  return range;
}

/** Marks a range without changing the drawn text. The clean-up leaves a later view's mark alone. */
export function highlightQuote(range: Range): () => void {
  const highlight = new Highlight(range);
  CSS.highlights.set(HIGHLIGHT_NAME, highlight);
  return () => {
    if (CSS.highlights.get(HIGHLIGHT_NAME) === highlight) CSS.highlights.delete(HIGHLIGHT_NAME);
  };
}

/** The nearest ancestor that really scrolls, else the document's own scrolling element. */
function scrollParent(element: Element | null): Element {
  for (let at = element; at; at = at.parentElement) {
    const { overflowY } = getComputedStyle(at);
    const mayScroll = overflowY === "auto" || overflowY === "scroll";
    if (mayScroll && at.scrollHeight > at.clientHeight) return at;
  }
  return document.scrollingElement ?? document.documentElement;
}

type Container = Pick<Element, "scrollTop" | "scrollHeight" | "clientHeight"> & { top: number };

/** The scroll position that puts a rectangle into the middle of a container, as far as it can scroll. */
export function centeredScrollTop(
  target: Pick<DOMRect, "top" | "height">,
  { top, scrollTop, scrollHeight, clientHeight }: Container,
): number {
  const wanted = scrollTop + (target.top - top) - (clientHeight - target.height) / 2;
  return Math.round(Math.max(0, Math.min(wanted, scrollHeight - clientHeight)));
}

/** Centres the quoted lines themselves; the element around them may be many screens high. */
function scrollRangeIntoView(range: Range): void {
  const container = scrollParent(range.startContainer.parentElement);
  const { scrollTop, scrollHeight, clientHeight } = container;
  const top = container === document.scrollingElement ? 0 : container.getBoundingClientRect().top;
  const place = { top, scrollTop, scrollHeight, clientHeight };
  container.scrollTop = centeredScrollTop(range.getBoundingClientRect(), place);
}

/** Centres a range, and again while the text around it is laid out. Returns the way to stop. */
export function keepCentred(find: () => Range | null): () => void {
  let frame = 0;
  function centre(framesLeft: number): void {
    const range = find();
    if (range) scrollRangeIntoView(range);
    if (framesLeft > 0) frame = requestAnimationFrame(() => centre(framesLeft - 1));
  }
  centre(SETTLING_FRAMES);
  return () => cancelAnimationFrame(frame);
}
