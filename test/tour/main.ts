// Takes pictures of the screens. Words choose among them: `npm run tour -- chat dark en` takes the
// screens called "chat" or "chat-…", in the dark theme, in English, in both sizes.
import { browserWithFonts } from "../browser.ts";
import { openSample } from "../sample/index.ts";
import { SCREENS } from "./screens.ts";
import { LOOKS, tour } from "./tour.ts";

const FOLDER = "dist/tour";

const words = process.argv.slice(2);
const isCalled = (name: string, word: string) => name === word || name.startsWith(`${word}-`);

/** The names that a word asks for; all of them when no word does. */
function chosen<Name extends string>(names: readonly Name[]): readonly Name[] {
  const asked = names.filter((name) => words.some((word) => isCalled(name, word)));
  return asked.length > 0 ? asked : names;
}

const known = [...Object.keys(SCREENS), ...Object.values(LOOKS).flat()];
const unknown = words.find((word) => !known.some((name) => isCalled(name, word)));
if (unknown) {
  console.error(`There is no "${unknown}". There are: ${known.join(", ")}`);
  process.exit(1);
}

const names = chosen(Object.keys(SCREENS));
const screens = Object.fromEntries(names.map((name) => [name, SCREENS[name]!]));
const looks = {
  languages: chosen(LOOKS.languages),
  themes: chosen(LOOKS.themes),
  sizes: chosen(LOOKS.sizes),
};

await using sample = await openSample({
  hasSentenceModel: true,
  env: { KESTRILON_BROWSER: browserWithFonts() },
});
const report = await tour(sample, screens, looks, FOLDER);
console.log(`Pictures of ${names.join(", ")}: ${FOLDER}/SCREEN-LANGUAGE-THEME-SIZE.png`);
console.log(report.join("\n") || "Nothing went wrong.");
process.exitCode = report.length > 0 ? 1 : 0;
