import { expect, test } from "vitest";
import { shownOutput } from "./tool-calls.ts";

const blocks = (text: string) => ({ content: [{ type: "text", text }] });

test.each([
  [
    '{"id":1234567890123456789,"prices":[1.0, 1e3]}',
    '{"id":1234567890123456789,"prices":[1.0,1e3]}',
  ],
  ['{"name": "\\u4e2d \\" 1", "is": true}', '{"name":"中 \\" 1","is":true}'],
  ['{"a":1, "a":2}', JSON.stringify('{"a":1, "a":2}')],
  ["No JSON", '"No JSON"'],
])("a tool's answer %s loses nothing when it is laid out", (text, shown) => {
  for (const output of [text, blocks(text)])
    expect(JSON.stringify(shownOutput({ input: {}, output }))).toBe(shown);
});

test("a command's output is shown as a terminal shows it", () => {
  const output =
    '\u001B[1;31mred\u001B[0m\r\n 1%\r50%\r100%\u001B[K\r\n\n\u001B]8;;https://a.example\u0007a link\u001B]8;;\u0007 {"id":1.0}';
  const shown = 'red\n100%\n\na link {"id":1.0}';
  const input = { command: "build" };
  expect(shownOutput({ input, output })).toBe(shown);
  expect(shownOutput({ input, output: { output, exitCode: 0 } })).toEqual({
    output: shown,
    exitCode: 0,
  });
  expect(shownOutput({ input: {}, output: "one\rtwo" })).toBe("one\rtwo");
});
