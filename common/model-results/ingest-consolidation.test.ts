import { expect, test } from "vitest";
import { IngestConsolidation } from "#model-results";

test("terms and tags are decided by their own actions", () => {
  expect(IngestConsolidation.parse({})).toEqual({
    schema_version: "ingest_consolidation_v1",
    decisions: [],
    tags: [],
  });
  const { error } = IngestConsolidation.safeParse({
    decisions: [
      { term: "", action: "keep" },
      { term: "K8s", action: "rename" },
    ],
    tags: [{ tag: "运维", action: "drop" }],
  });
  expect(error?.issues.map(({ path }) => path.join("."))).toEqual([
    "decisions.0.term",
    "decisions.1.action",
    "tags.0.action",
  ]);
});
