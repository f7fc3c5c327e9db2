import type { DesktopLocale } from "./languages.ts";

/** Every text of the interface in one language, by namespace and key. Chinese is the reference. */
export type Texts = typeof import("./zh.json", { with: { type: "json" } });

// `npm run traditional` writes the third file from the first.
const files = {
  zh: () => import("./zh.json", { with: { type: "json" } }),
  en: () => import("./en.json", { with: { type: "json" } }),
  "zh-Hant": () => import("./zh-Hant.json", { with: { type: "json" } }),
};

/** The texts of one language; nobody loads the others until the user chooses them. */
export async function loadTexts(locale: DesktopLocale): Promise<Texts> {
  return (await files[locale]()).default as Texts;
}
