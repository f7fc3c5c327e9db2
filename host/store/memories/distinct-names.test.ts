import { expect, test } from "vitest";
import { sampleNode } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";

// The last two come in one order in SQLite and in the other in JavaScript.
const NAMES = ["Anna", "Zoe", "anna", "数据", "Ｚ", "𠮷田"];

test("the names that are kept follow every change of the entities, and no change that was rolled back", () => {
  const store = openTestStore();
  const write = (step: number) => {
    const node = sampleNode({
      nodeId: `n${step % 7}`,
      name: NAMES[(step * step + (step >> 2)) % NAMES.length]!,
      aliases: [`alias ${step}`],
      lifecycleStatus: step % 5 === 0 ? "superseded" : "active",
    });
    store.graph.writeNode(node, "");
  };
  const expectAsStored = (limit: number, after: string) =>
    expect(store.graph.listFirstOfEachName(limit, after)).toEqual(
      store.transaction(() => store.graph.listFirstOfEachName(limit, after)),
    );
  const writeAndFail = (step: number) =>
    store.transaction(() => {
      write(step);
      store.graph.listFirstOfEachName(9);
      throw new Error("rolled back");
    });

  for (let step = 0; step < 200; step++) {
    write(step);
    if (step % 3 === 0) store.admin.deleteNodes([`n${(step + 3) % 7}`]);
    expect(() => writeAndFail(step + 9)).toThrow("rolled back");
    if (step % 50 === 49) store.admin.wipeMemory();
    expectAsStored(2, NAMES[step % NAMES.length]!);
    expectAsStored(1 + (step % 8), "");
  }
});
