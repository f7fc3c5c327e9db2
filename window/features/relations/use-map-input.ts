import { useEffect, useLayoutEffect, useRef, useState, type PointerEvent } from "react";
import { wheelZoomFactor, type Point } from "#window/canvas";
import type { Store } from "#window/lib";
import { zoomed, type Camera, type Size } from "./camera.ts";

/** A press becomes a drag at this distance from its start, in pixels. */
const DRAG_THRESHOLD = 4;

interface Press {
  pointerId: number;
  start: Point;
  camera: Camera;
  hasMoved: boolean;
}

/** A pointer's position in the drawing's coordinates. */
function viewportPoint(drawing: SVGSVGElement, { clientX, clientY }: MouseEvent): Point {
  return new DOMPoint(clientX, clientY).matrixTransform(drawing.getScreenCTM()?.inverse());
}

/** The drawing's size, and the handlers by which wheel and drag move the camera. */
export function useMapInput(camera: Store<Camera>, onBackgroundClick: () => void) {
  const ref = useRef<SVGSVGElement>(null);
  const press = useRef<Press>(null);
  const [size, setSize] = useState<Size>({ width: 0, height: 0 });

  useLayoutEffect(() => {
    const drawing = ref.current!;
    const measure = () => setSize({ width: drawing.clientWidth, height: drawing.clientHeight });
    const observer = new ResizeObserver(measure);
    observer.observe(drawing);
    return () => observer.disconnect();
  }, []);

  useEffect(() => {
    const drawing = ref.current!;
    function onWheel(event: WheelEvent): void {
      event.preventDefault();
      camera.set(
        zoomed(camera.get(), wheelZoomFactor(event.deltaY), viewportPoint(drawing, event)),
      );
    }
    // React's own wheel listeners are passive, and can't keep the page from scrolling.
    drawing.addEventListener("wheel", onWheel, { passive: false });
    return () => drawing.removeEventListener("wheel", onWheel);
  }, [camera]);

  function onPointerDown({
    button,
    pointerId,
    clientX,
    clientY,
    target,
    currentTarget,
  }: PointerEvent) {
    if (button !== 0 || target !== currentTarget || press.current) return;
    currentTarget.setPointerCapture(pointerId);
    press.current = {
      pointerId,
      start: { x: clientX, y: clientY },
      camera: camera.get(),
      hasMoved: false,
    };
  }

  function onPointerMove({ pointerId, clientX, clientY }: PointerEvent): void {
    if (press.current?.pointerId !== pointerId) return;
    const { start, camera: before } = press.current;
    const [dx, dy] = [clientX - start.x, clientY - start.y];
    press.current.hasMoved ||= Math.hypot(dx, dy) >= DRAG_THRESHOLD;
    if (press.current.hasMoved) camera.set({ ...camera.get(), x: before.x + dx, y: before.y + dy });
  }

  function release({ pointerId, type }: PointerEvent): void {
    if (press.current?.pointerId !== pointerId) return;
    if (type === "pointerup" && !press.current.hasMoved) onBackgroundClick();
    press.current = null;
  }

  const ends = { onPointerUp: release, onPointerCancel: release, onLostPointerCapture: release };
  return { size, input: { ref, onPointerDown, onPointerMove, ...ends } };
}
