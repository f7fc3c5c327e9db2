import { expect, test } from "vitest";
import { splitToTokenLimit } from "./split-text.ts";

const countWords = (text: string) => text.split(/[\s。]+/).filter(Boolean).length;
const countCharacters = (text: string) => Array.from(text).length;

test.each([
  ["", countWords, 3, []],
  ["one two three", countWords, 3, ["one two three"]],
  ["Kilns glow. Seas rise at night.", countWords, 4, ["Kilns glow. ", "Seas rise at night."]],
  ["Wow! Yes. Kilns glow. Oh. No.", countWords, 3, ["Wow! Yes. ", "Kilns glow. Oh. ", "No."]],
  ["窑很热。海很宽。", countCharacters, 4, ["窑很热。", "海很宽。"]],
  // Behind the last pause before the middle, and in the middle when that is too far away.
  ["aa bbb cccc", countCharacters, 6, ["aa ", "bbb ", "cccc"]],
  ["a bbbbbbbbb", countCharacters, 6, ["a bbb", "bbbbbb"]],
  ["😀😀😀😀😀", countCharacters, 2, ["😀😀", "😀", "😀😀"]],
])("%j becomes pieces that the model can read whole", (text, count, limit, pieces) => {
  expect(splitToTokenLimit(text, count, limit)).toEqual(pieces);
});

test("a character that is too long for the model is an error, not an endless search", () => {
  expect(() => splitToTokenLimit("a", () => 9, 3)).toThrow("embedding_token_limit");
});
