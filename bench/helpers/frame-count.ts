import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";

/** Counts the frames that a page asks for, and those in which it changes an element or clears a canvas. */
const COUNTER = `{
  window.counts = { asked: 0, drawn: 0 };
  const ask = requestAnimationFrame;
  const changes = new MutationObserver(() => {});
  changes.observe(document, { subtree: true, attributes: true, childList: true });
  let isCleared = false;
  const { clearRect } = CanvasRenderingContext2D.prototype;
  CanvasRenderingContext2D.prototype.clearRect = function (...box) {
    isCleared = true;
    clearRect.apply(this, box);
  };
  window.requestAnimationFrame = (draw) => {
    counts.asked++;
    return ask((now) => {
      draw(now);
      if (changes.takeRecords().length || isCleared) counts.drawn++;
      isCleared = false;
    });
  };
}`;

/** A page that is driven over DevTools never becomes hidden, so it is only told that it is. */
export const setHidden = (page: Page, isHidden: boolean) =>
  page.evaluate(`{
    Object.defineProperty(document, "hidden", { value: ${isHidden}, configurable: true });
    document.dispatchEvent(new Event("visibilitychange"));
  }`);

/** Gives the way to print a page's frames a second, and the share of a core that the whole browser takes meanwhile. */
export async function countFrames(page: Page, seconds: number) {
  await page.evaluate(COUNTER);
  const browser = await page.context().browser()!.newBrowserCDPSession();
  async function processorSeconds(): Promise<number> {
    const { processInfo } = await browser.send("SystemInfo.getProcessInfo");
    return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
  }
  return async (what: string): Promise<void> => {
    await wait(2000); // Until the last change has settled.
    await page.evaluate("counts = { asked: 0, drawn: 0 }");
    const before = await processorSeconds();
    await wait(seconds * 1000);
    const { asked, drawn } = await page.evaluate<{ asked: number; drawn: number }>("counts");
    const share = (100 * ((await processorSeconds()) - before)) / seconds;
    console.log(
      `${what}: ${(asked / seconds).toFixed(1)} frames asked for and ${(drawn / seconds).toFixed(1)} drawn a second, ${share.toFixed(0)} % of a core`,
    );
  };
}
