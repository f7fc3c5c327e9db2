import { expect, test } from "vitest";
import { locateQuote, resolveEvidenceLevel } from "../index.ts";

const RAIN =
  "雨停之后我们沿着河岸走了很久，他说明年春天要把老房子卖掉，搬到南方靠海的小城去住。我没有接话。";

/** Chunks without their ids; what the location found, with the ids given back as positions. */
function locate(chunks: string[], quote: string) {
  const { status, parts, fuzzy } = locateQuote(
    chunks.map((content, index) => ({ chunkId: String(index), content })),
    quote,
  );
  for (const { chunkId, span, quote } of parts) {
    expect(chunks[Number(chunkId)]!.slice(...span)).toBe(quote);
  }
  return { status, fuzzy, quotes: parts.map((part) => [part.chunkId, part.quote]) };
}

test.each<[string, string[], string, [string, string][]]>([
  ["word for word", ["买了👨‍👩‍👧𠮷野家的票"], "👨‍👩‍👧𠮷野家", [["0", "👨‍👩‍👧𠮷野家"]]],
  [
    "in other letter case, width and markup",
    ["😀 the **SQLite\n  Ｆile** is 𠮷 safe"],
    "`sqlite` FILE is 𠮷",
    [["0", "SQLite\n  Ｆile** is 𠮷"]],
  ],
  ["that ends at a character with marks", ["le cafe\u0301 noir"], "CAFÉ", [["0", "cafe\u0301"]]],
  [
    "across two neighbours",
    ["x", "We met in **May", "** and parted", "y"],
    "met in May and",
    [
      ["1", "met in **May"],
      ["2", "** and"],
    ],
  ],
  [
    "where it was said, not in the conversation's title",
    [
      "会话「Ben borrowed the car ag…」开始于 2026-12-27 15:34\n\n",
      "我: Ben borrowed the car again",
    ],
    "Ben borrowed the car",
    [["1", "Ben borrowed the car"]],
  ],
  [
    "of the title alone",
    ["会话「Ben」开始于 2026-12-27", "我: hi"],
    "2026-12-27",
    [["0", "2026-12-27"]],
  ],
])("finds a quote %s", (_, chunks, quote, quotes) => {
  expect(locate(chunks, quote)).toEqual({ status: "matched", fuzzy: false, quotes });
});

test.each<[string, string[], string, [string, string][]]>([
  [
    "with other punctuation",
    [RAIN],
    "“他说，明年春天要把老房子卖掉——搬到南方靠海的小城去住！”",
    [["0", "他说明年春天要把老房子卖掉，搬到南方靠海的小城去住"]],
  ],
  [
    "with some characters changed",
    [RAIN],
    "他说明年夏天要把老屋子卖掉搬到南方临海的小城去住",
    [["0", "他说明年春天要把老房子卖掉，搬到南方靠海的小城去住"]],
  ],
  [
    "with a sentence left out in the middle",
    [RAIN],
    "雨停之后我们沿着河岸走了很久。搬到南方靠海的小城去住。",
    [["0", RAIN.slice(0, RAIN.indexOf("。"))]],
  ],
  [
    "across two neighbours",
    [RAIN.slice(0, 20), RAIN.slice(20)],
    "他说，明年春天要把老房子卖掉，搬到南方靠海的小城去住",
    [
      ["0", RAIN.slice(15, 20)],
      ["1", RAIN.slice(20, RAIN.indexOf("。"))],
    ],
  ],
])("finds a reworded quote %s", (_, chunks, quote, quotes) => {
  expect(locate(chunks, quote)).toEqual({ status: "matched", fuzzy: true, quotes });
});

test("an exact place across two chunks comes before a reworded one in a single chunk", () => {
  const chunks = ["明年春天要把老屋子卖掉的。", "明年春天要把", "老房子卖掉的。"];
  expect(locate(chunks, "明年春天要把老房子卖掉的")).toMatchObject({
    fuzzy: false,
    quotes: [
      ["1", "明年春天要把"],
      ["2", "老房子卖掉的"],
    ],
  });
});

test.each<[string, string[], string, string]>([
  ["twice in one chunk", ["aba"], "a", "ambiguous"],
  ["once in each of two chunks", ["一句话", "又一句话"], "一句话", "ambiguous"],
  [
    "twice, reworded",
    [`${RAIN}${"隔了一年".repeat(40)}${RAIN}`],
    RAIN.replaceAll("，", "；").replace("老房子", "老屋子"),
    "ambiguous",
  ],
  ["within one character", ["ﬁne"], "f", "unmatched"],
  ["over three chunks", ["一二三", "四五六", "七八九"], "三四五六七", "unmatched"],
  ["too short to be reworded", ["他说明年春天"], "他说明年秋天", "unmatched"],
  [
    "in parts too far apart",
    [RAIN.replace("，他", `${"远".repeat(130)}他`)],
    RAIN.replaceAll("，", "；"),
    "unmatched",
  ],
  ["nowhere", [], "一句话", "unmatched"],
  ["without words", ["一句话"], " *` ", "unmatched"],
])("a quote that stands %s has no place", (_, chunks, quote, status) => {
  expect(locate(chunks, quote)).toEqual({ status, fuzzy: false, quotes: [] });
});

test("a quote too long to be reworded is only found as it is", () => {
  const long = Array.from({ length: 700 }, (_, i) => String.fromCodePoint(0x4e00 + i * 7)).join("");
  expect(locate([`前${long}后`], long).status).toBe("matched");
  expect(locate([`前${long}后`], long.replace(long[350]!, "某")).status).toBe("unmatched");
  expect(locate([`前${long}后`], long.slice(0, 500).replace(long[350]!, "某")).fuzzy).toBe(true);
});

test.each([
  ["direct", ["matched", "matched"], false, "direct"],
  ["direct", ["matched"], true, "inferred"],
  ["direct", ["matched", "unmatched"], false, "ambiguous"],
  ["inferred", ["matched", "unmatched"], false, "inferred"],
  ["inferred", ["ambiguous"], false, "ambiguous"],
  ["direct", [], false, "ambiguous"],
  ["ambiguous", ["matched"], false, "ambiguous"],
] as const)("claimed %s with %j (reworded: %s) is %s", (claimed, statuses, fuzzy, level) => {
  expect(resolveEvidenceLevel(claimed, statuses, fuzzy)).toBe(level);
});
