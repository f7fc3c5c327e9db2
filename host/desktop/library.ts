import { setImmediate } from "node:timers/promises";
import { setEngineResolver } from "#engine";
import { defineMessages, messages } from "#language";
import { log, messageOf, stackOf } from "#platform";
import {
  openLocalMemoryContext,
  recoverInterruptedIngest,
  startLocalServer,
  type LocalServer,
} from "#server";
import { createHarness, type Harness } from "./harness.ts";
import type { LibraryDirs } from "./library-dirs.ts";
import { createResumeWaiting, type ResumeWaiting } from "./resume-waiting.ts";

/** What all libraries of one run have in common. */
export interface ProgramRun {
  userData: string;
  /** Opens every library to the window. */
  token: string;
  version: string;
}

export interface LibraryOptions extends ProgramRun {
  dirs: LibraryDirs;
  /** 0: any free one. */
  port: number;
}

export interface LibraryHandle {
  dirs: LibraryDirs;
  server: LocalServer;
  /** The library's chats, once they stand: ask anew after each wait. */
  readonly harness: Harness | null;
  /** Settles, never failing, when everything behind the server stands. */
  ready: Promise<void>;
  close(): Promise<void>;
}

const harnessMessages = defineMessages(
  { failed: (reason: string) => `对话服务没有启动:${reason}` },
  { failed: (reason: string) => `The chat service did not start: ${reason}` },
);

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
  const { userData, dirs, token, version, port } = options;
  let closed = false;
  let harness: Harness | null = null;
  let failure: string | undefined;
  let resumeWaiting: ResumeWaiting | undefined;

  async function answerHarness(request: Request): Promise<Response> {
    if (!harness) {
      const error = failure ? messages(harnessMessages).failed(failure) : "harness_not_ready";
      return Response.json({ error }, { status: 503 });
    }
    const isRpc = request.method === "POST" && new URL(request.url).pathname.endsWith("/rpc");
    const copy = isRpc ? request.clone() : null;
    const answer = await harness.handler(request);
    if (copy) void resumeWaiting?.onRpc(copy);
    return answer;
  }

  const server = await startLocalServer({
    dataDir: dirs.data,
    token,
    port,
    mounts: [{ prefix: "/harness/", handler: answerHarness }],
  });
  log(`local api at ${server.origin} (${dirs.data})`);

  async function assemble(): Promise<Harness> {
    await setImmediate(); // The window's first questions go first.
    const memory = openLocalMemoryContext();
    return createHarness({ userData, dirs, token: server.token, version, memory });
  }
  const assembled = assemble();
  // A record that arrives meanwhile waits for the models; it isn't told that there are none.
  setEngineResolver(async (choice) => {
    const models = await assembled.catch(() => null);
    return closed || !models ? null : models.pipelineEngine(choice);
  });

  async function prepare(): Promise<void> {
    const { pipelineEngine } = (harness = await assembled);
    log("harness ready");
    if (closed) return;
    try {
      const resumed = recoverInterruptedIngest()?.resumed ?? 0;
      if (resumed > 0) log(`恢复了 ${resumed} 条中断的整理`);
    } catch (error) {
      log(`恢复中断的整理失败:${stackOf(error)}`);
    }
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
