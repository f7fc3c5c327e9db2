import { randomBytes } from "node:crypto";
import type { AddressInfo } from "node:net";
import { join, resolve } from "node:path";
import { reloadConfig } from "#configuration";
import { mkdirPrivate } from "#disk";
import {
  activeRunCount,
  dropUnusedOriginals,
  hasActiveJobs,
  recoverInterruptedRuns,
  type PlovikOptions,
} from "#intake";
import { removeTemporaryBlobs } from "#records";
import { getStoreProvider, type SqliteStoreImpl } from "#store";
import { holdHierarchyWork, isSemanticHierarchyRunning } from "#topics";
import { createApp } from "./app.ts";
import { LOCAL_USER_ID } from "./authentication.ts";
import type { OpenLibrary } from "./external/open-library.ts";
import { OutsideCalls } from "./external/outside-calls.ts";
import type { ExternalTools } from "./external/service.ts";
import { Gate, type GateOptions, type RequestHandler } from "./gate.ts";
import { listen, stopListening } from "./listening.ts";
import { connectPlovik } from "./plovik-connection.ts";
import { removeArrivals } from "./receive-files.ts";
import { connectTopics } from "./topic-upkeep.ts";

export interface LocalServerOptions extends GateOptions {
  /** The folder of the library. */
  dataDir: string;
  /** Opens the library to requests; later servers of the process keep the first one's. */
  token?: string;
  /** 0 or absent: any free one. */
  port?: number;
  host?: string;
  /** Further settings, which go before the server's own. */
  env?: Record<string, string>;
  /** Lets meetings arrive from Plovik. */
  plovik?: PlovikOptions | undefined;
  /** Lets outside tools reach the library. */
  externalTools?:
    | ({ service: ExternalTools } & Pick<
        OpenLibrary,
        "profileId" | "profileName" | "onQuestionAhead"
      >)
    | undefined;
}

export interface LocalServer {
  readonly port: number;
  readonly host: string;
  readonly token: string;
  readonly origin: string;
  /** Refuses new requests, and settles when those under way are answered. */
  quiesce(): Promise<void>;
  /** Quiesces, then closes connections and library. */
  close(): Promise<void>;
  /** Whether the library is being worked on. */
  hasActiveTasks(): boolean;
  /** Answers a request that has come to the listener for outside tools. */
  externalFetch: RequestHandler;
}

let launchToken: string | undefined;
let isRunning = false;

/** Serves a library on this computer's own network interface. One server at a time. */
export async function startLocalServer(options: LocalServerOptions): Promise<LocalServer> {
  if (isRunning) {
    throw new Error(
      "startLocalServer: 已有一个本地服务在跑,同一进程不支持并存;先 close() 再 start",
    );
  }
  isRunning = true;
  try {
    return await start(options);
  } catch (error) {
    isRunning = false;
    throw error;
  }
}

async function start(options: LocalServerOptions): Promise<LocalServer> {
  const { host = "127.0.0.1" } = options;
  const token = launchToken ?? options.token ?? randomBytes(24).toString("hex");
  if (options.token && options.token !== token) {
    console.warn("[local] 重启时传入的 token 与首次不同,沿用首次的值(以返回的 token 为准)");
  }
  configure(options, token);
  removeArrivals();
  removeTemporaryBlobs();
  connectTopics();

  const outside = externalSide(options);
  const gate = new Gate(createApp().fetch, options, outside);
  // Recordings from a slow disk may arrive for longer than the five minutes that Node allows a request.
  const server = await listen(host, options.port ?? 0, gate.fetch, { requestTimeout: 0 });
  const { port } = server.address() as AddressInfo;
  launchToken = token;
  const plovik = options.plovik && connectPlovik(options.plovik, options);

  async function quiesce(): Promise<void> {
    // A pass over the topics may take minutes, and a request under way may be waiting for it.
    for (const store of getStoreProvider().opened()) holdHierarchyWork(store);
    await Promise.all([gate.close(), plovik?.close()]);
  }

  let closed: Promise<void> | undefined;
  async function close(): Promise<void> {
    await quiesce();
    await stopListening(server);
    await getStoreProvider().prepareClosing();
    isRunning = false;
    getStoreProvider().closeAll();
  }
  return {
    port,
    host,
    token,
    origin: `http://${host}:${port}`,
    quiesce,
    close: () => (closed ??= close()),
    hasActiveTasks: () =>
      !closed && (gate.hasTasks || plovik?.isImporting() || hasActiveJobs() || hasActiveWork()),
    externalFetch:
      outside?.mcp ??
      (() => Response.json({ error: "External MCP is unavailable." }, { status: 503 })),
  };
}

function externalSide({ externalTools, maintenance, taskBlockReason }: LocalServerOptions) {
  if (!externalTools) return undefined;
  const { service, ...profile } = externalTools;
  const calls = new OutsideCalls(maintenance);
  const face = service.forLibrary({
    ...profile,
    store: () => getStoreProvider().open(LOCAL_USER_ID),
    run: calls.run,
    taskBlockReason,
  });
  return { ...face, calls };
}

/** The token goes into the settings, not into the environment, which coding agents inherit. */
function configure({ dataDir, env }: LocalServerOptions, token: string): void {
  const folder = resolve(dataDir);
  const blobs = join(folder, "blobs");
  mkdirPrivate(blobs);
  Object.assign(process.env, env);
  reloadConfig({
    KESTRILON_LOCAL_MODE: "1",
    KESTRILON_ENV: "local",
    KESTRILON_DB_PATH: join(folder, "kestrilon.db"),
    KESTRILON_BLOB_DIR: blobs,
    DATA_DIR: folder,
    ...env,
    KESTRILON_LOCAL_TOKEN: token,
  });
}

/** The open library, or null when another version of the program has made it. */
function compatibleStore(): SqliteStoreImpl | null {
  const provider = getStoreProvider();
  return provider.probe(LOCAL_USER_ID).status === "ok" ? provider.open(LOCAL_USER_ID) : null;
}

function hasActiveWork(): boolean {
  const store = compatibleStore();
  return store !== null && (activeRunCount(store) > 0 || isSemanticHierarchyRunning(store));
}

/** Goes on with what the last exit interrupted, and drops uploads that it cut off. Null when the library can't be opened. */
export async function recoverInterruptedIngest({ resume = true } = {}): Promise<{
  resumed: number;
  waiting: number;
} | null> {
  if (!launchToken) throw new Error("recoverInterruptedIngest: 先 startLocalServer");
  const store = compatibleStore();
  if (!store) return null;
  dropUnusedOriginals(store);
  return recoverInterruptedRuns(store, LOCAL_USER_ID, resume);
}

/** What the program's own agents reach the memory tools with; `store` is the library open just then. */
export function openLocalMemoryContext() {
  if (!launchToken) {
    throw new Error("openLocalMemoryContext: 先 startLocalServer,再开记忆上下文");
  }
  return {
    userId: LOCAL_USER_ID,
    get store() {
      // Opening it here would leave it in the provider for the next library's server, even if the file is
      // replaced by then.
      if (!isRunning) throw new Error("No library is being served");
      return getStoreProvider().open(LOCAL_USER_ID);
    },
    session: null,
  };
}
