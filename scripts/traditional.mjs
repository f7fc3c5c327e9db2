// `npm run traditional`: writes the catalogue's Traditional Chinese from its Simplified Chinese:
// character forms of the Taiwan standard, chosen by the surrounding word, the vocabulary unchanged.
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { Converter } from "opencc-js/cn2t";

const convert = Converter({ from: "cn", to: "tw" });
const catalogue = new URL("../common/catalogue/", import.meta.url);

for (const name of readdirSync(catalogue).filter((file) => file.endsWith(".json"))) {
  const file = new URL(name, catalogue);
  const { zh, en } = JSON.parse(readFileSync(file, "utf8"));
  // Keys are Latin and come out as they went in.
  const texts = { zh, en, "zh-Hant": JSON.parse(convert(JSON.stringify(zh))) };
  writeFileSync(file, `${JSON.stringify(texts, null, 2)}\n`);
}
