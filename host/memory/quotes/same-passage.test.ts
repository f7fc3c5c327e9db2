import { expect, test } from "vitest";
import { samePassage } from "../index.ts";

test("a passage is found by its surroundings, not by the first equal words", () => {
  const text = "房租从3000涨到3000多。";
  const from = text.lastIndexOf("3000");
  const newer = `李四也在。${text}`;
  const found = samePassage(text, [from, from + 4], newer);
  expect(found).toEqual([newer.lastIndexOf("3000"), newer.lastIndexOf("3000") + 4]);
  expect(samePassage(text, [from, from + 4], "房租是3000。")).toBeNull();
});
