export { overlap, type Box } from "./box.ts";
export { FrameLoop } from "./frame-loop.ts";
export { GraphControls } from "./graph-controls.tsx";
export { PALETTES, useCanvasPalette, type CanvasPalette } from "./palette.ts";
export { followPointer, type Point } from "./pointer.ts";
export { queryState, StageCover } from "./stage-cover.tsx";
export { Surface } from "./surface.ts";
export { measure } from "./text-width.ts";
export { clamp, wheelZoomFactor, ZOOM_STEP } from "./zoom.ts";
