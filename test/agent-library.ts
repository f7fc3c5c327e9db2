import { randomUUID } from "node:crypto";
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect } from "vitest";
import { ingestRoutes } from "#api";
import { replaceFile } from "#disk";
import type { ApprovalDecision, SessionId, TranscriptItem } from "#harness";
import { currentLocale } from "#language";
import { HarnessClient } from "#window/lib";
import { createSecureStorage } from "../host/desktop/keys/secure-storage.ts";
import { libraryDirsFor } from "../host/desktop/library/library-dirs.ts";
import { createCredentials, openLibrary } from "../host/desktop/library/library.ts";
import { computerEnv, processesIn, type CodingAgent } from "./computer.ts";
import { TestKeychain } from "./keychain.ts";
import { clientOf } from "./library-client.ts";
import { readingModel } from "./reading-model.ts";
import { StandInVendor, type Answer, type Piece, type VendorRequest } from "./stand-in-vendor.ts";

export type Agent = CodingAgent | "kestrilon";

const DEFAULT_MODELS = {
  claude: "claude/sonnet",
  codex: "codex/stand-in",
  kestrilon: "custom-local1/reader",
};

/** A tool call with an id that no other has, as the coding agents need it. */
export const call = (name: string, args: unknown): Piece => ({
  call: name,
  args,
  id: `call_${randomUUID().slice(0, 8)}`,
});

/** The call of a memory tool, by the name that an agent gives it. */
export const memoryCall = (agent: Agent, tool: string, args: unknown): Piece =>
  call({ claude: "mcp__kestrilon__", codex: "mcp__kestrilon/", kestrilon: "" }[agent] + tool, args);

/** The result of a pipeline call, in the form that an agent asks for. */
export function structured(agent: Agent, object: unknown): Piece {
  if (agent === "codex") return JSON.stringify(object);
  return call(agent === "claude" ? "StructuredOutput" : "emit_result", object);
}

/** `readingModel` behind an agent. Codex sends its instructions before the message. */
export const readingThrough =
  (agent: Agent) =>
  (request: VendorRequest): Answer => {
    const [system = "", ...message] = request.text.split("\n\n---\n\n");
    const asked =
      agent === "codex" ? { ...request, system, text: message.join("\n\n---\n\n") } : request;
    return structured(agent, (readingModel(asked) as { args: unknown }).args);
  };

/** Like the window, it names the interface's language in every request. */
const inLanguage: typeof fetch = (url, init) =>
  fetch(url, {
    ...init,
    headers: { ...(init?.headers as object), "accept-language": currentLocale() },
  });

interface Setup {
  /** False: the default model names an agent that is missing. */
  isInstalled?: boolean;
  /** Changes the user's variables. */
  env?: (env: Record<string, string>) => void;
}

/**
 * A library as the desktop opens it, on a computer where one agent is the default model and the vendor
 * is the model behind it. There is no API key anywhere.
 */
export async function openAgentLibrary(agent: Agent, { isInstalled = true, ...setup }: Setup = {}) {
  const vendor = await StandInVendor.start();
  const home = realpathSync(mkdtempSync(join(tmpdir(), "kestrilon-agent-")));
  const env = computerEnv(home, vendor, agent === "kestrilon" || !isInstalled ? [] : [agent]);
  setup.env?.(env);
  const userData = join(home, "data");
  const models = [{ id: "reader", name: "Reader" }];
  const endpoint = { id: "custom-local1", name: "Local", baseUrl: vendor.baseUrl, models };
  const endpoints = agent === "kestrilon" ? [endpoint] : [];
  const prefs = { defaultModel: DEFAULT_MODELS[agent], endpoints };
  replaceFile(join(userData, "harness", "prefs.json"), JSON.stringify(prefs));
  const run = {
    userData,
    token: "a".repeat(48),
    version: "1",
    secureStorage: createSecureStorage(new TestKeychain(), () => {}),
    shellEnv: Promise.resolve(env),
    fetch: vendor.fetch,
  };
  const place = { profileId: "default", dirs: libraryDirsFor(userData, "default"), port: 0 };

  async function open() {
    const library = await openLibrary({
      ...run,
      ...place,
      maintenance: () => false,
      credentials: createCredentials(run),
    });
    await library.ready;
    const { origin, token } = library.server;
    const client = new HarnessClient({ baseUrl: `${origin}/harness`, token, fetch: inLanguage });
    return { library, client, ...clientOf(library.server) };
  }
  let opened = await open();
  const rpc: HarnessClient["rpc"] = (...request) => opened.client.rpc(...request);

  return {
    vendor,
    home,
    rpc,
    ask: ((...request) => opened.ask(...request)) as typeof opened.ask,
    /** Waits until no agent works any more, also not on a run that was stopped. */
    settled: () => expect.poll(() => opened.library.harness?.manager.hasActiveTasks()).toBe(false),
    async chat(modeId = agent === "claude" ? "default" : undefined) {
      const { sessionId, header } = await rpc("session/create", { provider: agent, modeId });
      return chatOf(rpc, sessionId, header.cwd);
    },
    attach: (sessionId: SessionId, file: File) =>
      opened.client.uploadAttachments(sessionId, [file]),
    /** Hands in files, and answers with their job. */
    async upload(files: Record<string, string>) {
      const body = new FormData();
      for (const [name, text] of Object.entries(files))
        body.append("files", new File([text], name));
      const { uploadId } = (await opened.ask(ingestRoutes.upload, { body })).body;
      return (await opened.ask(ingestRoutes.commit, { params: { uploadId } })).body;
    },
    jobEnd: (job: { jobId: string }) => opened.jobEnd(job),
    /** The agent's processes on this computer. */
    children: () => processesIn(home),
    async restart(meanwhile?: () => unknown) {
      await opened.library.close();
      await meanwhile?.();
      opened = await open();
    },
    async [Symbol.asyncDispose]() {
      await opened.library.close();
      await vendor.close();
      await expect.poll(() => processesIn(home)).toEqual([]);
      // Opening a library sets this variable for the whole process, and the next library would
      // create the folder again.
      delete process.env["KESTRILON_EMBEDDING_CACHE_DIR"];
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

type ItemOf<Kind> = Extract<TranscriptItem, { kind: Kind }>;

function chatOf(rpc: HarnessClient["rpc"], sessionId: SessionId, cwd: string) {
  const snapshot = async () => (await rpc("session/get", { sessionId })).snapshot;
  const items = async <Kind extends TranscriptItem["kind"]>(kind: Kind) =>
    (await snapshot()).transcript.filter((item): item is ItemOf<Kind> => item.kind === kind);
  const pending = async () => (await items("approval")).find(({ status }) => status === "pending");
  const send = (prompt: string, skill?: string) => rpc("run/start", { sessionId, prompt, skill });
  /** Waits until nothing runs and nothing is queued. */
  async function end() {
    const isOver = ({ run }: Awaited<ReturnType<typeof snapshot>>) =>
      run.status !== "running" && run.queued.length === 0;
    await expect.poll(async () => isOver(await snapshot())).toBe(true);
    return (await snapshot()).run;
  }
  return {
    sessionId,
    cwd,
    snapshot,
    items,
    send,
    end,
    /** Sends a message and answers with the state in which its run ended. */
    say: (prompt: string, skill?: string) => send(prompt, skill).then(end),
    steer: (text: string) => rpc("run/steer", { sessionId, text }),
    stop: () => rpc("run/abort", { sessionId }),
    /** What user and agent have said, a steering message behind a "+". */
    said: async () =>
      (await snapshot()).transcript.flatMap((item) => {
        if (item.kind === "user") return (item.steer ? "+" : "") + item.text;
        return (item.kind === "assistant" && item.text) || [];
      }),
    /** Waits for the next approval, decides it and answers with what was asked. */
    async decide(decision: Partial<ApprovalDecision> = {}) {
      await expect.poll(pending).toBeDefined();
      const { request } = (await pending())!;
      await rpc("approval/decide", {
        sessionId,
        approvalId: request.id,
        decision: { behavior: "allow", ...decision },
      });
      return request;
    },
  };
}

/** A reply that has begun and goes on when the test lets it. */
export function heldReply(beginning: string) {
  const { promise, resolve } = Promise.withResolvers<void>();
  async function* script(): AsyncGenerator<Piece> {
    yield beginning;
    await promise;
  }
  return { script, release: resolve };
}

/** The whole conversation of a request, tool results included. */
export const conversationOf = ({ body }: VendorRequest): string =>
  JSON.stringify(body.messages ?? body.input);

/** An answer that cites the first evidence that was recalled. Its line separator must not split a line. */
export const citing = (request: VendorRequest): string =>
  `Eighty\u2028degrees [[ev:${/ev_[\da-f-]{36}/.exec(conversationOf(request))?.[0]}]]`;
