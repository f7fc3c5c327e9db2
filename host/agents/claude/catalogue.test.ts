import type { ModelInfo } from "@anthropic-ai/claude-agent-sdk";
import { expect, test } from "vitest";
import { catalogueOf } from "./catalogue.ts";

const models: ModelInfo[] = [
  { value: "default", displayName: " ", description: "", supportsEffort: false },
  {
    value: "opus",
    resolvedModel: "claude-opus-5[1M]",
    displayName: "Opus",
    description: "",
    supportedEffortLevels: ["low", "max"],
  },
];

test.each([
  ["opus", "opus"],
  ["claude-opus-5", "opus"],
  ["retired", "default"],
  [undefined, "default"],
])("the settings' model %j makes %j the default", (model, expected) => {
  expect(catalogueOf(models, { model }).defaultModelId).toBe(expected);
});

test("the settings' effort counts only for a model that has it", () => {
  expect(catalogueOf(models, { effortLevel: "max" }).models).toMatchObject([
    { label: "default", defaultThinkingOptionId: null, contextWindow: 200_000 },
    { label: "Opus", defaultThinkingOptionId: "max", contextWindow: 1_000_000 },
  ]);
});
