import { useEffect, useRef } from "react";

interface InfiniteSentinelProps {
  /** True while there is another page and none is on its way. */
  enabled: boolean;
  onVisible: () => void;
  /** How many pixels before the list's end the next page is asked for. */
  rootMargin?: number;
}

/** Stands after a list's last item and asks for more when it comes near. */
export function InfiniteSentinel({ enabled, onVisible, rootMargin = 240 }: InfiniteSentinelProps) {
  const ref = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!enabled) return undefined;
    const margin = `0px 0px ${rootMargin}px 0px`;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.at(-1)?.isIntersecting) onVisible();
      },
      // Lists mostly scroll inside a pane, which has a margin of its own.
      { rootMargin: margin, scrollMargin: margin },
    );
    observer.observe(ref.current!);
    return () => observer.disconnect();
  }, [enabled, onVisible, rootMargin]);
  return <div ref={ref} aria-hidden className="h-px w-full" />;
}
