import { cpSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { Page } from "playwright-core";
import type { RecordKey } from "../samples/life/index.ts";
import type { TestProgramOptions } from "../start.ts";
import { QUESTIONS } from "./chatting.ts";
import { sampleLibrary } from "./library.ts";
import { sampleProgram } from "./program.ts";
import { userOf } from "./user.ts";

export type Sample = Awaited<ReturnType<typeof openSample>>;

interface SampleOptions extends Omit<TestProgramOptions, "hasModel"> {
  /** True: topics go on growing, and recall also goes by meaning, so its hits depend on how soon the model is up. */
  hasSentenceModel?: boolean;
}

/** The search part of the workspace's address. */
export type Address = Record<string, string | boolean | object>;

/**
 * Starts the real program on a fresh copy of the sample library, with its three chats.
 *
 *     await using sample = await openSample();
 *     await sample.show({ view: "relations", node: sample.node("陈默") });
 *     await sample.page.getByText("梅坞茶社").click();
 */
export async function openSample({ hasSentenceModel, env, ...options }: SampleOptions = {}) {
  const library = await sampleLibrary();
  await using onFailure = new AsyncDisposableStack();
  const model = hasSentenceModel ? { STAND_IN_EMBEDDING: join(library, "model") } : undefined;
  const { vendor, program } = onFailure.use(
    await sampleProgram({ ...options, env: { ...model, ...env } }),
  );
  const data = join(program.userData, "profiles/default/data");
  cpSync(join(library, "data"), data, { recursive: true });
  const page = await program.start();
  const user = await userOf(page);
  // Chats are bound to their folders, and an approval to its run: they can't be copied.
  const chats = {
    files: await user.chat(QUESTIONS.files),
    cited: await user.chat(QUESTIONS.cited),
    waiting: await user.chat(QUESTIONS.waiting),
  };
  await show(page, {});

  function idOf(sql: string, name: string): string {
    using db = new DatabaseSync(join(data, "kestrilon.db"), { readOnly: true });
    const id = db.prepare(sql).get(name)?.["id"];
    if (typeof id !== "string") throw new Error(`The sample has nothing called "${name}"`);
    return id;
  }

  const running = onFailure.move();
  return {
    page,
    program,
    vendor,
    ...user,
    chats,
    records: JSON.parse(readFileSync(join(library, "records.json"), "utf8")) as Record<
      RecordKey,
      string
    >,
    /** The id of the oldest node of this name. */
    node: (name: string) =>
      idOf("SELECT node_id AS id FROM graph_nodes WHERE name = ? ORDER BY created_at", name),
    /** The id of the event of this title. */
    event: (title: string) =>
      idOf("SELECT event_id AS id FROM memory_events WHERE title = ?", title),
    /** Loads the window anew at an address of the workspace. */
    show: (address: Address = {}) => show(page, address),
    close: () => running.disposeAsync(),
    [Symbol.asyncDispose]: () => running.disposeAsync(),
  };
}

export async function show(page: Page, address: Address): Promise<void> {
  const search = new URLSearchParams();
  for (const [key, value] of Object.entries(address)) {
    search.set(key, typeof value === "string" ? value : JSON.stringify(value));
  }
  const hash = JSON.stringify(`#/workspace?${search.toString()}`);
  // Past the router, which would begin to draw the screen that the reload then takes away.
  await page.evaluate(`History.prototype.replaceState.call(history, null, "", ${hash})`);
  await page.reload();
  await page.locator("main").first().waitFor();
}
