import { expect, test } from "vitest";
import { canonicalJson } from "#text";

test("members are sorted by name at every depth, lists keep their order", () => {
  expect(
    canonicalJson({ b: [{ y: 1, x: undefined }, "é"], 9: null, 10: "二", a: { d: 1, c: 2 } }),
  ).toBe('{"10":"二","9":null,"a":{"c":2,"d":1},"b":[{"y":1},"é"]}');
});

test("an absent value has a text of its own", () => {
  const texts = [undefined, null, "", "undefined", {}].map(canonicalJson);
  expect(new Set(texts).size).toBe(texts.length);
});
