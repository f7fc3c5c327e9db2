import { expect, test } from "vitest";
import { citationNumbers, linkEvidenceMarks, transformCitationMarks } from "#window/markdown";

const page = "web:https://tea.example/longjing";
const webLinks = new Map([
  ["https://tea.example/longjing", page],
  ["ref:turn0", page],
  ["https://tea.example/pu_(er)", "web:pu"],
]);
const shown = (text: string) => transformCitationMarks(text, (id) => `<${id}>`, webLinks);

const cite = (...ids: string[]) => `\uE200cite${ids.map((id) => `\uE202${id}`).join("")}\uE201`;

test.each([
  ["a mark", "Eighty degrees [[ev:ev_1-a]].", "Eighty degrees <ev_1-a>."],
  ["right after an exclamation mark", "Great![[ev:a]]", "Great!<a>"],
  ["escaped", String.raw`\[[ev:a]] \\[[ev:b]]`, String.raw`\[[ev:a]] \\<b>`],
  ["not a mark", "[[ev:a.b]] [[ev:]] [[ev:a", "[[ev:a.b]] [[ev:]] [[ev:a"],
  ["in a code span", "`[[ev:a]]` [[ev:b]]", "`[[ev:a]]` <b>"],
  ["in a code span over lines", "``a ` \n[[ev:a]]`` [[ev:b]]", "``a ` \n[[ev:a]]`` <b>"],
  [
    "a lone backtick hides nothing",
    "The ` key [[ev:a]]\n\nand ` [[ev:b]]",
    "The ` key <a>\n\nand ` <b>",
  ],
  ["nor does one in each list item", "- a ` [[ev:a]]\n- b ` c", "- a ` <a>\n- b ` c"],
  [
    "in a fence",
    "````md\n[[ev:a]]\n```\n[[ev:b]]\n````\n[[ev:c]]",
    "````md\n[[ev:a]]\n```\n[[ev:b]]\n````\n<c>",
  ],
  ["in a fence with words behind its end", "~~~\n~~~ x\n[[ev:a]]", "~~~\n~~~ x\n[[ev:a]]"],
  [
    "indented code",
    "Like so:\n\n    x [[ev:a]]\n\n    y [[ev:b]]\nz [[ev:c]]",
    "Like so:\n\n    x [[ev:a]]\n\n    y [[ev:b]]\nz <c>",
  ],
  ["a paragraph that goes on indented", "Tea\n    [[ev:a]]", "Tea\n    <a>"],
  [
    "nested lists",
    "- tea\n    - green [[ev:a]]\n\n    more [[ev:b]]\n",
    "- tea\n    - green <a>\n\n    more <b>\n",
  ],
  [
    "a fence in a list",
    "- tea\n\n    ```\n    [[ev:a]]\n    ```\n",
    "- tea\n\n    ```\n    [[ev:a]]\n    ```\n",
  ],
  [
    "a fence on a list item's first line",
    "- ```\n  [[ev:a]]\n  ```\n\nSo [[ev:b]]",
    "- ```\n  [[ev:a]]\n  ```\n\nSo <b>",
  ],
  ["a fence in a quote", "> ~~~\n> [[ev:a]]\n\nSo [[ev:b]]", "> ~~~\n> [[ev:a]]\n\nSo <b>"],
  ["code after a list", "- tea\n\nSo:\n\n    [[ev:a]]", "- tea\n\nSo:\n\n    [[ev:a]]"],
  ["cite markers", `Hot ${cite("turn0", "turn9")}`, `Hot <${page}><web-ref:turn9>`],
  [
    "a link to a known page",
    '[Tea](https://tea.example/longjing "t") hot',
    `[Tea](https://tea.example/longjing "t")<${page}> hot`,
  ],
  [
    "a known page with brackets",
    "[Pu](<https://tea.example/pu_(er)>)",
    "[Pu](<https://tea.example/pu_(er)>)<web:pu>",
  ],
  [
    "an image or another page",
    "![Tea](https://tea.example/longjing) [x](https://x.example)",
    "![Tea](https://tea.example/longjing) [x](https://x.example)",
  ],
])("%s", (_, text, expected) => expect(shown(text)).toBe(expected));

test("citations are numbered over all texts of a turn as they first appear", () => {
  const texts = ["[[ev:b]] [[ev:a]]", "`[[ev:x]]` [[ev:a]] [[ev:c]]"];
  expect([...citationNumbers(texts)]).toEqual([
    ["b", 1],
    ["a", 2],
    ["c", 3],
  ]);
});

test("outside a turn no mark is left", () => {
  expect(linkEvidenceMarks(`Hot[[ev:a]]${cite("turn0")}.`, false)).toBe("Hot.");
});

test("a hostile line ends before the test's time does", () => {
  const line = "[".repeat(1_000_000);
  expect(shown(line)).toBe(line);
});

test("citations are counted behind quotes that are nested too deep to be read", () => {
  const text = `${"> ".repeat(20_000)}end\n\n\`code\` [[ev:a]]`;
  expect([...citationNumbers([text])]).toEqual([["a", 1]]);
});
