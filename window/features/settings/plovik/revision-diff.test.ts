import { expect, test } from "vitest";
import { diffPlovikRevisions } from "./revision-diff.ts";

const said = (id: string, text = id, startMs = 0) => ({
  id,
  text,
  speaker: "A",
  startMs,
  endMs: 9,
});
const mei = { label: "A", isMe: true };
const active = { speakers: [mei, { label: "B", isMe: false }], utterances: [said("1"), said("2")] };

test.each([
  ["other times", [said("1", "1", 5), said("2")], { changed: false, edited: 0 }],
  ["another text", [said("1", "one"), said("2")], { changed: true, edited: 1 }],
  ["one in place of another", [said("1"), said("3")], { changed: true, edited: 0 }],
  ["one fewer", [said("1")], { changed: true, before: 2, after: 1 }],
])("sentences: %s", (_, utterances, difference) => {
  const found = diffPlovikRevisions(active, { ...active, utterances });
  expect(found.utterances).toMatchObject(difference);
});

test("speakers differ by name and own voice, by coming and by going", () => {
  const speakers = [
    { label: "C", isMe: false },
    { ...mei, name: "", personId: "p1" },
  ];
  expect(diffPlovikRevisions(active, { ...active, speakers }).speakers).toMatchObject([
    { label: "B", after: undefined },
    { label: "C", before: undefined },
  ]);
});
