import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { createSessionManager, RunStateError, SqliteSessionStorage } from "#sessions";
import { scriptedAgent, type ScriptedRun } from "../scripted-agent.ts";
import { openSessions } from "../session-harness.ts";
import { SeededRandom } from "../../bench/helpers/random.ts";

/** A user and an agent who do anything at any moment. Resolves to the words that the chat has taken from the user. */
async function talk(
  { manager, agent }: Awaited<ReturnType<typeof openSessions>>,
  random: SeededRandom,
) {
  const { sessionId: chat } = await manager.createSession({ provider: "kestrilon" });
  const taken = new Set<string>();
  let run: ScriptedRun | undefined;
  const follow = (next: ScriptedRun): void => {
    run = next;
    void agent.nextRun().then(follow);
  };
  void agent.nextRun().then(follow);

  let words = 0;
  async function say(send: (text: string) => Promise<unknown>) {
    const text = `words ${++words}`;
    await send(text);
    taken.add(text);
  }
  const runState = async () => (await manager.getSnapshot(chat)).run;
  const actions = [
    () => say((text) => manager.startRun(chat, text)),
    () => say((text) => manager.steer(chat, text)),
    () => say((text) => manager.followup(chat, text)),
    async () => {
      const { queued } = await runState();
      if (queued.length > 0) await manager.followupSteer(chat, random.pick(queued).id);
    },
    async () => {
      const { retractedPrompt } = await manager.abort(chat);
      for (const text of retractedPrompt?.split("\n") ?? []) taken.delete(text);
    },
    async () => {
      const [steer] = (await runState()).pendingSteers;
      if (steer) run?.takeSteer(steer.text);
    },
    () => run?.say("Well, "),
    () => run?.reply("Well, yes."),
    () => run?.end(),
    () => setImmediate(),
  ];
  for (let step = 0; step < 150; step++) {
    try {
      await random.pick(actions)();
    } catch (error) {
      if (!(error instanceof RunStateError)) throw error;
    }
  }
  return { chat, taken };
}

test.each(Array.from({ length: 20 }, (_, seed) => seed))(
  "whatever the user does, and whenever the program is killed, each word stands there once (%i)",
  async (seed) => {
    const sessions = await openSessions();
    sessions.agent.slowToStop = seed % 2 === 0;
    const { chat, taken } = await talk(sessions, new SeededRandom(seed));

    // The program dies: another one opens the file without a word from the first.
    const storage = new SqliteSessionStorage(join(sessions.folder, "harness.db"));
    const options = { storage, providers: [scriptedAgent()], defaultCwd: sessions.folder };
    const reopened = await createSessionManager(options);
    const { transcript, run } = await reopened.getSnapshot(chat);
    const said = [...transcript.filter((item) => item.kind === "user"), ...run.queued];
    expect(said.flatMap(({ text }) => text.split("\n")).toSorted()).toEqual([...taken].toSorted());
    await reopened.dispose();
    storage.close();
    await sessions.remove();
  },
);
