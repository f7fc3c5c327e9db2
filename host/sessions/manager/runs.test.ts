import { setImmediate } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SessionId } from "#harness";
import { SteerTurnEndedError } from "#sessions";
import { openSessions } from "#test/session-harness";

let sessions: Awaited<ReturnType<typeof openSessions>>;
let chat: SessionId;

beforeEach(async () => {
  sessions = await openSessions();
  chat = (await sessions.manager.createSession({ provider: "kestrilon" })).sessionId;
});
afterEach(() => sessions.remove());

/** The log since the chat was made. */
const log = () => sessions.log(chat).slice(1);
const snapshot = () => sessions.manager.getSnapshot(chat);
const shown = async () =>
  (await snapshot()).transcript.map((item) => ("text" in item ? item.text : item.kind));
const begin = async (prompt: string) => {
  await sessions.manager.startRun(chat, prompt);
  return sessions.agent.nextRun();
};

test("a run stands in the log from its message to its end", async () => {
  const run = await begin("  你好\n吗");
  run.say("很");
  run.say("好。");
  expect(await shown()).toEqual(["  你好\n吗", "很好。"]);
  run.reply("很好。");
  run.say("好。");
  run.end();
  await sessions.settled();
  expect(log()).toEqual([
    "run/started",
    "message/user   你好\n吗",
    "message/assistant-started",
    "message/assistant 很好。",
    "run/completed",
  ]);
  expect((await snapshot()).header.title).toBe("你好 吗");
});

test("a failure ends the run with its message, and the next queued message starts", async () => {
  const run = await begin("one");
  await sessions.manager.followup(chat, "two");
  run.say("half a");
  run.fail("model exploded");
  expect((await sessions.agent.nextRun()).prompt).toBe("two");
  expect(log().slice(3, 9)).toEqual([
    "message/assistant-started",
    "message/assistant half a",
    "run/failed",
    "followup/consumed",
    "run/started",
    "message/user two",
  ]);
});

test("Stop before any output takes the message back; after some it keeps what was read", async () => {
  const { manager } = sessions;
  const attachment = await sessions.attachments.put(chat, {
    name: "a.txt",
    mime: "text/plain",
    bytes: Buffer.from("a"),
  });
  await manager.startRun(chat, "early", { attachments: [attachment] });
  expect(await manager.abort(chat)).toEqual({
    retractedPrompt: "early",
    retractedAttachments: [attachment],
  });
  expect(await shown()).toEqual([]);
  expect(await snapshot()).toMatchObject({ stats: { runs: 0 }, header: { title: null } });
  expect((await manager.listUnsavedAttachments()).items).toEqual([]);
  await sessions.agent.nextRun();

  const run = await begin("late");
  run.say("I was just say");
  const kept = { retractedPrompt: null, retractedAttachments: [] };
  expect(await manager.abort(chat)).toEqual(kept);
  expect(await manager.abort(chat)).toEqual(kept);
  expect(await shown()).toEqual(["late", "I was just say", "已中止"]);
  await sessions.settled();
  expect(log().filter((event) => event.startsWith("run/interrupted"))).toEqual([
    "run/interrupted retract",
    "run/interrupted abort",
  ]);
});

test("steer, queue and stop at once: every word reaches the agent once", async () => {
  const { manager, agent } = sessions;
  agent.slowToStop = true;
  const run = await begin("question");
  await manager.steer(chat, "seen");
  await manager.steer(chat, "unseen a");
  await manager.steer(chat, "unseen b");
  run.takeSteer("seen");
  await manager.followup(chat, "queued");
  await manager.abort(chat);
  // The next run stands at once, its agent call waits for the stopped one.
  expect((await snapshot()).run).toMatchObject({ status: "running", pendingSteers: [] });
  await manager.steer(chat, "too early");
  await manager.steer(chat, "as well");
  run.end();
  const second = await agent.nextRun();
  expect(second.prompt).toBe("unseen a\nunseen b");
  second.end();
  const third = await agent.nextRun();
  third.end();
  const fourth = await agent.nextRun();
  fourth.end();
  expect([third.prompt, fourth.prompt]).toEqual(["too early\nas well", "queued"]);
  await sessions.settled();
  expect(agent.log.filter((entry) => /^(run|end)/.test(entry))).toEqual(
    ["question", second.prompt, third.prompt, fourth.prompt].flatMap((text) => [
      `run ${text}`,
      `end ${text}`,
    ]),
  );
});

test.each([true, false])(
  "a steer that misses its turn is the next message",
  async (missesFirst) => {
    const { manager, agent } = sessions;
    const run = await begin("question");
    const delivery = Promise.withResolvers<void>();
    agent.next.steer = () => delivery.promise;
    const steered = manager.steer(chat, "more");
    await setImmediate();
    const steps = [() => delivery.reject(new SteerTurnEndedError("more")), () => run.end()];
    for (const step of missesFirst ? steps : steps.toReversed()) {
      step();
      await setImmediate();
    }
    await steered;
    const next = await agent.nextRun();
    next.end();
    await sessions.settled();
    expect(log().filter((event) => event.startsWith("message/user"))).toEqual([
      "message/user question",
      "message/user more",
    ]);
  },
);

test("a queued message that cannot be steered goes back to the front", async () => {
  const { manager, agent } = sessions;
  await begin("question");
  await manager.followup(chat, "first");
  const second = await manager.followup(chat, "second");
  agent.next.steer = () => Promise.reject(new Error("pipe closed"));
  await expect(manager.followupSteer(chat, second)).rejects.toThrow("pipe closed");
  expect((await snapshot()).run.queued.map(({ text }) => text)).toEqual(["second", "first"]);
});

test("of a stopped run only what completes it is stored, and its questions are refused", async () => {
  const { manager, agent } = sessions;
  agent.slowToStop = true;
  const run = await begin("question");
  run.call("known");
  await manager.abort(chat);
  const before = log().length;
  const ids = { runId: run.runId, itemId: "late" };
  run.ask("approval");
  run.say("late words");
  run.call("unknown");
  run.result("unknown");
  run.result("known", "killed");
  run.result("known", "again");
  run.emit({ type: "usage", ...ids, inputTokens: 5, outputTokens: 1, costUsd: null });
  run.reply("I stopped.");
  run.reply("Really.");
  run.end();
  await sessions.settled();
  expect(log().slice(before)).toEqual([
    "tool/result killed",
    "usage",
    "message/assistant I stopped.",
  ]);
  expect(agent.decisions).toEqual([
    { id: "approval", decision: { behavior: "deny", scope: "once" } },
  ]);
});

test("of two starts at once one is refused, and a start waits for a compaction", async () => {
  const { manager, agent } = sessions;
  const starts = await Promise.allSettled([
    manager.startRun(chat, "one"),
    manager.startRun(chat, "two"),
  ]);
  expect(starts).toMatchObject([
    { status: "fulfilled" },
    { status: "rejected", reason: { code: "run_in_progress" } },
  ]);
  (await agent.nextRun()).end();
  await sessions.settled();

  const compacting = Promise.withResolvers<void>();
  agent.next.compact = () => compacting.promise;
  const compacted = manager.compact(chat);
  const started = manager.startRun(chat, "three");
  await expect.poll(() => agent.log.at(-1)).toBe("compact");
  compacting.resolve();
  await Promise.all([compacted, started]);
  (await agent.nextRun()).end();
  expect(agent.log).toEqual(["open", "run one", "end one", "compact", "run three"]);
});

test("a compaction that fails leaves no notice open", async () => {
  const { manager, agent } = sessions;
  agent.next.compact = async () => {
    agent.context?.sink.emit({ type: "compaction/started", runId: null, trigger: "manual" });
    throw new Error("no model");
  };
  await expect(manager.compact(chat)).rejects.toThrow("no model");
  expect(await shown()).toEqual(["未压缩:中途停止"]);
  await manager.archive(chat);
  await expect(manager.startRun(chat, "more")).rejects.toMatchObject({ code: "session_archived" });
});

test("a session whose memories changed gives the agent a new thread", async () => {
  sessions.storage.append(
    chat,
    [
      {
        type: "memory/context-invalidated",
        runId: null,
        libraryId: "",
        revision: 1,
        hits: 1,
        reason: "changed",
      },
    ],
    1,
  );
  sessions = await sessions.restart();
  await sessions.manager.startRun(chat, "again");
  expect(sessions.agent.log).toEqual(["open", "reset", "run again"]);
  expect((await snapshot()).run).toMatchObject({ memoryStale: false, contextGeneration: 1 });
});

test("what was allowed for the session is not asked again", async () => {
  const { manager, agent } = sessions;
  const run = await begin("question");
  run.ask("1");
  expect(manager.listSessions().sessions[0]?.activity.waiting).toBe("tool");
  await manager.decide(chat, "1" as never, { behavior: "allow", scope: "session" });
  run.ask("2");
  run.ask("3", "other tool");
  await expect.poll(() => agent.decisions.map(({ id }) => id)).toEqual(["1", "2"]);
  expect((await snapshot()).run.pendingApprovals).toHaveLength(1);
});

test("an answer that was entered masked reaches only the agent", async () => {
  const { manager, agent } = sessions;
  const run = await begin("question");
  const questions = [
    { id: "name", question: "Who?" },
    { id: "key", question: "Password?", secret: true },
  ];
  run.emit({
    type: "approval/asked",
    runId: run.runId,
    itemId: "ask",
    request: {
      id: "1",
      provider: "kestrilon",
      name: "ask",
      kind: "question",
      title: "",
      questions,
    },
  });
  const answers = { name: ["Ada"], key: ["hunter2"] };
  await manager.decide(chat, "1" as never, { behavior: "allow", scope: "once", answers });
  expect(agent.decisions[0]?.decision.answers).toEqual(answers);
  const events = JSON.stringify(sessions.storage.readEvents(chat));
  expect(events).toContain("Ada");
  expect(events).not.toContain("hunter2");
});

test("an agent at rest is closed after ten minutes, one at work is not", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { agent } = sessions;
  const run = await begin("one");
  await sessions.manager.steer(chat, "more");
  vi.advanceTimersByTime(600_000);
  run.takeSteer("more");
  run.end();
  await sessions.settled();
  vi.advanceTimersByTime(599_999);
  await sessions.settled();
  expect(agent.log.at(-1)).toBe("end one");
  vi.advanceTimersByTime(1);
  await sessions.settled();
  (await begin("two")).end();
  expect(agent.log.slice(3)).toEqual(["end one", "dispose", "open", "run two"]);
  vi.useRealTimers();
});

test("while the host holds back new work, nothing starts and nothing is lost", async () => {
  let reason: string | null = null;
  await sessions.remove();
  sessions = await openSessions({ taskBlockReason: () => reason });
  const { manager, agent } = sessions;
  chat = (await manager.createSession({ provider: "kestrilon" })).sessionId;
  const run = await begin("one");
  await manager.followup(chat, "two");
  reason = "backup_busy";
  const refused = { code: "tasks_blocked", message: "backup_busy" };
  await expect(manager.followup(chat, "three")).rejects.toMatchObject(refused);
  const logged = vi.spyOn(console, "error").mockReturnValue();
  run.end();
  await sessions.settled();
  expect(logged).toHaveBeenCalledOnce();
  logged.mockRestore();
  reason = null;
  await manager.followup(chat, "three");
  expect((await agent.nextRun()).prompt).toBe("two");
});
