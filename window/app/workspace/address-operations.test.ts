import { expect, test } from "vitest";
import { fileTabsOf, formatFileRef, outputRef, parseFileRef, sourceRef } from "#window/lib";
import { workspaceSearchSchema } from "../workspace-search.ts";
import { operations as go, overlayOf, type Step } from "./address-operations.ts";

const after = (...steps: Step[]) =>
  steps.reduce((search, step) => step(search).search, workspaceSearchSchema.parse({}));
const open = (...ids: string[]) => ids.map((id) => go.openFile(sourceRef(id), `${id}@1-2`));
const tabs = (...steps: Step[]) => fileTabsOf(after(...steps)).map(({ file }) => file);

test.for(["source:a:b", "att:chat:file", "out:chat:C:\\notes.md", "outdiff:chat:a/b.md"])(
  "%s is read as it was written",
  (raw) => expect(formatFileRef(parseFileRef(raw)!)).toBe(raw),
);

test.for(["", "source", "source:", "att:chat", "att::file", "out:chat:", "web:a:b"])(
  "%j names no file",
  (raw) => expect(parseFileRef(raw)).toBeNull(),
);

test.for([
  ["the active first tab", "a", "a", "b"],
  ["the active last tab", "c", "c", "b"],
  ["another tab", "a", "b", "a"],
])("closing %s", ([, active, closed, expected]) => {
  const steps = [
    ...open("a", "b", "c"),
    go.selectFile(`source:${active}`),
    go.closeFileTab(`source:${closed}`),
  ];
  expect(after(...steps)).toMatchObject({ file: `source:${expected}`, fileHit: `${expected}@1-2` });
  expect(tabs(...steps)).toHaveLength(2);
});

test("an output's changes take its tab, and the last tab closes the pane", () => {
  const [plain, changes] = [false, true].map((diff) =>
    go.openFile(outputRef("chat", "a.md", diff)),
  );
  expect(tabs(plain!, ...open("b"), changes!)).toEqual(["outdiff:chat:a.md", "source:b"]);
  expect(after(changes!, go.closeFileTab("out:chat:a.md"))).toEqual(after());
});

test("a citation opens beside the chat, a record in its place, and a view closes both", () => {
  const cited = [go.openAgent("chat"), go.openSource("a", "chunk@1-2")];
  expect(after(...cited)).toMatchObject({ agent: "chat", file: "source:a" });
  expect(overlayOf(after(...cited, go.openSource("a")))).toBe("record");
  expect(after(...cited, go.setView("graph"))).toEqual(after());
  expect(cited.map((step) => step(after()).replace)).toEqual([false, true]);
});
