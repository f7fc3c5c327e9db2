import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { setEngineResolver } from "#engine";
import { defineMessages, messages } from "#language";
import { onLibraryRebuilt } from "#memory";
import { log, stackOf } from "#platform";
import { startSemanticRetrieval, type SemanticRetrieval } from "#recall";
import { setImageThumbnailer } from "#records";
import {
  openLocalMemoryContext,
  recoverInterruptedIngest,
  startLocalServer,
  type LocalServer,
} from "#server";
import { messageOf } from "#text";
import { createHarness, type Harness } from "./harness.ts";
import { hostImageThumbnailer } from "./image-thumbnailer.ts";
import { libraryDirsFor, type LibraryDirs } from "./library-dirs.ts";
import type { LibraryOptions } from "./library-options.ts";
import { readProfiles } from "../profiles.ts";
import { createResumeWaiting, type ResumeWaiting } from "./resume-waiting.ts";

export { createCredentials } from "./models.ts";

export interface LibraryHandle {
  dirs: LibraryDirs;
  server: LocalServer;
  /** The library's chats, once they stand: ask anew after each wait. */
  readonly harness: Harness | null;
  /** Settles, never failing, when everything behind the server stands. */
  ready: Promise<void>;
  close: () => Promise<void>;
}

const harnessMessages = defineMessages(
  { failed: (reason: string) => `对话服务没有启动:${reason}` },
  { failed: (reason: string) => `The chat service did not start: ${reason}` },
);

/** By then the window has loaded what it draws first; chats and models would hold that up. */
const FIRST_SCREEN_MS = 700;

const embeddingCache = (folder: string) => join(folder, "models", "semantic-embedding");

/** Starts search by meaning; without it, questions are answered by their words. */
function startSearch(userData: string): SemanticRetrieval | null {
  try {
    // Older versions kept the model in each library.
    const folders = readProfiles(userData).profiles.map(({ id }) => libraryDirsFor(userData, id));
    const legacyCacheDirs = folders.map(({ data }) => embeddingCache(data));
    return startSemanticRetrieval(openLocalMemoryContext().store, { legacyCacheDirs });
  } catch (error) {
    log(`语义检索启动失败:${stackOf(error)}`);
    return null;
  }
}

/** Asks the library to go on with every record that waits for a model. */
async function postResume({ origin, token }: LocalServer): Promise<void> {
  const answer = await fetch(`${origin}/api/sources/resume`, {
    method: "POST",
    headers: { authorization: `Bearer ${token}` },
  });
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
}

/**
 * Opens a library. It is served when this returns; chats, models and the recovery of interrupted
 * work follow in the background, so that the window's first data never waits for them.
 */
export async function openLibrary(options: LibraryOptions): Promise<LibraryHandle> {
  const { userData, dirs, token, port } = options;
  const closing = Promise.withResolvers<null>();
  const wanted = Promise.withResolvers<void>();
  let closed = false;
  let harness: Harness | null = null;
  let failure: string | undefined;
  let resumeWaiting: ResumeWaiting | undefined;
  let search: SemanticRetrieval | null = null;

  async function answerHarness(request: Request): Promise<Response> {
    wanted.resolve();
    if (!harness) {
      const error = failure ? messages(harnessMessages).failed(failure) : "harness_not_ready";
      return Response.json({ error }, { status: 503 });
    }
    const { pathname } = new URL(request.url);
    // Somebody has opened a conversation: its first question should find the search ready.
    if (pathname.endsWith("/events")) void search?.warm();
    const copy = request.method === "POST" && pathname.endsWith("/rpc") ? request.clone() : null;
    const answer = await harness.handler(request);
    if (copy) void followCall(copy);
    return answer;
  }

  async function followCall(call: Request): Promise<void> {
    const body: unknown = await call
      .clone()
      .json()
      .catch(() => null);
    // An idle search has left the memory; the agent will ask it in a moment.
    if ((body as { method?: unknown } | null)?.method === "run/start") void search?.warm();
    await resumeWaiting?.onRpc(call);
  }

  const server = await startLocalServer({
    dataDir: dirs.data,
    token,
    port,
    env: {
      KESTRILON_EMBEDDING_CACHE_DIR:
        process.env["KESTRILON_EMBEDDING_CACHE_DIR"] || embeddingCache(userData),
    },
    mounts: [{ prefix: "/harness/", handler: answerHarness }],
  });
  log(`local api at ${server.origin} (${dirs.data})`);

  async function assemble(): Promise<Harness | null> {
    await Promise.race([
      wanted.promise,
      wait(FIRST_SCREEN_MS, null, { ref: false }),
      closing.promise,
    ]);
    const env = await Promise.race([options.shellEnv, closing.promise]);
    if (!env || closed) return null;
    const memory = openLocalMemoryContext();
    search = startSearch(userData);
    return createHarness({ ...options, token: server.token, env, memory });
  }
  const assembled = assemble();
  // What works in the background ends with the store that it began on.
  const forgetRebuilds = onLibraryRebuilt(() => (search = startSearch(userData)));
  setImageThumbnailer(hostImageThumbnailer);
  // A record that arrives meanwhile waits for the models; it isn't told that there are none.
  setEngineResolver(async (choice) => {
    wanted.resolve();
    const models = await assembled.catch(() => null);
    return closed || !models ? null : models.pipelineEngine(choice);
  });

  async function prepare(): Promise<void> {
    harness = await assembled;
    if (!harness || closed) return;
    log("harness ready");
    const { pipelineEngine } = harness;
    try {
      const resumed = (await recoverInterruptedIngest())?.resumed ?? 0;
      if (resumed > 0) log(`恢复了 ${resumed} 条中断的整理`);
    } catch (error) {
      log(`恢复中断的整理失败:${stackOf(error)}`);
    }
    if (closed) return;
    resumeWaiting = createResumeWaiting(
      async () => (await pipelineEngine(null)) !== null,
      () => postResume(server),
    );
    // A model may have been configured just before the last exit.
    resumeWaiting.touch();
  }
  const ready = prepare().catch((error: unknown) => {
    failure = messageOf(error);
    log(`harness 启动失败:${stackOf(error)}`);
  });

  return {
    dirs,
    server,
    get harness() {
      return harness;
    },
    ready,
    async close() {
      closed = true;
      closing.resolve(null);
      forgetRebuilds();
      const quiet = server.quiesce();
      await ready;
      resumeWaiting?.dispose();
      await quiet;
      const open = harness;
      harness = null;
      await open?.dispose().catch((error: unknown) => {
        log(`harness dispose failed: ${stackOf(error)}`);
      });
      await server.close().catch((error: unknown) => {
        log(`local server close failed: ${stackOf(error)}`);
      });
    },
  };
}
