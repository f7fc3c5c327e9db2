import { setTimeout as wait } from "node:timers/promises";
import { isPaused } from "#backup";
import { diskFullText } from "#disk";
import { setEngineResolver, setVerifierResolver } from "#engine";
import { endReplacedViews } from "#managing";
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
import { createEngines, createHarness, type Engines, type Harness } from "./harness.ts";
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
  /** The library's chats, once they are ready: ask anew after each wait. */
  readonly harness: Harness | null;
  /** Settles when chats and background work are ready too; never rejects. */
  ready: Promise<void>;
  /** Whether closing now would cut off a record or an agent. */
  hasActiveTasks: () => boolean;
  /** The number of records that are being read. */
  runningCount: () => Promise<number>;
  hasSource: (sourceId: string) => Promise<boolean>;
  close: () => Promise<void>;
}

/** How long chats and models wait, so that they don't slow down the window's first screen. */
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
  const library = new OpenLibrary(options);
  await library.serve();
  library.prepare();
  return library;
}

class OpenLibrary implements LibraryHandle {
  readonly #options: LibraryOptions;
  /** A restored library does nothing by itself until the user says so; it is opened anew then. */
  readonly #isAutomatic: boolean;
  server!: LocalServer;
  harness: Harness | null = null;
  #engines: Engines | undefined;
  #search: SemanticRetrieval | null = null;
  #resumeWaiting: ResumeWaiting | undefined;
  /** Why there are no chats. */
  #failure: string | undefined;
  ready: Promise<void> = Promise.resolve();

  /** Settles when somebody asks for chats or models. */
  readonly #wanted = Promise.withResolvers<void>();
  readonly #closing = Promise.withResolvers<null>();
  #isClosed = false;
  /** What works in the background; it ends before the chats and the server do. */
  readonly #started = new DisposableStack();

  constructor(options: LibraryOptions) {
    this.#options = options;
    this.#isAutomatic = !isPaused(options.userData, options.profileId);
  }

  get dirs(): LibraryDirs {
    return this.#options.dirs;
  }

  async serve(): Promise<void> {
    const { userData, profileId, dirs, token, port, maintenance, center } = this.#options;
    // A damaged notifications file must not keep the library from opening.
    void Promise.try(() => center?.setScope({ profileId })).catch(logAs("通知出错:"));
    const cache = process.env["KESTRILON_EMBEDDING_CACHE_DIR"] || embeddingCache(userData);
    const cliHome = this.#options.cliHome ?? "";
    const profileName = (id: string) =>
      readProfiles(userData).profiles.find((profile) => profile.id === id)?.name;
    const onQuestionAhead = () => void this.#search?.warm();
    const service = await this.#options.external?.service();
    this.server = await startLocalServer({
      dataDir: dirs.data,
      token,
      port,
      env: { KESTRILON_EMBEDDING_CACHE_DIR: cache, KESTRILON_CLI_HOME: cliHome },
      mounts: [this.#chatsMount(onQuestionAhead), ...(this.#options.mounts ?? [])],
      externalTools: service && { service, profileId, profileName, onQuestionAhead },
      maintenance,
      taskBlockReason: blockReasonOf(this.#options),
      plovik: this.#isAutomatic ? plovikOptions(this.#options, profileName(profileId)) : undefined,
    });
    log(`local api at ${this.server.origin} (${dirs.data})`);
    if (center)
      this.#started.defer(observeProcessing(center, profileId, openLocalMemoryContext(), notices));
  }

  #chatsMount(onQuestionAhead: () => void) {
    return harnessMount({
      state: () => {
        this.#wanted.resolve();
        return { harness: this.harness, failure: this.#failure };
      },
      onQuestionAhead,
      onCall: (call) => this.#resumeWaiting?.onRpc(call),
    });
  }

  /** Lets chats, models and interrupted work follow in the background. */
  prepare(): void {
    const assembled = this.#assemble().catch((error: unknown) => {
      this.#failure = diskFullText(error) ?? messageOf(error);
      log(`harness 启动失败:${stackOf(error)}`);
      return null;
    });
    // Search ends with its store, so it starts anew when the library is rebuilt.
    const search = () => (this.#search = startSearch(this.#options.userData));
    this.#started.defer(notices.onLibraryRebuilt(search));
    setTranscriber(hostTranscriber(this.#options));
    setVerifierResolver(hostVerifierResolver(this.#options));
    setImageThumbnailer(hostImageThumbnailer);
    // A record that arrives meanwhile waits for the models; it isn't told that there are none.
    setEngineResolver(async (choice) => {
      this.#wanted.resolve();
      await assembled;
      if (this.#isClosed || this.#options.maintenance() || !this.#engines) return null;
      return resolvePipelineEngine(this.#engines, choice);
    });
    this.ready = this.#resumeWork(assembled).catch(logAs("harness 启动失败:"));
  }

  /** Makes the models and the chats, once they are asked for or the first screen stands. */
  async #assemble(): Promise<Harness | null> {
    const firstScreen = wait(FIRST_SCREEN_MS, null, { ref: false });
    await Promise.race([this.#wanted.promise, firstScreen, this.#closing.promise]);
    const env = await Promise.race([this.#options.shellEnv, this.#closing.promise]);
    if (!env || this.#isClosed) return null;
    const memory = openLocalMemoryContext();
    this.#search = startSearch(this.#options.userData);
    const { token, origin } = this.server;
    const whole = { ...this.#options, token, mcpUrl: `${origin}/mcp`, env, memory };
    this.#engines = createEngines(whole);
    return createHarness(whole, this.#engines);
  }

  /** Takes up what an earlier run left, and begins the library's upkeep. */
  async #resumeWork(assembled: Promise<Harness | null>): Promise<void> {
    const { center, profileId } = this.#options;
    const harness = await assembled;
    this.harness = harness;
    if (this.#isClosed) return;
    if (harness) log("harness ready");
    if (harness && center)
      this.#started.defer(observeConversations(center, profileId, harness.manager));
    // Also without chats: records that stayed queued would keep the library busy for good.
    await recoverRecords(this.#isAutomatic).catch(logAs("恢复中断的整理失败:"));
    if (this.#isClosed || !harness || !this.#isAutomatic) return;
    const hasModel = async () => (await harness.pipelineEngine(null)) !== null && !this.#isClosed;
    this.#resumeWaiting = createResumeWaiting(hasModel, () => postResume(this.server));
    this.#started.defer(this.#resumeWaiting.dispose);
    // A model may have been configured just before the last exit.
    this.#resumeWaiting.touch();
    this.#started.defer(maintainTopics());
    void Promise.try(() => endReplacedViews(openLocalMemoryContext().store)).catch(
      logAs("旧观点没有整理:"),
    );
  }

  hasActiveTasks(): boolean {
    if (this.harness?.manager.hasActiveTasks()) return true;
    try {
      return this.server.hasActiveTasks();
    } catch {
      // A library that can't be read runs nothing, and the user must be able to replace or leave it.
      return false;
    }
  }

  runningCount(): Promise<number> {
    return runningCount(this.server);
  }

  hasSource(sourceId: string): Promise<boolean> {
    return hasSource(this.server, sourceId);
  }

  readonly close = async (): Promise<void> => {
    this.#isClosed = true;
    this.#closing.resolve(null);
    const quiet = this.server.quiesce();
    await this.ready;
    this.#started.dispose();
    await quiet;
    const open = this.harness;
    this.harness = null;
    await open?.dispose().catch(logAs("harness dispose failed: "));
    await this.server.close().catch(logAs("local server close failed: "));
  };
}
