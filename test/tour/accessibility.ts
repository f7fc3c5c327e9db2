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

/**
 * Endless animations are held in their middle, where what pulses is faintest, and all others are finished.
 * A button that an open panel covers in part may be too small to press: closing the panel uncovers it.
 */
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
  const { violations } = await axe.run(document, ${JSON.stringify(OPTIONS)});
  for (const pulse of pulses) pulse.play();

  const isInPanel = ({ target }) => document.querySelector(target[0])?.closest("[role=dialog]");
  const isUnderPanel = (node) =>
    !isInPanel(node) &&
    node.any.some(
      ({ data, relatedNodes }) =>
        data?.messageKey === "partiallyObscured" && relatedNodes.every(isInPanel),
    );
  return violations.flatMap(({ id, nodes }) =>
    nodes
      .filter((node) => !isUnderPanel(node))
      .map(({ html, any, all, none }) => {
        const reasons = [...any, ...all, ...none].map(({ message }) => message);
        return id + ": " + reasons.join("; ") + ": " + html;
      }),
  );
})()`;

/** What axe-core finds in the page as it stands: a line for each element. */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  if (!(await page.evaluate<boolean>(`"axe" in window`))) await page.evaluate(axe.source);
  return page.evaluate<string[]>(CHECK);
}
