import { expect, test } from "vitest";
import { argumentsHash, canonicalJson } from "#sessions";

test("members are sorted by name at every depth, lists keep their order", () => {
  expect(
    canonicalJson({ b: [{ y: 1, x: undefined }, "é"], 9: null, 10: "二", a: { d: 1, c: 2 } }),
  ).toBe('{"10":"二","9":null,"a":{"c":2,"d":1},"b":[{"y":1},"é"]}');
});

test("absent arguments match no present ones", () => {
  const hashes = [undefined, null, "", "undefined", {}].map(argumentsHash);
  expect(new Set(hashes).size).toBe(hashes.length);
  expect(argumentsHash({ a: 1, b: 2 })).toBe(argumentsHash({ b: 2, a: 1 }));
});
