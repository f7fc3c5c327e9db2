import type { Artwork, Layer, Pose, Poses } from "./artwork.ts";

/** The two control points of each easing's cubic Bézier curve. */
const CURVES = {
  linear: [0, 0, 1, 1],
  in: [0.42, 0, 1, 1],
  out: [0, 0, 0.58, 1],
  inOut: [0.42, 0, 0.58, 1],
  backOut: [0.33, 1.53, 0.69, 0.99],
} as const;
type Ease = keyof typeof CURVES;

/** An endless cycle. Lengths of time are in seconds. */
interface Timing {
  duration: number;
  /** Waited once, before the first cycle. */
  delay?: number;
  /** Waited after every cycle, on the last keyframe. */
  pause?: number;
  /** Each keyframe's fraction of the cycle; evenly spread when absent. */
  times?: number[];
  /** One curve for all segments, or one for each. */
  ease: Ease | Ease[];
}

const NUMBERS = ["x", "y", "rotate", "scale", "scaleX", "scaleY", "opacity", "drawn"] as const;

/** A part's keyframes with their timing, and its pose under reduced motion (its rest when absent). */
export type Motion = Timing & { [Name in keyof Pose]?: NonNullable<Pose[Name]>[] } & {
  still?: Pose;
};

export function loop(duration: number, delay = 0): Timing {
  return { duration, delay, ease: "inOut" };
}

const bezier = (first: number, second: number, t: number) =>
  3 * (1 - t) ** 2 * t * first + 3 * (1 - t) * t ** 2 * second + t ** 3;

function eased(ease: Ease, progress: number): number {
  if (progress <= 0 || progress >= 1) return progress <= 0 ? 0 : 1;
  const [x1, y1, x2, y2] = CURVES[ease];
  let t = 0.5;
  for (let step = 0.25; step > 1e-6; step /= 2) t += bezier(x1, x2, t) < progress ? step : -step;
  return bezier(y1, y2, t);
}

/** The two keyframes around a point of the cycle, and the eased share of the way between them. */
function segmentAt<Value>(keyframes: Value[], timing: Timing, progress: number) {
  const times = timing.times ?? keyframes.map((_, index) => index / (keyframes.length - 1));
  const index = times.findLastIndex((time, at) => time <= progress && at < times.length - 1);
  const ease = typeof timing.ease === "string" ? timing.ease : timing.ease[index]!;
  const share = eased(ease, (progress - times[index]!) / (times[index + 1]! - times[index]!));
  return { from: keyframes[index]!, to: keyframes[index + 1]!, share };
}

const mix = (from: number, to: number, share: number) => from + (to - from) * share;

/** Both paths are built of the same commands. */
function mixPaths(from: string, to: string, share: number): string {
  const number = /-?[\d.]+/g;
  const targets = to.match(number) ?? [];
  let index = 0;
  return from.replace(number, (value) => mix(+value, Number(targets[index++]), share).toFixed(1));
}

function poseAt(motion: Motion, elapsedMs: number): Pose {
  const { duration, delay = 0, pause = 0 } = motion;
  const seconds = Math.max(0, elapsedMs / 1000 - delay) % (duration + pause);
  const progress = Math.min(1, seconds / duration);
  const pose: Pose = {};
  for (const name of NUMBERS) {
    const keyframes = motion[name];
    if (!keyframes) continue;
    const { from, to, share } = segmentAt(keyframes, motion, progress);
    pose[name] = mix(from, to, share);
  }
  if (motion.shape) {
    const { from, to, share } = segmentAt(motion.shape, motion, progress);
    pose.shape = mixPaths(from, to, share);
  }
  return pose;
}

/** A scene of the mascot: its layers, and the motion of each part that moves. */
export function scene(layers: Layer[], motions: Record<string, Motion>): Artwork {
  const poses = (poseOf: (motion: Motion) => Pose): Poses =>
    Object.fromEntries(Object.entries(motions).map(([part, motion]) => [part, poseOf(motion)]));
  return {
    layers,
    posesAt: (elapsedMs) => poses((motion) => poseAt(motion, elapsedMs)),
    still: poses((motion) => motion.still ?? {}),
  };
}
