import { expect, test } from "vitest";
import { readText } from "./file-data.ts";
import { sanitizeDocxHtml } from "./html/sanitize.ts";
import { indentJson } from "./text/indent-json.ts";
import { markdownSlices } from "./text/markdown-slices.ts";
import { isAudioFile, viewerForFile, viewerForSource } from "./viewer-kind.ts";

test.each([
  ["NOTES.MD", null, "markdown"],
  ["data.json", null, "json"],
  ["main.py", null, "text"],
  ["letter.eml", "text/plain", "text"],
  ["talk.bin", " Audio/MP4", "media"],
  ["sums.xlsm", null, "table"],
  [".env", null, "unsupported"],
])("%s of the type %s is shown as %s", (name, mime, viewer) => {
  expect(viewerForFile(name, mime)).toBe(viewer);
});

test("a video with the name of a recording is not played", () => {
  expect([isAudioFile("a.m4a", "video/mp4"), isAudioFile("a.mp4", "audio/mp4")]).toEqual([
    false,
    true,
  ]);
});

test.each([
  [{}, "pdf"],
  [{ originalFilename: "page.htm" }, "body-text"],
  [{ hasOriginal: false }, "body-text"],
  [{ hasOriginal: false, ingestVia: "mcp" }, "body-markdown"],
  [{ docFormat: "conversation_md" }, "conversation"],
  [{ docFormat: "conversation_md", mediaType: "audio", hasOriginal: false }, "media"],
] as const)("a record with %j is shown as %s", (differs, viewer) => {
  const file = { originalFilename: "a.pdf", mime: null, hasOriginal: true, docFormat: null };
  expect(viewerForSource({ ...file, mediaType: "document", ingestVia: "upload", ...differs })).toBe(
    viewer,
  );
});

test.each([
  ["UTF-8", [0xe8, 0x8c, 0xb6, 0xe8, 0x8c, 0xb6], 6, { text: "茶茶", isCut: false }],
  [
    "UTF-8, cut inside a character",
    [0xe8, 0x8c, 0xb6, 0xe8, 0x8c, 0xb6],
    4,
    { text: "茶", isCut: true },
  ],
  ["GB18030, cut inside a character", [0xb2, 0xe8, 0xb2, 0xe8], 3, { text: "茶", isCut: true }],
])("a text in %s is read", async (_, bytes, limit, read) => {
  expect(await readText(new Response(Uint8Array.from(bytes)), limit)).toEqual(read);
});

test("JSON is indented, and says what it said", () => {
  const text = String.raw`{"b":1234567890123456100,"10":[ ],"s":"a, {\"b\": 1}\\","l":[1.0,{}]}`;
  expect(indentJson(text).split("\n")).toEqual([
    "{",
    `  "b": 1234567890123456100,`,
    `  "10": [],`,
    String.raw`  "s": "a, {\"b\": 1}\\",`,
    `  "l": [`,
    "    1.0,",
    "    {}",
    "  ]",
    "}",
  ]);
});

test.each([
  ["broken", `{"a":1,}`],
  ["nested without end", "[".repeat(50_000) + "]".repeat(50_000)],
])("JSON that is %s stays as it is", (_, text) => {
  expect(indentJson(text)).toBe(text);
});

test("Markdown is cut at blank lines outside code, up to a limit", () => {
  const text = `A paragraph.\n\n\`\`\`\n${"code\n\n".repeat(500)}\`\`\`\n\n`.repeat(20);
  const slices = markdownSlices(text);
  expect(slices.map((slice) => slice.text).join("")).toBe(text);
  expect(slices.map((slice) => slice.text.split("```").length)).toEqual(Array(10).fill(5));
  expect(markdownSlices(text, 7000)).toEqual(slices.slice(0, 2));
});

test.each([
  ["a code block", "```sql\n", "select 1;\n\n"],
  ["a table", "| a | b |\n| - | - |\n", "| 1 | 2 |\n"],
  ["a line", "", "x"],
])("%s without end goes on in the next slice", (_, opening, line) => {
  const slices = markdownSlices(opening + line.repeat(30_000 / line.length));
  expect(slices.map(({ text }) => text.startsWith(opening))).toEqual([true, true, true]);
});

test.each([
  ["---\ntags: [tea]\n---\n\n# Tea\n", ["```yaml\ntags: [tea]\n```", "\n# Tea\n"]],
  ["---\n\nA rule.\n\n---\n", ["---\n\nA rule.\n\n---\n"]],
])("the properties at the top of a note are drawn as they stand: %j", (text, slices) => {
  expect(markdownSlices(text).map((slice) => slice.text)).toEqual(slices);
});

const PICTURE = "DATA:IMAGE/PNG;BASE64,AA==";

test.each([
  [`<a href="javascript:go()">a</a><a href="/b">b</a>`, "<a>a</a><a>b</a>"],
  [`<A HREF="HTTP://Tea.Example" target="_top">a</A>`, `<a href="http://tea.example/">a</a>`],
  [`<a href=" #note-1 " id="a b">a</a>`, `<a href="#note-1">a</a>`],
  [`<img src="https://tea.example/a.png"><img src="data:image/svg+xml;base64,AA==">`, ""],
  [`<img src="${PICTURE}" name="body" onerror="go()">`, `<img src="${PICTURE}">`],
  [
    `<table><tr><td colspan="2" rowspan="1000" style="top:0">a`,
    `<table><tbody><tr><td colspan="2">a</td></tr></tbody></table>`,
  ],
  [`<script>go()</script><font>a<!-- b --></font><form>c<input name="localName"></form>`, "a"],
  [`<svg><a href="#a">a</a></svg><p>&lt;script&gt;</p>`, "<p>&lt;script&gt;</p>"],
])("%s is cleaned", (html, cleaned) => {
  expect(sanitizeDocxHtml(html).innerHTML).toBe(cleaned);
});
