import { useState, type UIEvent } from "react";

/** Rows that are drawn above and below those in sight: more than a heading or opened details can shift. */
const SPARE_ROWS = 10;

/**
 * Draws only the rows in sight of a list of equally high rows. The scrolling box takes `onScroll`, and the
 * list takes `style`, which holds the place of all other rows. Heights are in pixels.
 */
export function useLongList(total: number, rowHeight: number, boxHeight: number) {
  const [scrolled, setScrolled] = useState(0);
  const end = Math.min(total, scrolled + Math.ceil(boxHeight / rowHeight) + SPARE_ROWS);
  const first = Math.max(0, Math.min(end, scrolled) - SPARE_ROWS);
  return {
    first,
    end,
    style: { paddingTop: first * rowHeight, paddingBottom: (total - end) * rowHeight },
    onScroll: ({ currentTarget }: UIEvent) =>
      setScrolled(Math.floor(currentTarget.scrollTop / rowHeight)),
  };
}
