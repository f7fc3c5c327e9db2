import type { Pose, Poses } from "./artwork.ts";

type Part = HTMLElement | SVGElement;

function write(part: Part, pose: Pose): void {
  const { x = 0, y = 0, rotate = 0, scale = 1, scaleX = 1, scaleY = 1 } = pose;
  const move = `translate(${x.toFixed(2)}px, ${y.toFixed(2)}px)`;
  const size = `scale(${(scale * scaleX).toFixed(3)}, ${(scale * scaleY).toFixed(3)})`;
  part.style.transform = `${move} rotate(${rotate.toFixed(2)}deg) ${size}`;
  if (pose.opacity !== undefined) part.style.opacity = pose.opacity.toFixed(3);
  // Past the dash's end by a hair, or an undrawn stroke would show its round cap as a dot.
  if (pose.drawn !== undefined) part.style.strokeDashoffset = ((1 - pose.drawn) * 1.01).toFixed(3);
  if (pose.shape) part.setAttribute("d", pose.shape);
}

/** Finds a picture's parts once, and returns the function that writes poses into them. */
export function poserOf(picture: Element): (poses: Poses) => void {
  const parts = [...picture.querySelectorAll<Part>("[data-part]")];
  return (poses) => {
    for (const part of parts) {
      const pose = poses[part.dataset["part"] ?? ""];
      if (pose) write(part, pose);
    }
  };
}
