import { expect, test } from "vitest";
import { workspaceSearchSchema } from "./workspace-search.ts";

const read = (search: object) => workspaceSearchSchema.safeParse(search).data;

test("the address keeps what is right, mends the view and refuses the rest", () => {
  const start = { view: "graph", side: "chat", zoom: "year" };
  expect(read({ view: "timeline", fileTabs: "x", source: "12" })).toEqual({
    ...start,
    source: "12",
  });
  expect(read({ fileTabs: [{ file: "source:1", hit: "c@1-4" }] })).toMatchObject({
    fileTabs: [{ file: "source:1", hit: "c@1-4" }],
  });
  expect([read({ zoom: "hour" }), read({ source: 12 })]).toEqual([undefined, undefined]);
});
