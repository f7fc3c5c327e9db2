// `npm run traditional`: writes the catalogue's Traditional Chinese from its Simplified Chinese.
import { readFileSync, writeFileSync } from "node:fs";
import { toTraditional } from "../common/catalogue/to-traditional.ts";

const file = (language: string) => new URL(`../common/catalogue/${language}.json`, import.meta.url);

writeFileSync(file("zh-Hant"), toTraditional(readFileSync(file("zh"), "utf8")));
