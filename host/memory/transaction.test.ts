import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { openTestStore } from "#test/samples/store";
import {
  onMemoryChanged,
  withMemoryTx,
  withWriteOrigin,
  type ChangeAccumulator,
  type MemoryChangedEvent,
} from "./index.ts";

let stopListening = () => {};
afterEach(() => stopListening());

function openWithListener() {
  const store = openTestStore();
  const heard: MemoryChangedEvent[] = [];
  stopListening = onMemoryChanged((event) => heard.push(event));
  const write = (key: string) =>
    withMemoryTx(store, `write:${key}`, (changes) => {
      store.settings.set(`memory-presentation:${key}`, true);
      changes.add({ nodeIds: [key, key], sourceIds: [] });
      changes.add({ nodeIds: [key], eventIds: ["event"] });
    });
  return { store, heard, write };
}

test("each write raises the revision by one and is heard once, after the commit", () => {
  const { store, heard, write } = openWithListener();
  const before = store.changes.currentRevision();
  const { revision, changed } = write("a");
  write("b");
  write("c");
  expect(changed).toMatchObject({ nodeIds: ["a"], eventIds: ["event"], sourceIds: [] });
  expect(heard.map((event) => event.revision - before)).toEqual([1, 2, 3]);
  expect(heard[0]).toEqual({
    libraryId: store.libraryId,
    revision,
    changed,
    reason: "write:a",
    at: expect.any(String),
  });
  expect(store.changes.listSince(before).map(({ reason }) => reason)).toEqual([
    "write:a",
    "write:b",
    "write:c",
  ]);
});

test("a write that fails halfway or touches no memory leaves revision, log and listeners alone", () => {
  const { store, heard } = openWithListener();
  const before = store.changes.currentRevision();
  const fail = (changes: ChangeAccumulator) => {
    store.settings.set("profile", true);
    changes.add({ nodeIds: ["a"] });
    throw new Error("halfway");
  };
  expect(() => withMemoryTx(store, "fails", fail)).toThrow("halfway");
  expect(store.settings.get("profile")).toBeNull();
  expect(withMemoryTx(store, "nothing", () => 7)).toMatchObject({ result: 7, revision: before });
  expect(store.changes.listSince(0)).toEqual([]);
  expect(heard).toEqual([]);
});

test("inside another transaction a write is heard when that one commits, and never if it fails", () => {
  const { store, heard, write } = openWithListener();
  store.transaction(() => {
    write("a");
    expect(heard).toEqual([]);
    write("b");
  });
  expect(heard.map(({ reason }) => reason)).toEqual(["write:a", "write:b"]);

  const outerFails = () =>
    store.transaction(() => {
      write("c");
      throw new Error("outer");
    });
  expect(outerFails).toThrow("outer");
  write("d");
  expect(heard.map(({ reason }) => reason)).toEqual(["write:a", "write:b", "write:d"]);
  expect(heard[2]!.revision).toBe(heard[1]!.revision + 1);
});

test("a listener that throws keeps neither the others nor the writer from going on", () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const stop = onMemoryChanged(() => {
    throw new Error("listener");
  });
  const { heard, write } = openWithListener();
  expect(write("a").revision).toBe(heard[0]!.revision);
  expect(logged).toHaveBeenCalledWith(
    "[memory] onMemoryChanged listener threw:",
    expect.any(Error),
  );
  stop();
  logged.mockRestore();
});

test("a write carries the agent's call that caused it, also from work that it queued", async () => {
  const { heard, write } = openWithListener();
  const queued = (sessionId: string) =>
    withWriteOrigin({ sessionId, runId: `run of ${sessionId}` }, async () => {
      await nextTurn();
      withWriteOrigin(null, () => write(sessionId));
    });
  await Promise.all([queued("s1"), queued("s2")]);
  write("route");
  expect(heard.map(({ origin }) => origin)).toEqual([
    { sessionId: "s1", runId: "run of s1" },
    { sessionId: "s2", runId: "run of s2" },
    undefined,
  ]);
});
