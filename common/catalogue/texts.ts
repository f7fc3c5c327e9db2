import agent from "./agent.json" with { type: "json" };
import common from "./common.json" with { type: "json" };
import composer from "./composer.json" with { type: "json" };
import main from "./main.json" with { type: "json" };
import model from "./model.json" with { type: "json" };
import settings from "./settings.json" with { type: "json" };
import sidebar from "./sidebar.json" with { type: "json" };
import states from "./states.json" with { type: "json" };
import ui from "./ui.json" with { type: "json" };
import update from "./update.json" with { type: "json" };
import upload from "./upload.json" with { type: "json" };
import workspace from "./workspace.json" with { type: "json" };
import dictionary from "./dictionary.json" with { type: "json" };
import graph from "./graph.json" with { type: "json" };
import type { DesktopLocale } from "./languages.ts";

// Each file holds one namespace in Chinese and English; `npm run traditional` adds the third form.
const texts = {
  common,
  settings,
  agent,
  model,
  upload,
  composer,
  sidebar,
  workspace,
  states,
  update,
  ui,
  dictionary,
  graph,
  main,
};

type Namespace = keyof typeof texts;
type Texts = { [Name in Namespace]: (typeof texts)[Name]["zh"] };

/** The window's namespaces; the host reads `main`. */
export const NAMESPACES = Object.keys(texts) as Namespace[];

function inLanguage(locale: DesktopLocale): Texts {
  return Object.fromEntries(NAMESPACES.map((name) => [name, texts[name][locale]])) as Texts;
}

/** Every text of the interface: by language, namespace and key. Chinese is the reference. */
export const resources: Record<DesktopLocale, Texts> = {
  zh: inLanguage("zh"),
  "zh-Hant": inLanguage("zh-Hant"),
  en: inLanguage("en"),
};
