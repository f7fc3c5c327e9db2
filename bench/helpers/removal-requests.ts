import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { sourceRoutes } from "#api";
import { deleteMemorySources } from "#managing";
import { getStoreProvider } from "#store";
import { serveLibrary } from "#test/served-library";
import { watched } from "./watched.ts";

type Library = Awaited<ReturnType<typeof serveLibrary>>;
type Way = { remove(sourceIds: string[]): unknown; wipe(): unknown };

/** So many records are deleted one by one in each way; the median counts. */
const SINGLES = 15;
/** So often 200 records are deleted and the library is wiped in each way; the quickest time counts. */
const ROUNDS = 3;

const openStore = () => getStoreProvider().open("local");

const bare = (): Way => ({
  remove: (sourceIds) => deleteMemorySources(openStore(), { sourceIds, mode: "exclusive" }),
  wipe() {
    openStore().admin.wipeMemory();
    openStore().admin.compactAfterWipe();
  },
});

async function succeed(asked: Promise<{ status: number }>): Promise<void> {
  const { status } = await asked;
  if (status !== 200) throw new Error(`The request answered ${status}`);
}

function requests({ ask }: Library): Way {
  return {
    remove(sourceIds) {
      const body = { sourceIds, mode: "exclusive", confirmCount: sourceIds.length } as const;
      return succeed(ask(sourceRoutes.delete, { body }));
    },
    wipe: () => succeed(ask(sourceRoutes.wipeAll, { body: { confirm: "清除" } })),
  };
}

async function serveCopy(file: string): Promise<Library> {
  const library = await serveLibrary();
  copyFileSync(file, join(library.folder, "kestrilon.db"));
  return library;
}

function eraseNow(): Promise<unknown> {
  openStore().erasure.begin();
  return openStore().erasure.settled();
}

/** How long the work takes, once the words of earlier deletions have left the file. */
async function timed(work: () => unknown): Promise<number> {
  await eraseNow();
  const start = performance.now();
  await work();
  return performance.now() - start;
}

const median = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(SINGLES / 2)]!;
const quickest = (rounds: { deletion: number; wipe: number }[], step: "deletion" | "wipe") =>
  Math.min(...rounds.map((times) => times[step]));

function print(name: string, ms: number, bareMs: number): void {
  const times = (ms / bareMs).toFixed(2);
  console.log(
    `${name}: ${ms.toFixed(0)} ms, ${times} times the bare ${bareMs.toFixed(0)} ms (at most 1.3)`,
  );
}

async function compareSingles(file: string, sourceIds: string[]): Promise<void> {
  await using library = await serveCopy(file);
  const alone: number[] = [];
  const asked: number[] = [];
  const left = [...sourceIds];
  for (let single = 0; single < SINGLES; single++) {
    alone.push(await timed(() => bare().remove(left.splice(0, 1))));
    asked.push(await timed(() => requests(library).remove(left.splice(0, 1))));
  }
  print("delete one record", median(asked), median(alone));
}

/** Removes the records and then everything from a copy of the library; returns both times. */
async function removeFromCopy(file: string, sourceIds: string[], wayIn: (library: Library) => Way) {
  await using library = await serveCopy(file);
  const way = wayIn(library);
  const preview = () => library.ask(sourceRoutes.previewDeletion, { body: { sourceIds } });
  await preview();
  await watched(`preview of ${sourceIds.length} records`, preview);
  const deletion = await timed(() => way.remove(sourceIds));
  await watched("their words leave the file (holds of at most 50 ms)", eraseNow);
  return { deletion, wipe: await timed(() => way.wipe()) };
}

/**
 * Prints the requests that remove records next to their bare operations, on copies of a library. The two
 * ways take turns, so that a busy machine slows both alike.
 */
export async function compareRemovalRequests(file: string, sourceIds: string[]): Promise<void> {
  await compareSingles(file, sourceIds);
  const many = sourceIds.slice(0, 200);
  const alone = [];
  const asked = [];
  for (let round = 0; round < ROUNDS; round++) {
    alone.push(await removeFromCopy(file, many, bare));
    asked.push(await removeFromCopy(file, many, requests));
  }
  print(`delete ${many.length}`, quickest(asked, "deletion"), quickest(alone, "deletion"));
  print("wipe", quickest(asked, "wipe"), quickest(alone, "wipe"));
}
