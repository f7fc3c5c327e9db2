/** The least time between two frames, in ms: 30 a second, with some slack for the display's own beat. */
const FRAME_MS = 1000 / 30 - 1;
/** How long the clock sleeps after a frame, in ms, so that the browser skips the frames in between. */
const SLEEP_MS = 31;

type Draw = (now: number) => void;

const pictures = new Set<Draw>();
let lastFrame = -Infinity;
let cancel: (() => void) | undefined;

function askForFrame(): void {
  const request = requestAnimationFrame(frame);
  cancel = () => cancelAnimationFrame(request);
}

function frame(now: number): void {
  if (now - lastFrame < FRAME_MS) {
    askForFrame();
    return;
  }
  lastFrame = now;
  const timer = setTimeout(askForFrame, SLEEP_MS);
  cancel = () => clearTimeout(timer);
  for (const draw of pictures) draw(now);
}

function runOrRest(): void {
  if (pictures.size && !document.hidden) {
    if (!cancel) askForFrame();
  } else {
    cancel?.();
    cancel = undefined;
    lastFrame = -Infinity;
  }
}

/**
 * The one clock of all pictures. Calls `draw` with each frame's timestamp while the window is in
 * sight, until the returned function is called.
 */
export function followClock(draw: Draw): () => void {
  pictures.add(draw);
  document.addEventListener("visibilitychange", runOrRest);
  runOrRest();
  return () => {
    pictures.delete(draw);
    if (!pictures.size) document.removeEventListener("visibilitychange", runOrRest);
    runOrRest();
  };
}
