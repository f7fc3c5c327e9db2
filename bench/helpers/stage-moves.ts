// What the measurements of the timeline and of the relations map share.
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";

/** How many animation frames the page asks for in a second. */
export async function framesInASecond(page: Page): Promise<number> {
  await page.evaluate(`{
    window.plainFrame ??= requestAnimationFrame.bind(window);
    window.asked = 0;
    requestAnimationFrame = (draw) => (asked++, plainFrame(draw));
  }`);
  await wait(1000);
  return page.evaluate<number>("asked");
}

/** Drags across the stage to the right, at the pace of a hand. */
export async function dragRight(page: Page, y: number): Promise<void> {
  await page.mouse.move(400, y);
  await page.mouse.down();
  await page.mouse.move(1400, y, { steps: 100 });
  await page.mouse.up();
}
