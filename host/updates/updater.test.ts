import { readdirSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { t } from "#test/english";
import { newSigningKey, startFeed, tinyProject, type StandInFeed } from "#test/stand-in-feed";
import { createUpdater, DESCRIPTION_FILE, openFeed } from "#updates";
import { compareVersions } from "./versions.js";

// One test fakes the clock, which must not reach the next.
afterEach(() => void vi.useRealTimers());

const NEWER = { version: "1.1.0" };

function updaterOf({ settings }: StandInFeed) {
  const restart = vi.fn<() => void>();
  const options = {
    t,
    currentVersion: "1.0.0",
    // Consent is given at once, so a finished download leads straight to `restart`.
    autoInstall: async () => true,
    restart,
    onChange() {},
  };
  return { ...createUpdater({ feed: openFeed(settings), ...options }), restart };
}

// Expected order of the first version against the second. Spaces, a leading "v", build data and
// letter case don't count, and staging numbers compare as numbers, 2 before 10. Different
// prerelease labels, or a version without three parts, give 0.
test.each([
  ["0.0.41", "0.0.40", 1],
  ["1.10.0", "1.9.9", 1],
  [" v1.2.3", "1.2.3+build", 0],
  ["1.2.3-staging.4", "1.2.3", -1],
  ["1.2.3-STAGING.2", "1.2.3-staging.10", -1],
  ["1.2.3-beta.1", "1.2.3-staging.2", 0],
  ["1.2", "1.0.0", 0],
])("%s against %s is %i", (a, b, order) => {
  // Swapping the two must flip the sign. `|| 0` turns the -0 that comes of negating 0 into 0,
  // which `toEqual` tells apart.
  expect([compareVersions(a, b), compareVersions(b, a)]).toEqual([order, -order || 0]);
});

/**
 * A bad description fails the check, so nothing is offered; a bad archive fails only the download,
 * and the release stays on offer.
 */
const unsigned = { available: null, checkError: expect.stringContaining("not signed") };
const failed = (why: string) => ({ available: NEWER, error: expect.stringContaining(why) });

// The changed archive keeps its length, so only the digest can give it away, while the longer one
// is cut off during the fetch.
test.each<[string, (feed: StandInFeed) => unknown, object]>([
  ["another key", (feed) => feed.publish(NEWER, undefined, newSigningKey()), unsigned],
  [
    "a changed description",
    ({ files }) =>
      files.set(
        DESCRIPTION_FILE,
        (files.get(DESCRIPTION_FILE) as string).replace("1.1.0", "1.2.0"),
      ),
    unsigned,
  ],
  [
    "a changed archive",
    (feed) => feed.files.set("release.zip", feed.publish(NEWER).with(40, 7)),
    failed("not the one"),
  ],
  [
    "a longer archive",
    ({ files }) => files.set("release.zip", new Uint8Array(2 ** 20)),
    failed("longer"),
  ],
  [
    "a connection that is lost",
    ({ files }) => files.set("release.zip", null),
    failed("No connection to 127.0.0.1"),
  ],
  ["no archive", ({ files }) => files.delete("release.zip"), failed("404")],
  [
    "an entry outside",
    (feed) => feed.publish(NEWER, { ...tinyProject("1.1.0"), "../../../out": "x" }),
    failed("leaves its folder"),
  ],
  [
    "packages that don't install",
    (feed) => feed.publish(NEWER, { "scripts/start.mjs": "throw 'offline'" }),
    failed("could not be prepared"),
  ],
  [
    "an older version",
    (feed) => feed.publish({ version: "0.9.0" }),
    { available: null, checkError: null },
  ],
  [
    "a version that can't be read",
    (feed) => feed.publish({ version: "2.0" }),
    { available: null, checkError: null },
  ],
])("of a feed with %s nothing is installed or left behind", async (_, spoil, state) => {
  using feed = await startFeed();
  // A good release comes first, so that spoiling has something to alter.
  feed.publish(NEWER);
  spoil(feed);
  const updater = updaterOf(feed);
  await updater.check();
  // The rejection speaks only of the download; the precise cause is looked for in the state.
  await expect(updater.download()).rejects.toThrow(/download/i);
  expect(updater.state()).toMatchObject({ downloading: null, downloaded: false, ...state });
  expect(updater.restart).not.toHaveBeenCalled();
  const left = readdirSync(feed.ownFolder, { recursive: true, withFileTypes: true });
  // Empty folders may stay; files may not.
  expect(left.filter((entry) => entry.isFile())).toEqual([]);
});

test("within ten minutes only a forced check asks the feed again, and checks at one time share a request", async () => {
  using feed = await startFeed();
  // Only `performance` is faked, so the timers behind real requests keep running.
  vi.useFakeTimers({ toFake: ["performance"] });
  const updater = updaterOf(feed);
  await Promise.all([updater.check(), updater.check(true)]);
  feed.publish({
    ...NEWER,
    releaseNotes: [{ version: "1.1.0", note: "Faster" }, {}, { note: " Smaller " }],
  });
  // The earlier failure is reused too, although a release has been published since.
  expect(await updater.check()).toMatchObject({ checkError: "HTTP 404" });
  expect(await updater.check(true)).toMatchObject({
    checkError: null,
    available: { notes: "1.1.0\nFaster\n\nSmaller" },
  });
  vi.advanceTimersByTime(600_000);
  await updater.check();
  // One for the first pair, one for the forced check, one after 600,000 ms; the unforced check in
  // between asked nothing.
  expect(feed.asked).toHaveLength(3);
});

test("a release that appears during a download does not pass for the downloaded one", async () => {
  using feed = await startFeed();
  const archive = feed.publish(NEWER);
  const held = Promise.withResolvers<Uint8Array>();
  feed.files.set("release.zip", held.promise);
  const updater = updaterOf(feed);
  await updater.check();
  const downloads = [updater.download(), updater.download()];
  // The new release must appear only once the old archive has been requested, or the download
  // would not be under way.
  await expect.poll(() => feed.asked).toContain("release.zip");
  feed.publish({ version: "1.2.0" });
  await updater.check(true);
  held.resolve(archive);
  await Promise.all(downloads);
  expect(updater.state()).toMatchObject({ available: NEWER, downloaded: true });
  // Two calls for the same download end in a single restart.
  expect(updater.restart).toHaveBeenCalledOnce();
  expect(await updater.check(true)).toMatchObject({
    available: { version: "1.2.0" },
    downloaded: false,
  });
});
