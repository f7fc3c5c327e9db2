/** The factor of one zoom step, and the most that one wheel event may zoom. */
export const ZOOM_STEP = 1.25;
/** The zoom's exponent per pixel of the wheel's delta. */
const PINCH_GAIN = 0.012;
const MAX_STEP = Math.log(ZOOM_STEP);

export const clamp = (value: number, min: number, max: number) =>
  Math.min(max, Math.max(min, value));

/** A pinch zooms smoothly; a notch of a mouse wheel is exactly one step. */
export const wheelZoomFactor = (deltaY: number) =>
  Math.exp(clamp(-deltaY * PINCH_GAIN, -MAX_STEP, MAX_STEP));
