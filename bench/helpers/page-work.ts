import type { Page } from "playwright-core";

/** Keeps the time from each frame to the next, by the clock. */
const FRAME_CLOCK = `{
  const frames = [];
  let last = 0;
  requestAnimationFrame(function frame(now) {
    if (last) frames.push(now - last);
    last = now;
    requestAnimationFrame(frame);
  });
  window.takeFrames = () => frames.splice(0);
}`;

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  args: { name?: string };
  /** Microseconds that the processor spent on it, whatever else the computer does. */
  tdur?: number;
}

/** Gives the way to print what a page's thread does during some work: its longest piece, and the slow frames. */
export async function watchPage(page: Page) {
  const devTools = await page.context().newCDPSession(page);
  await page.addInitScript(FRAME_CLOCK);
  await page.evaluate(FRAME_CLOCK);

  return async (what: string, work: () => Promise<unknown>): Promise<void> => {
    const events: TraceEvent[] = [];
    const collect = ({ value }: { value: object[] }) => events.push(...(value as TraceEvent[]));
    devTools.on("Tracing.dataCollected", collect);
    const traceConfig = { includedCategories: ["toplevel"] };
    await devTools.send("Tracing.start", { transferMode: "ReportEvents", traceConfig });
    await page.evaluate("takeFrames()");
    const start = performance.now();
    await work();
    const ms = (performance.now() - start).toFixed(0);
    const frames = await page.evaluate<number[]>("takeFrames()");
    const complete = new Promise((resolve) => devTools.once("Tracing.tracingComplete", resolve));
    await devTools.send("Tracing.end");
    await complete;
    devTools.off("Tracing.dataCollected", collect);

    const pages = events.filter(({ args }) => args.name === "CrRendererMain");
    const longest = events
      .filter(({ pid, tid }) => pages.some((main) => pid === main.pid && tid === main.tid))
      .reduce((most, { tdur = 0 }) => Math.max(most, tdur / 1000), 0);
    const slow = frames.filter((frame) => frame > 50).length;
    console.log(
      `${what}: ${ms} ms, at most ${longest.toFixed(0)} ms of work at once; ${frames.length} frames, ${slow} above 50 ms`,
    );
  };
}
