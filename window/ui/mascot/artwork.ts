/** Left, top, width and height, in the pixels of the scene or of the enclosing layer. */
export type Box = readonly [left: number, top: number, width: number, height: number];

export interface Layer {
  /** The name under which a motion finds the layer. */
  part?: string;
  /** The text of an SVG file. It is fitted into the box and may draw past it. */
  drawing?: string;
  box: Box;
  /** The point to turn and scale about, as a CSS `transform-origin`; the centre when absent. */
  pivot?: string;
  opacity?: number;
  /** What `currentColor` means in the drawing. */
  color?: string;
  clips?: boolean;
  /** Drawn over the drawing, and moved with it. */
  layers?: Layer[];
}

/** How a part differs from its rest. A part inside a drawing turns about its group's origin. */
export interface Pose {
  x?: number;
  y?: number;
  /** Degrees, clockwise. */
  rotate?: number;
  scale?: number;
  scaleX?: number;
  scaleY?: number;
  opacity?: number;
  /** How much of a stroke is drawn, from 0 to 1. */
  drawn?: number;
  /** A path's data. */
  shape?: string;
}

/** Poses by the `data-part` of a layer or of a piece of a drawing. */
export type Poses = Record<string, Pose>;

export interface Artwork {
  /** From bottom to top. */
  layers: Layer[];
  posesAt: (elapsedMs: number) => Poses;
  /** What is shown instead of the motion when the system asks for reduced motion. */
  still?: Poses;
}
