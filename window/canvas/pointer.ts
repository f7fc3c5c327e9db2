/** A press that travelled less than this many pixels is a click. */
const CLICK_TOLERANCE = 6;

export interface Point {
  x: number;
  y: number;
}

/** Points count from the element's top left corner. */
export interface PointerHandlers {
  /** The pointer moves without a press; null when it leaves. */
  onHover?: (point: Point | null) => void;
  onPress?: (event: PointerEvent) => void;
  onDrag?: (dx: number, dy: number) => void;
  /** Ends every press. `click` is null after a drag, and when the system cancelled the press. */
  onRelease?: (click: Point | null) => void;
  onDoubleClick?: (point: Point) => void;
  /** With this handler the wheel neither scrolls nor zooms the page. */
  onWheel?: (event: WheelEvent, point: Point) => void;
}

/** Turns an element's pointer events into hovers, drags and clicks, until the returned function is called. */
export function followPointer(
  element: HTMLElement | SVGElement,
  handlers: PointerHandlers,
): () => void {
  const life = new AbortController();
  const on = <Type extends keyof HTMLElementEventMap>(
    type: Type,
    listener: (event: HTMLElementEventMap[Type]) => void,
  ) =>
    element.addEventListener(type, listener as EventListener, {
      signal: life.signal,
      passive: false,
    });
  let press: { pointerId: number; last: Point; travel: number } | undefined;

  function pointOf({ clientX, clientY }: MouseEvent): Point {
    const { left, top } = element.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  function release(event: PointerEvent): void {
    if (press?.pointerId !== event.pointerId) return;
    const isClick = event.type === "pointerup" && press.travel < CLICK_TOLERANCE;
    press = undefined;
    handlers.onRelease?.(isClick ? pointOf(event) : null);
  }

  // Otherwise the browser takes every touch for scrolling, and cancels the drag.
  element.style.touchAction = "none";
  on("pointerdown", (event) => {
    if (press) return;
    press = { pointerId: event.pointerId, last: { x: event.clientX, y: event.clientY }, travel: 0 };
    element.setPointerCapture(event.pointerId);
    handlers.onPress?.(event);
  });
  on("pointermove", (event) => {
    if (!press) handlers.onHover?.(pointOf(event));
    if (press?.pointerId !== event.pointerId) return;
    const [dx, dy] = [event.clientX - press.last.x, event.clientY - press.last.y];
    press.last = { x: event.clientX, y: event.clientY };
    press.travel += Math.abs(dx) + Math.abs(dy);
    handlers.onDrag?.(dx, dy);
  });
  for (const type of ["pointerup", "pointercancel", "lostpointercapture"] as const)
    on(type, release);
  on("pointerleave", () => handlers.onHover?.(null));
  on("dblclick", (event) => handlers.onDoubleClick?.(pointOf(event)));
  // The secondary button drags, too.
  on("contextmenu", (event) => event.preventDefault());
  if (handlers.onWheel)
    on("wheel", (event) => {
      event.preventDefault();
      handlers.onWheel?.(event, pointOf(event));
    });
  return () => life.abort();
}
