/*
 * Compares deleting and wiping through the API's routes with the same operations called directly
 * on the store. Both stand behind one shape, Way, so that the same steps and the same clock serve
 * them. Each way gets its own copy of the library and goes through a preview, single deletions,
 * one large deletion and a wipe, in this order. The store comes from getStoreProvider and not from
 * a round's library object, so the two rounds run one after the other.
 */
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { sourceRoutes } from "#api";
import { deleteMemorySources } from "#managing";
import { getStoreProvider } from "#store";
import { serveLibrary } from "#test/served-library";
import { watched } from "./watched.ts";

type Library = Awaited<ReturnType<typeof serveLibrary>>;
type Way = { remove(sourceIds: string[]): unknown; wipe(): unknown };

/** So many records are deleted one by one; the median counts. */
const SINGLES = 7;

const openStore = () => getStoreProvider().open("local");

const bare = (): Way => ({
  remove: (sourceIds) => deleteMemorySources(openStore(), { sourceIds, mode: "exclusive" }),
  wipe() {
    openStore().admin.wipeMemory();
    openStore().admin.compactAfterWipe();
  },
});

/**
 * Throws on any other status, so that a refused request cannot pass for a fast removal.
 */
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

/** Removes one record, 200 records and everything from a copy of the library; returns the three times. */
async function removeFromCopy(file: string, sourceIds: string[], wayIn: (library: Library) => Way) {
  await using library = await serveLibrary();
  // Copied before the first use of the store, so that the round works on the copy and the given
  // file keeps its records.
  copyFileSync(file, join(library.folder, "kestrilon.db"));
  const way = wayIn(library);
  const { erasure } = openStore();
  // Starts behind the records that are deleted singly, at index 7, so none is removed twice. The
  // list needs 207 ids for a full 200.
  const many = sourceIds.slice(SINGLES, SINGLES + 200);
  async function timed(work: () => unknown): Promise<number> {
    // Finishes the erasure that an earlier removal left behind, so that its work does not fall
    // into this one's time.
    erasure.begin();
    await erasure.settled();
    const start = performance.now();
    await work();
    return performance.now() - start;
  }

  const preview = () => library.ask(sourceRoutes.previewDeletion, { body: { sourceIds: many } });
  await preview();
  await watched(`preview of ${many.length} records`, preview);
  const singles = [];
  for (const id of sourceIds.slice(0, SINGLES)) singles.push(await timed(() => way.remove([id])));
  const one = singles.toSorted((a, b) => a - b)[Math.floor(SINGLES / 2)]!;
  const all = await timed(() => way.remove(many));
  // Erases the words of the 200 under watch. Otherwise the wipe's own preparation would do it,
  // unseen. The wipe comes last because it leaves nothing to remove.
  erasure.begin();
  await watched("their words leave the file (holds of at most 50 ms)", () => erasure.settled());
  return { "delete one record": one, "delete 200": all, wipe: await timed(() => way.wipe()) };
}

/** Prints the requests that remove records next to their bare operations, each on its own copy of a library. */
export async function compareRemovalRequests(file: string, sourceIds: string[]): Promise<void> {
  const alone = await removeFromCopy(file, sourceIds, bare);
  const asked = await removeFromCopy(file, sourceIds, requests);
  for (const name of Object.keys(alone) as (keyof typeof alone)[]) {
    const [ms, bareMs] = [asked[name], alone[name]];
    const times = (ms / bareMs).toFixed(2);
    console.log(
      `${name}: ${ms.toFixed(0)} ms, ${times} times the bare ${bareMs.toFixed(0)} ms (at most 1.3)`,
    );
  }
}
