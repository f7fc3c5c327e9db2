// `npm run traditional`: writes the catalogue's Traditional Chinese from its Simplified Chinese:
// character forms of the Taiwan standard, chosen by the surrounding word, the vocabulary unchanged.
import { readFileSync, writeFileSync } from "node:fs";
import { Converter } from "opencc-js/cn2t";

const convert = Converter({ from: "cn", to: "tw" });
const file = (language) => new URL(`../common/catalogue/${language}.json`, import.meta.url);

// Keys are Latin and come out as they went in.
writeFileSync(file("zh-Hant"), convert(readFileSync(file("zh"), "utf8")));
