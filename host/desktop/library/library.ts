import { setTimeout as wait } from "node:timers/promises";
import { isPaused } from "#backup";
import { diskFullText } from "#disk";
import { setEngineResolver, setVerifierResolver } from "#engine";
import * as notices from "#memory";
import { observeConversations, observeProcessing } from "#notifications";
import { log, stackOf } from "#platform";
import type { SemanticRetrieval } from "#recall";
import { setImageThumbnailer, setTranscriber } from "#records";
import {
  openLocalMemoryContext,
  recoverInterruptedIngest,
  startLocalGraphMaintenance,
  startLocalServer,
  type LocalServer,
} from "#server";
import { messageOf } from "#text";
import { readProfiles } from "../profiles.ts";
import { harnessMount } from "./harness-mount.ts";
import { createEngines, createHarness, type Harness } from "./harness.ts";
import { hostImageThumbnailer } from "./image-thumbnailer.ts";
import type { LibraryDirs } from "./library-dirs.ts";
import { blockReasonOf, type LibraryOptions } from "./library-options.ts";
import { hasSource, postResume, runningCount } from "./own-requests.ts";
import { plovikOptions } from "./plovik.ts";
import { resolvePipelineEngine } from "./pipeline-engine.ts";
import { createResumeWaiting, type ResumeWaiting } from "./resume-waiting.ts";
import { embeddingCache, startSearch } from "./semantic-search.ts";
import { hostTranscriber } from "./transcriber.ts";
import { hostVerifierResolver } from "./verifier.ts";

export { createCredentials } from "./models.ts";

export interface LibraryHandle {
  dirs: LibraryDirs;
  server: LocalServer;
  /** The library's chats, once they stand: ask anew after each wait. */
  readonly harness: Harness | null;
  /** Settles, never failing, when everything behind the server stands. */
  ready: Promise<void>;
  /** Whether closing now would cut off a record or an agent. */
  hasActiveTasks: () => boolean;
  /** The number of records that are being read. */
  runningCount: () => Promise<number>;
  hasSource: (sourceId: string) => Promise<boolean>;
  close: () => Promise<void>;
}

/** By then the window has loaded what it draws first; chats and models would hold that up. */
const FIRST_SCREEN_MS = 700;

const logAs = (what: string) => (error: unknown) => log(`${what}${stackOf(error)}`);

async function recoverRecords(resume: boolean): Promise<void> {
  const resumed = (await recoverInterruptedIngest({ resume }))?.resumed ?? 0;
  if (resumed > 0) log(`恢复了 ${resumed} 条中断的整理`);
}

/** Keeps the topics current, also those of a library that is rebuilt meanwhile; returns the way to stop. */
function maintainTopics(): () => void {
  let stop: (() => void) | undefined;
  const forget = notices.onLibraryRebuilt((store) => (stop = startLocalGraphMaintenance(store)));
  try {
    stop = startLocalGraphMaintenance(openLocalMemoryContext().store);
  } catch (error) {
    log(`图谱维护没有启动:${stackOf(error)}`);
  }
  return () => {
    forget();
    stop?.();
  };
}

/**
 * Opens a library. It is served when this returns; chats, models and the recovery of interrupted
 * work follow in the background, so that the window's first data never waits for them.
 */
export async function openLibrary(options: LibraryOptions): Promise<LibraryHandle> {
  const { userData, profileId, dirs, token, port, maintenance, center } = options;
  /** A restored library does nothing by itself until the user says so; it is opened anew then. */
  const isAutomatic = !isPaused(userData, options.profileId);
  // A file of notifications that is damaged further in must not keep the library shut.
  void Promise.try(() => center?.setScope({ profileId })).catch(logAs("通知出错:"));
  const closing = Promise.withResolvers<null>();
  const wanted = Promise.withResolvers<void>();
  /** What the steps of `prepare` have started; it ends before the chats and the server do. */
  const started = new DisposableStack();
  let closed = false;
  let harness: Harness | null = null;
  let engines: ReturnType<typeof createEngines> | undefined;
  let failure: string | undefined;
  let resumeWaiting: ResumeWaiting | undefined;
  let search: SemanticRetrieval | null = null;

  const onQuestionAhead = () => void search?.warm();
  const mount = harnessMount({
    state() {
      wanted.resolve();
      return { harness, failure };
    },
    onQuestionAhead,
    onCall: (call) => resumeWaiting?.onRpc(call),
  });
  const cache = process.env["KESTRILON_EMBEDDING_CACHE_DIR"] || embeddingCache(userData);
  const env = { KESTRILON_EMBEDDING_CACHE_DIR: cache, KESTRILON_CLI_HOME: options.cliHome ?? "" };
  const mounts = [mount, ...(options.mounts ?? [])];
  const service = await options.external?.service();
  const profileName = (id: string) =>
    readProfiles(userData).profiles.find((profile) => profile.id === id)?.name;
  const externalTools = service && { service, profileId, profileName, onQuestionAhead };
  const server = await startLocalServer({
    dataDir: dirs.data,
    token,
    port,
    env,
    mounts,
    externalTools,
    maintenance,
    taskBlockReason: blockReasonOf(options),
    plovik: isAutomatic ? plovikOptions(options, profileName(profileId)) : undefined,
  });
  log(`local api at ${server.origin} (${dirs.data})`);
  if (center)
    started.defer(observeProcessing(center, profileId, openLocalMemoryContext(), notices));

  async function assemble(): Promise<Harness | null> {
    const firstScreen = wait(FIRST_SCREEN_MS, null, { ref: false });
    await Promise.race([wanted.promise, firstScreen, closing.promise]);
    const env = await Promise.race([options.shellEnv, closing.promise]);
    if (!env || closed) return null;
    const memory = openLocalMemoryContext();
    search = startSearch(userData);
    const mcpUrl = `${server.origin}/mcp`;
    const whole = { ...options, token: server.token, mcpUrl, env, memory };
    engines = createEngines(whole);
    return createHarness(whole, engines);
  }
  const assembled = assemble().catch((error: unknown) => {
    failure = diskFullText(error) ?? messageOf(error);
    log(`harness 启动失败:${stackOf(error)}`);
    return null;
  });
  // What works in the background ends with the store that it began on.
  started.defer(notices.onLibraryRebuilt(() => (search = startSearch(userData))));
  setTranscriber(hostTranscriber(options));
  setVerifierResolver(hostVerifierResolver(options));
  setImageThumbnailer(hostImageThumbnailer);
  // A record that arrives meanwhile waits for the models; it isn't told that there are none.
  setEngineResolver(async (choice) => {
    wanted.resolve();
    await assembled;
    return closed || maintenance() || !engines ? null : resolvePipelineEngine(engines, choice);
  });

  async function prepare(): Promise<void> {
    harness = await assembled;
    if (closed) return;
    if (harness) log("harness ready");
    if (harness && center) started.defer(observeConversations(center, profileId, harness.manager));
    // Also without chats: records that stayed queued would keep the library busy for good.
    await recoverRecords(isAutomatic).catch(logAs("恢复中断的整理失败:"));
    if (closed || !harness || !isAutomatic) return;
    const { pipelineEngine } = harness;
    const hasModel = async () => (await pipelineEngine(null)) !== null && !closed;
    resumeWaiting = createResumeWaiting(hasModel, () => postResume(server));
    started.defer(resumeWaiting.dispose);
    // A model may have been configured just before the last exit.
    resumeWaiting.touch();
    started.defer(maintainTopics());
  }
  const ready = prepare().catch(logAs("harness 启动失败:"));

  return {
    dirs,
    server,
    get harness() {
      return harness;
    },
    ready,
    hasActiveTasks() {
      if (harness?.manager.hasActiveTasks()) return true;
      try {
        return server.hasActiveTasks();
      } catch {
        // Nothing runs in a library that can't be opened, and that is the one to be replaced or left.
        return false;
      }
    },
    runningCount: () => runningCount(server),
    hasSource: (sourceId) => hasSource(server, sourceId),
    async close() {
      closed = true;
      closing.resolve(null);
      const quiet = server.quiesce();
      await ready;
      started.dispose();
      await quiet;
      const open = harness;
      harness = null;
      await open?.dispose().catch(logAs("harness dispose failed: "));
      await server.close().catch(logAs("local server close failed: "));
    },
  };
}
