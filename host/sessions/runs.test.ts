import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SessionId } from "#harness";
import {
  AttachmentStore,
  createSessionManager,
  SqliteSessionStorage,
  SteerTurnEndedError,
  type SessionManager,
  type SessionManagerOptions,
} from "#sessions";
import { scriptedAgent, type ScriptedAgent } from "#test/scripted-agent";

let folder: string;
let storage: SqliteSessionStorage;
let agent: ScriptedAgent;
let manager: SessionManager;
let chat: SessionId;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "session-runs-"));
  await start();
  chat = (await manager.createSession({ provider: "kestrilon" })).sessionId;
});
afterEach(async () => {
  await manager.dispose();
  storage.close();
  rmSync(folder, { recursive: true });
});

/** Opens the sessions as a start of the program does. */
async function start(options: Partial<SessionManagerOptions> = {}) {
  storage = new SqliteSessionStorage(join(folder, "harness.db"));
  agent = scriptedAgent();
  manager = await createSessionManager({
    storage,
    providers: [agent],
    defaultCwd: (id) => join(folder, "workspace", id),
    attachments: new AttachmentStore(join(folder, "attachments")),
    ...options,
  });
}

/** The log's events from `since` on, each in a few words. */
const log = (since = "run/started") => {
  const events = storage.readEvents(chat).map((event) => {
    const text = "text" in event ? ` ${event.text}` : "reason" in event ? ` ${event.reason}` : "";
    return event.type + text;
  });
  return events.slice(events.indexOf(since));
};
const run = async () => (await manager.getSnapshot(chat)).run;
const texts = async () =>
  (await manager.getSnapshot(chat)).transcript.map((item) =>
    "text" in item ? item.text : item.kind,
  );
/** The agent's last call has ended and what follows from it has happened. */
const settled = () => vi.waitFor(() => expect(manager.hasActiveTasks()).toBe(false));

test("a run stands in the log from its message to its end", async () => {
  await manager.startRun(chat, "你好");
  const first = await agent.nextRun();
  first.say("你");
  first.say("好！");
  expect(await texts()).toEqual(["你好", "你好！"]);
  first.reply("你好！");
  first.end();
  await settled();
  expect(log()).toEqual([
    "run/started",
    "message/user 你好",
    "message/assistant-started",
    "message/assistant 你好！",
    "run/completed",
  ]);
  expect((await manager.header(chat)).title).toBe("你好");
});
