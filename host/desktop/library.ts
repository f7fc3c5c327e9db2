import { setImmediate } from "node:timers/promises";
import { setEngineResolver, type EngineResolver } from "#engine";
import { log, stackOf } from "#platform";
import { recoverInterruptedIngest, startLocalServer, type LocalServer } from "#server";
import type { LibraryDirs } from "./library-dirs.ts";
import { createModels } from "./models.ts";
import { resolvePipelineEngine } from "./pipeline-engine.ts";
import { createResumeWaiting, type ResumeWaiting } from "./resume-waiting.ts";

export interface LibraryOptions {
  userData: string;
  dirs: LibraryDirs;
  token: string;
  /** 0: any free one. */
  port: number;
}

export interface LibraryHandle {
  dirs: LibraryDirs;
  server: LocalServer;
  /** Settles, never failing, when everything behind the server stands. */
  ready: Promise<void>;
  close(): Promise<void>;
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
 * Opens a library. It is served when this returns; models and the recovery of interrupted work
 * follow in the background, so that the window's first data never waits for them.
 */
export async function openLibrary(options: LibraryOptions): Promise<LibraryHandle> {
  const { userData, dirs, token, port } = options;
  const server = await startLocalServer({
    dataDir: dirs.data,
    token,
    port,
    mounts: [
      {
        prefix: "/harness/",
        handler: () => Response.json({ error: "harness_not_ready" }, { status: 503 }),
      },
    ],
  });
  log(`local api at ${server.origin} (${dirs.data})`);

  let closed = false;
  let resumeWaiting: ResumeWaiting | undefined;

  async function prepare(): Promise<void> {
    await setImmediate(); // The window's first questions go first.
    const models = createModels(userData);
    const engineResolver: EngineResolver = (choice) => resolvePipelineEngine(models, choice);
    setEngineResolver(engineResolver);
    try {
      const resumed = recoverInterruptedIngest()?.resumed ?? 0;
      if (resumed > 0) log(`恢复了 ${resumed} 条中断的整理`);
    } catch (error) {
      log(`恢复中断的整理失败:${stackOf(error)}`);
    }
    if (closed) return;
    resumeWaiting = createResumeWaiting(
      async () => (await engineResolver(null)) !== null,
      () => postResume(server),
    );
    // A model may have been configured just before the last exit.
    resumeWaiting.touch();
  }
  const ready = prepare().catch((error: unknown) => log(`harness 启动失败:${stackOf(error)}`));

  return {
    dirs,
    server,
    ready,
    async close() {
      closed = true;
      const quiet = server.quiesce();
      await ready;
      resumeWaiting?.dispose();
      await quiet;
      await server.close().catch((error: unknown) => {
        log(`local server close failed: ${stackOf(error)}`);
      });
    },
  };
}
