import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SqliteSessionStorage } from "#sessions";
import { openDatabase } from "#store";
import { openSessions } from "#test/session-harness";

let sessions: Awaited<ReturnType<typeof openSessions>>;

beforeEach(async () => {
  sessions = await openSessions();
});
afterEach(() => sessions.remove());

const newChat = () => sessions.manager.createSession({ provider: "kestrilon" });

test("a chat's own folder stays while somebody has chosen a folder in it", async () => {
  const { manager } = sessions;
  const [mover, owner, guest] = [await newChat(), await newChat(), await newChat()];
  const [moved, shared] = [mover, owner].map(({ cwd }) => join(cwd, "project")) as [string, string];
  for (const folder of [moved, shared]) mkdirSync(folder, { recursive: true });
  await manager.setCwd(mover.sessionId, moved);
  await manager.setCwd(guest.sessionId, shared);
  await manager.delete(owner.sessionId);
  expect([moved, shared, guest.cwd].map((folder) => existsSync(folder))).toEqual([
    true,
    true,
    false,
  ]);
});

test.each(["{no json", "{}"])("the header %j takes no other chat away", async (header) => {
  const [sound, damaged] = [await newChat(), await newChat()];
  const db = openDatabase(join(sessions.folder, "harness.db"));
  db.prepare("UPDATE sessions SET header = ? WHERE session_id = ?").run(header, damaged.sessionId);
  db.close();
  sessions = await sessions.restart();
  const { manager } = sessions;
  expect(manager.listSessions({ limit: 1 }).sessions).toMatchObject([
    { sessionId: sound.sessionId },
  ]);
  expect(manager.listSessions({ q: "nothing", archive: "archived" }).sessions).toEqual([]);
});

test("a log that is no database is named", () => {
  const path = join(sessions.folder, "damaged.db");
  writeFileSync(path, "x".repeat(5000));
  expect(() => new SqliteSessionStorage(path)).toThrow(path);
});

test("a run whose end can't be stored shows as failed, and the next message works", async () => {
  const { manager, agent, storage } = sessions;
  const { sessionId: chat } = await newChat();
  await manager.startRun(chat, "first");
  const run = await agent.nextRun();
  const append = vi.spyOn(storage, "append").mockImplementation(() => {
    throw Object.assign(new Error("database or disk is full"), { errcode: 13 });
  });
  run.end();
  await expect
    .poll(async () => (await manager.getSnapshot(chat)).run)
    .toMatchObject({ status: "failed", error: expect.stringContaining("磁盘已满") });

  append.mockRestore();
  await manager.startRun(chat, "second");
  expect(sessions.log(chat).slice(-3)).toEqual([
    "run/failed",
    "run/started",
    "message/user second",
  ]);
});

test("steers that come while a stopped run winds down reach the new run first, in order", async () => {
  const { manager, agent } = sessions;
  const { sessionId: chat } = await newChat();
  agent.slowToStop = true;
  await manager.startRun(chat, "old");
  const old = await agent.nextRun();
  await manager.abort(chat);
  await manager.startRun(chat, "new");
  for (const text of ["one", "two"]) await manager.steer(chat, text);
  old.end();
  const run = await agent.nextRun();
  await manager.steer(chat, "three");
  expect(agent.log.slice(-4)).toEqual(["run new", "steer one", "steer two", "steer three"]);
  run.end();
});
