import { join } from "node:path";
import { loadAllTexts, type DesktopLocale } from "#catalogue";
import { isObject, messageOf } from "#text";
import type { Sample } from "../sample/index.ts";
import { accessibilityFaults } from "./accessibility.ts";
import type { Way } from "./screens.ts";
import { watch } from "./watch.ts";

const resources = await loadAllTexts();

const SIZES = { usual: { width: 1440, height: 900 }, small: { width: 1120, height: 720 } };

/** How long a way may wait for what it wants to press. */
const PATIENCE_MS = 20_000;

/** How often a picture is taken before it is reported as still loading. */
const ATTEMPTS = 2;

export const LOOKS = {
  languages: ["en", "zh"],
  themes: ["light", "dark"],
  sizes: ["usual", "small"],
} as const;

/** A screen's picture is taken in every combination of these. */
export type Looks = { [Name in keyof typeof LOOKS]: readonly (typeof LOOKS)[Name][number][] };

/** The text of a key, written as "namespace:group.name". */
function textOf(key: string, language: DesktopLocale): string {
  const text = key
    .split(/[:.]/)
    .reduce<unknown>((texts, name) => isObject(texts) && texts[name], resources[language]);
  if (typeof text !== "string") throw new Error(`The catalogue has no text ${key}`);
  return text;
}

/** Writes the pictures of screens into a folder, and returns a line for everything that went wrong. */
export async function tour(
  sample: Sample,
  screens: Record<string, Way>,
  { languages, themes, sizes }: Looks,
  folder: string,
): Promise<string[]> {
  const { page } = sample;
  page.setDefaultTimeout(PATIENCE_MS);
  const watcher = watch(page);
  const report: string[] = [];

  /** Takes it again when something was loading before or after: either may be in the picture. */
  async function takePicture(name: string): Promise<void> {
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      await watcher.rest();
      const wasLoading = await watcher.isLoading();
      await page.screenshot({ path: join(folder, `${name}.png`), animations: "disabled" });
      if (!wasLoading && !(await watcher.isLoading())) return;
    }
    report.push(`${name}: still loading`);
  }

  async function takePictures(name: string): Promise<void> {
    for (const size of sizes) {
      await page.setViewportSize(SIZES[size]);
      for (const theme of themes) {
        await page.emulateMedia({ colorScheme: theme });
        await takePicture(`${name}-${theme}-${size}`);
        for (const fault of await accessibilityFaults(page))
          report.push(`${name}-${theme}-${size}: ${fault}`);
      }
    }
  }

  for (const language of languages) {
    await page.evaluate(`kestrilon.setLocale("${language}")`);
    for (const [screen, way] of Object.entries(screens)) {
      const name = `${screen}-${language}`;
      await page.setViewportSize(SIZES[sizes[0]!]);
      await way(sample, (key) => textOf(key, language)).catch((error: unknown) => {
        report.push(`${name}: not reached: ${messageOf(error)}`);
      });
      await takePictures(name);
      for (const fault of await watcher.takeFaults()) report.push(`${name}: ${fault}`);
    }
  }
  return report;
}
