/*
 * Describes two pictures as SVG source and turns such a source into real image bytes on request.
 * Each record carries the drawing, a text of what a model sees in it, and the answer expected from
 * that text. The quotes in the answer come from the text and not from the drawing, so the wording
 * has to agree across the three. Nothing is rendered when the module loads: pictureOf does that
 * when it is called with a record.
 */
import sharp from "sharp";
import { event, fact, happenedTo, org, relation } from "./answers.ts";
import { daysBack, inChinese, type LifeRecord } from "./record.ts";

/** The bytes of a picture, in the format that its file name tells. */
export function pictureOf({ file, svg }: { file: string; svg: string }): Promise<Buffer> {
  // Buffer.from encodes the source as UTF-8, which the Chinese lettering of the poster needs, and
  // sharp recognises the SVG from its bytes. The test on the name is case-sensitive and has JPEG
  // as its fallback: "市集海报.png" gives a PNG, "Kiln whiteboard.jpg" a JPEG, and a name in ".PNG"
  // would give a JPEG too. JPEG has no transparency, so a drawing meant for it needs a background
  // of its own, such as the whiteboard's first rectangle.
  return sharp(Buffer.from(svg))
    .toFormat(file.endsWith(".png") ? "png" : "jpeg")
    .toBuffer();
}

/**
 * Draws a cup with its rim at y 620 and its left edge at x. The steps after the first point are
 * relative, so x moves the whole shape. The sides mirror each other: 180 across the rim, in by 62
 * to the foot, 56 along it, and 62 back out to the start. With x at 90, 310 and 530 the cups stand
 * 40 apart and reach from 90 to 710, which centres the row on the 800 wide poster. As a const, it
 * must stand before PICTURES, which calls it while loading.
 */
const cup = (x: number, colour: string) =>
  `<path d="M${x} 620h180q-8 150-62 165v18h-56v-18q-54-15-62-165z" fill="${colour}"/>`;

/**
 * The lettering of each drawing is repeated in "shows", so a new wording belongs in both, and in
 * the quotes. The poster's opening day, 12 days back, appears in the drawing, the text, the quote
 * and the event; the market record in told-chinese.ts sets its stall on the same day and has to
 * move with it. The poster was saved 33 days back, so the opening then lay 21 days ahead.
 */
export const PICTURES = [
  {
    key: "whiteboard",
    daysAgo: 400,
    file: "Kiln whiteboard.jpg",
    svg: `<svg xmlns="http://www.w3.org/2000/svg" width="1400" height="900" font-family="sans-serif">
      <rect width="1400" height="900" fill="#8d8478"/>
      <rect x="40" y="40" width="1320" height="820" rx="12" fill="#f4f4ef"/>
      <text x="110" y="150" font-size="58" fill="#223">Firing 14</text>
      <path d="M130 220v500h1130" fill="none" stroke="#445" stroke-width="5"/>
      <path d="M130 710L380 560L480 535L760 360L980 250h90L1250 600" fill="none" stroke="#c4402f" stroke-width="8" stroke-linejoin="round"/>
      <text x="420" y="320" font-size="36" fill="#24559c">reduce from 950 C</text>
      <text x="880" y="220" font-size="36" fill="#24559c">hold 20 min</text>
      <text x="130" y="800" font-size="36" fill="#223">bottom shelf 30 C cooler, so cups go on top</text>
    </svg>`,
    shows: `A photo of a whiteboard with a firing curve.

Firing 14
- reduce from 950 C
- hold 20 min
- bottom shelf 30 C cooler, so cups go on top

A red line climbs, stays level at its peak and falls.`,
    reading: {
      title: "The curve of firing 14",
      summary:
        "The curve of firing 14: reduction from 950 C, a hold of 20 minutes, and a cool bottom shelf.",
      tags: ["Firing"],
      assets: [
        fact(
          "reduction",
          "Reduce from 950 C",
          "The kiln is put into reduction from 950 C and held for 20 min at the peak.",
          "reduce from 950 C",
          { kind: "method" },
        ),
        fact(
          "cl_shelf",
          "Bottom shelf is cooler",
          "The kiln's bottom shelf is 30 C cooler.",
          "bottom shelf 30 C cooler",
        ),
        fact("top", "Cups go on top", "Cups are fired at the top of the kiln.", "cups go on top", {
          kind: "method",
        }),
      ],
      edges: [
        relation("top", "derived_from", "cl_shelf", "bottom shelf 30 C cooler, so cups go on top"),
      ],
    },
  },
  {
    key: "poster",
    daysAgo: 33,
    file: "市集海报.png",
    svg: `<svg xmlns="http://www.w3.org/2000/svg" width="800" height="1100" font-family="serif" text-anchor="middle">
      <rect width="800" height="1100" fill="#f1e9d8"/>
      <circle cx="400" cy="660" r="250" fill="#e2b979"/>
      <text x="400" y="200" font-size="96" fill="#27423c">运河手作市集</text>
      <text x="400" y="300" font-size="42" fill="#27423c">${inChinese(12)}开市</text>
      ${cup(90, "#7fa99b")}${cup(310, "#27423c")}${cup(530, "#a9c6c0")}
      <text x="400" y="1010" font-size="38" fill="#27423c">摊位费每天 150 元 · 桥西手作会主办</text>
    </svg>`,
    shows: `一张市集的海报。

运河手作市集
${inChinese(12)}开市
摊位费每天 150 元 · 桥西手作会主办

米色的底上有一轮黄色的圆，前面并排放着三只青色的杯子。`,
    reading: {
      title: "运河手作市集的海报",
      summary: "桥西手作会主办的运河手作市集，摊位费每天 150 元。",
      tags: ["Selling"],
      assets: [
        org("ent_qiaoxi", "桥西手作会", "运河手作市集的主办方。", "桥西手作会主办"),
        fact(
          "cl_fee",
          "摊位费 150 元",
          "运河手作市集的摊位费是每天 150 元。",
          "摊位费每天 150 元",
          { aboutRefs: ["ent_qiaoxi"] },
        ),
      ],
      memory_events: [
        event(daysBack(12), "运河手作市集开市", `${inChinese(12)}开市`, happenedTo("ent_qiaoxi")),
      ],
    },
  },
] as const satisfies LifeRecord[];
