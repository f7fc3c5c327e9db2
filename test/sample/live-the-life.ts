import { cpSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { dictionaryRoutes, graphRoutes, ingestRoutes, sourceRoutes } from "#api";
import { replaceFile } from "#disk";
import { daysBack, LIFE, pictureOf, type LifeRecord } from "../samples/life/index.ts";
import { REMEMBER } from "./chatting.ts";
import { sampleProgram } from "./program.ts";
import { putLifeModel } from "./sentence-model.ts";
import { userOf, type User } from "./user.ts";

/**
 * Gives the real program every record of the life, each on its day, and leaves in `folder` the library
 * (`data`), the sentence model (`model`) and the ids of its records by their keys (`records.json`).
 */
export async function liveTheLife(folder: string): Promise<void> {
  mkdirSync(folder, { recursive: true });
  const clock = join(folder, "clock");
  const goTo = ({ daysAgo }: LifeRecord) => {
    const hour = 10 + (daysAgo % 11);
    const then = new Date(`${daysBack(daysAgo)}T${hour}:${10 + (daysAgo % 47)}`);
    replaceFile(clock, String(Date.now() - then.getTime()));
  };
  goTo(LIFE[0]!);
  const NODE_OPTIONS = `--import=${import.meta.resolve("./shifted-clock.ts")}`;
  const model = join(folder, "model");
  putLifeModel(model);
  await using sample = await sampleProgram({
    env: { NODE_OPTIONS, STAND_IN_CLOCK: clock, STAND_IN_EMBEDDING: model },
  });
  const page = await sample.program.start();
  const user = await userOf(page);

  const ids: Record<string, string> = {};
  for (const record of LIFE) {
    goTo(record);
    await give(user, record);
    const [newest] = (await user.ask(sourceRoutes.list, { query: { limit: 1 } })).body.items;
    const expected = record.reading ? "done" : "failed";
    if (newest?.extractStatus !== expected || Object.values(ids).includes(newest.sourceId)) {
      throw new Error(`The record "${record.key}" is not ${expected}: ${newest?.lastError}`);
    }
    ids[record.key] = newest.sourceId;
    await explainWords(user, record);
    await growTopics(user);
  }
  await sample.program.stop();
  cpSync(join(sample.program.userData, "profiles/default/data"), join(folder, "data"), {
    recursive: true,
  });
  replaceFile(join(folder, "records.json"), JSON.stringify(ids));
}

async function give(user: User, record: LifeRecord): Promise<void> {
  if ("told" in record) {
    await user.chat(REMEMBER + record.told);
    return;
  }
  const body = new FormData();
  const content = "svg" in record ? await pictureOf(record) : record.content;
  body.append("files", new File([Buffer.from(content)], record.file));
  const { uploadId } = (await user.ask(ingestRoutes.upload, { body })).body;
  await user.jobEnd((await user.ask(ingestRoutes.commit, { params: { uploadId } })).body);
}

/** A name that the user has explained leads to the same entity in every later record. */
async function explainWords(user: User, { confirms = {} }: LifeRecord): Promise<void> {
  for (const [term, choice] of Object.entries(confirms)) {
    const { items } = (await user.ask(dictionaryRoutes.listPending)).body;
    const card = items.find((one) => one.term === term);
    if (!card) throw new Error(`The program doesn't ask about "${term}"`);
    await user.ask(dictionaryRoutes.answer, {
      params: { entryId: card.entryId },
      body: { choice },
    });
  }
}

/** Memories that are alike today become a topic when a later record finds them still together. */
async function growTopics(user: User): Promise<void> {
  for (;;) {
    const { code, error } = (await user.ask(graphRoutes.link, { body: {} })).body;
    if (!error) return;
    // The program's own pass, which follows every record, came first.
    if (code !== "graph_link_running") throw new Error(`The topics don't grow: ${error}`);
    await wait(20);
  }
}
