import { expect, test } from "vitest";
import { nextThinking, resolveSelection } from "./selection.ts";

const levels = (ids: string) =>
  ids
    .split(" ")
    .filter(Boolean)
    .map((id) => ({ id, label: id }));

test.for([
  ["a model that always thinks goes to its lowest level", "low high", { current: "high" }, "low"],
  ["the level from before comes back", "low high", { current: "low", remembered: "high" }, "high"],
  ["none is off wherever it stands", "low none high", {}, "none"],
  ["the default level comes back", "off low", { current: "off", fallback: "low" }, null],
  [
    "a default that is off gives way to medium",
    "off low medium",
    { fallback: "off", modelDefault: "off" },
    "medium",
  ],
  ["a model without levels has none to choose", "", {}, null],
] as const)("thinking: %s", ([, ids, given, expected]) => {
  const none = { current: null, fallback: null, modelDefault: null, remembered: null };
  expect(nextThinking(levels(ids), { ...none, ...given })).toBe(expected);
});

test("the chip names the default model without its vendor, and an unlisted one by its id", () => {
  const model = {
    id: "a/1",
    label: "Acme · One",
    description: "Acme",
    thinkingOptions: levels("off high"),
    defaultThinkingOptionId: "off",
  };
  const catalog = { models: [model], defaultModelId: "a/1" };
  const chosen = (id: string | null, preferred: string) =>
    resolveSelection(catalog, { model: id, thinkingOptionId: null }, preferred);
  expect(chosen(null, "high")).toMatchObject({ chipModel: "One", thinkingLabel: "high" });
  expect(chosen("b/2", "max")).toMatchObject({ chipModel: "b/2", thinkingLabel: "off" });
});
