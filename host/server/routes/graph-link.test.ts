/*
 * Follows the linking of notes into topics through its routes, from uploaded files to a named
 * topic, and through the ways a run can be refused, fail or be ended. A scripted engine takes the
 * place of the language model, and a small model in a temporary folder that of the embedding
 * model. Engine and model are set for the whole process, so the helpers register their own
 * clean-up with `onTestFinished`. Naming calls go to a mock, with which a test can delay, fail or
 * count them.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { graphRoutes, ingestRoutes, sourceRoutes } from "#api";
import { setEngineResolver } from "#engine";
import { setModelFiles } from "#recall";
import { getStoreProvider } from "#store";
import { readWindow } from "#test/reading-model";
import { topicGarden } from "#test/samples/topics";
import { scriptedEngine, useEngine } from "#test/scripted-engine";
import { serveLibrary } from "#test/served-library";
import { lendModel, putSmallModel } from "#test/small-model";
import { CANDIDATES, type SemanticCandidate } from "#topics";

const { link, linkPreview, linkStatus } = graphRoutes;
const NAMED = { name: "Kilns", description: "About kilns" };

/**
 * Puts a small embedding model into a new folder and lends it to this test. Afterwards the loaded
 * files, the environment variable and the folder go, since the next test relies on having no
 * model.
 */
function lendSmallModel(): void {
  const cache = mkdtempSync(join(tmpdir(), "kestrilon-model-"));
  putSmallModel(cache);
  lendModel(cache);
  onTestFinished(() => {
    setModelFiles(null);
    delete process.env["KESTRILON_EMBEDDING_CACHE_DIR"];
    rmSync(cache, { recursive: true });
  });
}

/**
 * A naming prompt begins like "kiln-3: ". The notes themselves say "kiln-3 kiln furnace kiln",
 * without the colon.
 */
const isNaming = (text: string) => /^kiln-\d+: /.test(text);

/** A model that reads records by itself; the test answers its naming calls. */
function namingModel() {
  // Answers with `NAMED` unless a test sets another result for the next call.
  const name = vi.fn<(signal?: AbortSignal) => Promise<object>>(() => Promise.resolve(NAMED));
  useEngine(scriptedEngine((text, signal) => (isNaming(text) ? name(signal) : readWindow(text))));
  onTestFinished(() => setEngineResolver(null));
  return name;
}

test("twelve alike notes become a topic once their three days are over", async () => {
  lendSmallModel();
  const name = namingModel();
  await using library = await serveLibrary();
  const { ask } = library;
  const form = new FormData();
  for (let at = 0; at < 12; at++) {
    form.append("files", new File([`kiln-${at} kiln furnace kiln`], `${at}.txt`));
  }
  const { uploadId } = (await ask(ingestRoutes.upload, { body: form })).body;
  const params = { uploadId };
  await library.jobEnd((await ask(ingestRoutes.commit, { params, body: {} })).body);
  // The upload sets off a linking run by itself. The test waits until that has ended, as a run in
  // progress would have the preview refused.
  await expect
    .poll(async () => (await ask(linkStatus)).body)
    .toEqual({ running: false, runId: expect.any(String), progress: null });
  expect((await ask(linkPreview)).body).toMatchObject({
    analyzed: 12,
    stale: false,
    engineKind: "api",
  });
  // The notes have been analysed, but their group is too young to become a topic, so no name has
  // been asked for.
  expect(name).not.toHaveBeenCalled();

  const { settings } = getStoreProvider().open("local");
  const [candidate] = settings.get(`${CANDIDATES}2`) as SemanticCandidate[];
  // Moves the start of the group's stable time back by 3 × 86,400,000 ms, exactly three days,
  // instead of waiting for them to pass.
  const stableSince = new Date(Date.now() - 3 * 86_400_000).toISOString();
  settings.set(`${CANDIDATES}2`, [{ ...candidate, stableSince }]);
  name.mockRejectedValueOnce(new Error("The vendor is down"));
  // A failed naming doesn't fail the request. The answer is still 200, counts the group as skipped
  // and carries the error, and the preview stays stale so that the next run has work to do.
  expect(await ask(link)).toMatchObject({
    status: 200,
    body: { clusters: { skipped: 1 }, error: "The vendor is down" },
  });
  expect((await ask(linkPreview)).body.stale).toBe(true);

  // Holds the naming call open, which keeps the run going while the other requests are tried.
  const answer = Promise.withResolvers<object>();
  // Clearing the earlier calls lets the count further down begin here.
  name.mockClear().mockReturnValueOnce(answer.promise);
  const run = ask(link);
  await expect.poll(() => name).toHaveBeenCalled();
  const wipe = ask(sourceRoutes.wipeAll, { body: { confirm: "清除" } });
  // While one run is going on, a second run, a preview and the wiping of the library are all
  // turned away with the same code.
  for (const refused of await Promise.all([ask(link), ask(linkPreview), wipe])) {
    expect(refused).toMatchObject({ status: 409, body: { code: "graph_link_running" } });
  }
  expect((await ask(linkStatus)).body).toMatchObject({
    running: true,
    progress: { phase: "catalog" },
  });
  answer.resolve(NAMED);
  expect((await run).body).toMatchObject({ clusters: { created: 1 }, assigned: 12, error: null });
  // A repeated run creates nothing and asks for no further name, as the single call counted below
  // confirms.
  expect((await ask(link)).body).toMatchObject({ clusters: { created: 0 }, error: null });
  expect(name).toHaveBeenCalledOnce();

  // The caller may say which model it expects. If another one is in use, the run is refused.
  const expectedModel = { provider: "scripted", model: "another" };
  expect((await ask(link, { body: { expectedModel } })).body.code).toBe(
    "graph_link_preview_changed",
  );
  useEngine(null);
  expect(await ask(link)).toMatchObject({ status: 409, body: { code: "engine_unavailable" } });
});

test("without the embedding model a run answers with a sentence", async () => {
  namingModel();
  await using library = await serveLibrary();
  // No embedding model is lent here, so the run fails although the engine would answer.
  topicGarden(getStoreProvider().open("local")).notes("kiln", 11);
  expect(await library.ask(link)).toMatchObject({
    status: 200,
    body: { analyzed: 11, error: expect.stringContaining("embedding model is not available") },
  });
});

test("closing the library ends a run that waits for its model", async () => {
  await using library = await serveLibrary();
  const garden = topicGarden(getStoreProvider().open("local"));
  garden.notes("kiln", 11);
  // The group is grown as of 2020, so its days of waiting are long over when the run starts.
  await garden.grow({ stableDays: 3, now: "2020-01-01T00:00:00Z" });
  const called = Promise.withResolvers<AbortSignal | undefined>();
  // This promise is never settled; it just hands over the signal. The run can therefore end
  // through the abort alone.
  useEngine(scriptedEngine((_, signal) => new Promise(() => called.resolve(signal))));
  onTestFinished(() => setEngineResolver(null));

  const run = library.ask(link);
  const signal = await called.promise;
  expect(library.server.hasActiveTasks()).toBe(true);
  // Quiescing must abort the model call, after which the waiting request still gets a proper
  // answer with an error in it.
  await library.server.quiesce();
  expect(signal?.aborted).toBe(true);
  expect((await run).body).toMatchObject({ clusters: { created: 0 }, error: expect.any(String) });
});
