import { useEffect, useEffectEvent, useRef } from "react";

interface InfiniteSentinelProps {
  /** True while there is another page and none is on its way. */
  enabled: boolean;
  onVisible: () => void;
  /** How many pixels before the end of what is drawn the next page is asked for. */
  rootMargin?: number;
}

/** Stands after a list's last item, or before its first, and asks for more when it comes near. */
export function InfiniteSentinel({ enabled, onVisible, rootMargin = 240 }: InfiniteSentinelProps) {
  const ref = useRef<HTMLDivElement>(null);
  const ask = useEffectEvent(onVisible);
  useEffect(() => {
    if (!enabled) return undefined;
    const margin = `${rootMargin}px 0px`;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.at(-1)?.isIntersecting) ask();
      },
      // Lists mostly scroll inside a pane, which has a margin of its own.
      { rootMargin: margin, scrollMargin: margin },
    );
    observer.observe(ref.current!);
    return () => observer.disconnect();
  }, [enabled, rootMargin]);
  return <div ref={ref} aria-hidden className="h-px w-full" />;
}
