import { expect, test } from "vitest";
import { withoutLookAlikes } from "./look-alikes.ts";

test.each([
  ["⼾⼝⻚〈㬵〉", "户口页〈胶〉"],
  ["這是⾨⼾\n\uF0B7 一", "這是門戶\n• 一"],
  ["個⼈の⼾を開ける", "個人の戸を開ける"],
])("%s is written %s", (printed, written) => {
  expect(withoutLookAlikes(printed)).toBe(written);
});
