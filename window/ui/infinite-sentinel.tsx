import { useEffect, useEffectEvent, useRef } from "react";

interface InfiniteSentinelProps {
  /** True while there is another page and none is on its way. */
  enabled: boolean;
  onVisible: () => void;
  /** How many pixels before the end of what is drawn the next page is asked for. */
  rootMargin?: number;
}

/** The element in which a list scrolls; null for the page itself. */
function scrollerOf({ parentElement }: Element): Element | null {
  if (!parentElement || /auto|scroll/.test(getComputedStyle(parentElement).overflowY))
    return parentElement;
  return scrollerOf(parentElement);
}

/** Stands after a list's last item, or before its first, and asks for more when it comes near. */
export function InfiniteSentinel({ enabled, onVisible, rootMargin = 240 }: InfiniteSentinelProps) {
  const ref = useRef<HTMLDivElement>(null);
  const ask = useEffectEvent(onVisible);
  useEffect(() => {
    if (!enabled) return undefined;
    const sentinel = ref.current!;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.at(-1)?.isIntersecting) ask();
      },
      // The margin counts around the root alone: whatever clips the list further out would cut it off.
      { root: scrollerOf(sentinel), rootMargin: `${rootMargin}px 0px` },
    );
    observer.observe(sentinel);
    return () => observer.disconnect();
  }, [enabled, rootMargin]);
  return <div ref={ref} aria-hidden className="h-px w-full" />;
}
