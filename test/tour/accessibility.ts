import axe from "axe-core";
import type { Page } from "playwright-core";

const OPTIONS: axe.RunOptions = {
  runOnly: ["wcag2a", "wcag2aa", "wcag21a", "wcag21aa", "wcag22aa"],
  // axe-core still counts this one among its experiments.
  rules: { "label-content-name-mismatch": { enabled: true } },
  resultTypes: ["violations"],
  // Frames show the user's own files.
  iframes: false,
};

/** Meanwhile whatever pulses stands at its faintest, and whatever appears is there. */
const CHECK = `(async () => {
  const pulses = [];
  for (const animation of document.getAnimations()) {
    const { duration, iterations } = animation.effect.getComputedTiming();
    if (iterations !== Infinity) animation.finish();
    else {
      animation.pause();
      animation.currentTime = duration / 2;
      pulses.push(animation);
    }
  }
  const results = await axe.run(document, ${JSON.stringify(OPTIONS)});
  for (const pulse of pulses) pulse.play();
  return results;
})()`;

/** What axe-core finds in the page as it stands: a line for each element. */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  if (!(await page.evaluate<boolean>(`"axe" in window`))) await page.evaluate(axe.source);
  const { violations } = await page.evaluate<axe.AxeResults>(CHECK);
  return violations.flatMap(({ id, nodes }) =>
    nodes.map(({ html, any, all, none }) => {
      const reasons = [...any, ...all, ...none].map(({ message }) => message);
      return `${id}: ${reasons.join("; ")}: ${html}`;
    }),
  );
}
