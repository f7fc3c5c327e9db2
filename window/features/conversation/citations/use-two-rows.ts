import { useLayoutEffect, useRef, useState } from "react";

/** How much of a wrapping row container fits on two rows: its first children, and their height. */
export function useTwoRows() {
  const container = useRef<HTMLUListElement>(null);
  const [fit, setFit] = useState({ count: Infinity, height: 0 });

  useLayoutEffect(() => {
    const element = container.current;
    if (!element) return undefined;
    function measure() {
      const children = [...element!.children] as HTMLElement[];
      const boxes = children.map((child) => child.getBoundingClientRect());
      const rows: number[] = [];
      for (const { top } of boxes) if (!rows.some((row) => Math.abs(row - top) < 2)) rows.push(top);
      const third = rows[2];
      const cut = third === undefined ? -1 : boxes.findIndex(({ top }) => top >= third - 1);
      const count = cut < 0 ? boxes.length : cut;
      const last = boxes[count - 1];
      const height = last ? last.bottom - element!.getBoundingClientRect().top : 0;
      setFit((fit) => (fit.count === count && fit.height === height ? fit : { count, height }));
    }
    measure();
    const observer = new ResizeObserver(measure);
    for (const observed of [element, ...element.children]) observer.observe(observed);
    return () => observer.disconnect();
  }); // After every render, since the children may have changed.

  return { container, ...fit };
}
