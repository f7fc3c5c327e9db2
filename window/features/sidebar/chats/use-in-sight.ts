import { useEffect, useRef, useState } from "react";

/** How long an element has to stay in sight; the first screen and a quick scroll are over by then. */
const STAY_MS = 1000;

/** Whether the element that takes the returned ref has been in sight for a moment. */
export function useInSight<Watched extends Element>() {
  const ref = useRef<Watched>(null);
  const [isInSight, setIsInSight] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const observer = new IntersectionObserver((entries) => {
      clearTimeout(timer);
      if (entries.at(-1)?.isIntersecting) timer = setTimeout(() => setIsInSight(true), STAY_MS);
      else setIsInSight(false);
    });
    observer.observe(ref.current!);
    return () => {
      clearTimeout(timer);
      observer.disconnect();
    };
  }, []);
  return [ref, isInSight] as const;
}
