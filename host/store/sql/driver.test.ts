import { expect, test } from "vitest";
import { openDatabase } from "./driver.ts";

function table() {
  const db = openDatabase(":memory:");
  db.exec("CREATE TABLE t (a, b)");
  const add = db.prepare("INSERT INTO t (a, b) VALUES (@a, @b)");
  const rows = () => db.prepare("SELECT a, b FROM t").values();
  return { db, add, rows };
}

test("values are bound by order or by name, whatever their kind", () => {
  const { db, add, rows } = table();
  add.run({ a: true, b: undefined, unused: 1 });
  db.prepare("INSERT INTO t VALUES (?, ?)").run(new Uint8Array([7]), "文");
  expect(rows()).toEqual([
    [1, null],
    [new Uint8Array([7]), "文"],
  ]);
  expect(db.prepare("SELECT a FROM t WHERE a = 9").get()).toBeNull();
  expect(db.prepare("UPDATE t SET a = 1 WHERE a = 9").run().changes).toBe(0);
});

test("only the outermost transaction decides", () => {
  const { db, add, rows } = table();
  const failing = () => {
    db.transaction(() => {
      add.run({ a: 2, b: null });
      throw new Error("inner");
    });
  };
  expect(() =>
    db.transaction(() => {
      add.run({ a: 1, b: null });
      failing();
    }),
  ).toThrow("inner");
  expect(rows()).toEqual([]);
  db.transaction(() => expect(failing).toThrow("inner"));
  expect(rows()).toEqual([[2, null]]);
  // @ts-expect-error What waits would let other work into the transaction.
  expect(db.transaction(async () => 3)).toBeInstanceOf(Promise);
});
