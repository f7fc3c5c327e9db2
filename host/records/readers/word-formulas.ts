/** The marks that are written around the parts of a formula, where it differs from running text. */
const BOUNDS: Partial<Record<string, [string, string]>> = {
  num: ["(", ")"],
  den: ["/(", ")"],
  sup: ["^(", ")"],
  sub: ["_(", ")"],
  rad: ["√(", ")"],
  d: ["(", ")"],
  mr: ["", "; "],
};

/** The formulas in the XML of a Word document as runs of text: "x^(2)". The converter would leave them out. */
export function formulasToRuns(xml: string): string {
  return xml.replace(/<m:(oMathPara|oMath)[ >].*?<\/m:\1>/gs, (formula) =>
    formula
      .replace(/<m:naryPr>.*?<\/m:naryPr>/gs, (all) =>
        run(/<m:chr m:val="(.)"/u.exec(all)?.[1] ?? "∫"),
      )
      .replace(/<m:(\w+Pr)(?:\/>|[ >].*?<\/m:\1>)/gs, "")
      .replace(/<(\/?)m:(\w+)([^>]*)>/g, (_, closing: string, name: string, rest: string) => {
        const text = BOUNDS[name]?.[closing ? 1 : 0];
        const tag = `<${closing}w:${name === "r" || name === "t" ? name : "smartTag"}${rest}>`;
        return text && !rest.endsWith("/") ? (closing ? run(text) + tag : tag + run(text)) : tag;
      }),
  );
}

const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
