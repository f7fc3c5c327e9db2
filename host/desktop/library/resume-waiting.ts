import { log } from "#platform";
import { messageOf } from "#text";

/** The calls after which the configuration of models may have changed. */
const MODEL_RPCS = ["credential/set", "credential/delete", "prefs/set"];

export interface ResumeWaiting {
  /** Something changed: records that wait for a model may go on. */
  touch(): void;
  /** Looks at a copy of a request to the harness and touches when it concerns models. */
  onRpc(request: Request): Promise<void>;
  dispose: () => void;
}

/** Lets waiting records go on soon after a usable model exists; several changes count as one. */
export function createResumeWaiting(
  engineReady: () => Promise<boolean>,
  resume: () => Promise<unknown>,
  debounceMs = 400,
): ResumeWaiting {
  let disposed = false;
  let timer: NodeJS.Timeout | undefined;

  async function fire(): Promise<void> {
    try {
      if ((await engineReady()) && !disposed) await resume();
    } catch (error) {
      log(`resume 失败:${messageOf(error)}`);
    }
  }

  function touch(): void {
    if (disposed) return;
    clearTimeout(timer);
    timer = setTimeout(() => void fire(), debounceMs);
  }

  return {
    touch,
    async onRpc(request) {
      if (request.method !== "POST") return;
      const body: unknown = await request.json().catch(() => null);
      const method = (body as { method?: unknown } | null)?.method;
      if (MODEL_RPCS.some((one) => one === method)) touch();
    },
    dispose() {
      disposed = true;
      clearTimeout(timer);
    },
  };
}
