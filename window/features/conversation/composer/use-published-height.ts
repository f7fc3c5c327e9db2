import { useEffect, useRef } from "react";

/** Tells every view above the bar how much room it takes: `--composer-h`, 0 while it is hidden. */
export function usePublishedHeight() {
  const bar = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = bar.current!;
    const publish = () => {
      const height = Math.round(element.getBoundingClientRect().height);
      document.documentElement.style.setProperty("--composer-h", `${height}px`);
    };
    publish();
    const observer = new ResizeObserver(publish);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return bar;
}
