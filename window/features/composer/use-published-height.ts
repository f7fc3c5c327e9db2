import { useEffect, useRef } from "react";

/** Tells every view above the bar how much room it takes: `--composer-h`, 0 while it is hidden. */
export function usePublishedHeight() {
  const bar = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The observer reports the height with the first frame; reading it here would force a layout before that.
    const observer = new ResizeObserver(([entry]) => {
      const height = Math.round(entry?.borderBoxSize[0]?.blockSize ?? 0);
      document.documentElement.style.setProperty("--composer-h", `${height}px`);
    });
    observer.observe(bar.current!);
    return () => observer.disconnect();
  }, []);
  return bar;
}
