import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import type { ServerInfo } from "#api";
import type { SessionId } from "#harness";
import { HarnessClient, isHarnessStarting } from "#window/lib";
import { clientOf } from "../library-client.ts";

const POLL_MS = 20;

export type User = Awaited<ReturnType<typeof userOf>>;

/** Does with the running program what its window does, without the clicks. */
export async function userOf(page: Page) {
  const server = await page.evaluate<ServerInfo>("kestrilon.getServerInfo()");
  const harness = new HarnessClient({ baseUrl: `${server.origin}/harness`, token: server.token });
  while (await harness.rpc("agent/list").then(() => false, isStarting)) await wait(POLL_MS);

  return {
    ...clientOf(server),
    harness,
    /** Begins a chat; resolves when the agent has answered or waits for an approval. */
    async chat(prompt: string): Promise<SessionId> {
      const { sessionId } = await harness.rpc("session/create", { provider: "kestrilon" });
      await harness.rpc("run/start", { sessionId, prompt });
      for (;;) {
        const { run } = (await harness.rpc("session/get", { sessionId })).snapshot;
        if (run.status === "completed" || run.pendingApprovals.length > 0) return sessionId;
        if (run.status !== "running") throw new Error(`The chat is ${run.status}: ${run.error}`);
        await wait(POLL_MS);
      }
    },
  };
}

function isStarting(error: unknown): true {
  if (isHarnessStarting(error)) return true;
  throw error;
}
