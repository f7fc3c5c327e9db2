import { defineMessages, messages } from "#language";
import type { Harness } from "./harness.ts";

const harnessMessages = defineMessages(
  { failed: (reason: string) => `对话服务没有启动。请解决以下问题,再重新启动 Kestrilon:${reason}` },
  {
    failed: (reason: string) =>
      `The chat service did not start. Solve this and restart Kestrilon: ${reason}`,
  },
);

interface HarnessMountOptions {
  /** The chats once they are ready, or why they failed to start. Asking speeds up their start. */
  state: () => { harness: Harness | null; failure: string | undefined };
  /** A question to the memory is to be expected soon. */
  onQuestionAhead: () => void;
  /** Gets a copy of every call, after its answer. */
  onCall: (call: Request) => Promise<void> | undefined;
}

/** Answers the requests under /harness/, also while the chats are still starting. */
export function harnessMount({ state, onQuestionAhead, onCall }: HarnessMountOptions) {
  async function followCall(call: Request): Promise<void> {
    const body: unknown = await call
      .clone()
      .json()
      .catch(() => null);
    if ((body as { method?: unknown } | null)?.method === "run/start") onQuestionAhead();
    await onCall(call);
  }

  async function answerHarness(request: Request): Promise<Response> {
    const { harness, failure } = state();
    if (!harness) {
      const error = failure ? messages(harnessMessages).failed(failure) : "harness_not_ready";
      return Response.json({ error, ...(failure && { code: "harness_failed" }) }, { status: 503 });
    }
    const { pathname } = new URL(request.url);
    if (pathname.endsWith("/events")) onQuestionAhead(); // Somebody has opened a conversation.
    const copy = request.method === "POST" && pathname.endsWith("/rpc") ? request.clone() : null;
    const answer = await harness.handler(request);
    if (copy) void followCall(copy);
    return answer;
  }

  return { prefix: "/harness/", handler: answerHarness };
}
