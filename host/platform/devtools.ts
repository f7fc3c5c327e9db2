import type { Readable, Writable } from "node:stream";

/** The events of the browser that the window listens to. */
export interface DevToolsEvents {
  "Fetch.requestPaused": {
    requestId: string;
    frameId: string;
    resourceType: string;
    request: { url: string; method: string };
    redirectedRequestId?: string;
  };
  "Inspector.targetCrashed": object;
  "Page.frameNavigated": { frame: { id: string; parentId?: string; url: string } };
  "Page.frameStartedNavigating": { frameId: string; navigationType: string };
  "Page.frameStoppedLoading": { frameId: string };
  "Page.javascriptDialogOpening": { type: string };
  "Page.navigatedWithinDocument": { frameId: string; url: string };
  "Page.lifecycleEvent": { frameId: string; name: string };
  "Runtime.bindingCalled": { name: string; payload: string; executionContextId: number };
  "Runtime.executionContextCreated": {
    context: { id: number; auxData: { isDefault: boolean; frameId: string } };
  };
  "Runtime.executionContextsCleared": object;
  "Target.attachedToTarget": { sessionId: string; targetInfo: TargetInfo };
  "Target.detachedFromTarget": { sessionId: string };
  "Target.targetCreated": { targetInfo: TargetInfo };
  "Target.targetInfoChanged": { targetInfo: TargetInfo };
  "Target.targetDestroyed": { targetId: string };
}

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
}

/** The answers that the host reads; other calls answer nothing of interest. */
interface Answers {
  "Runtime.evaluate": { result: { value?: unknown } };
  "Browser.getWindowForTarget": { windowId: number; bounds: { windowState: string } };
}

interface Message {
  id?: number;
  method?: string;
  params?: object;
  sessionId?: string;
  result?: unknown;
  error?: { message: string };
}

export type DevTools = ReturnType<typeof connectDevTools>;

/** Nothing can be asked of the browser any more. */
export class BrowserGoneError extends Error {
  override readonly name = "BrowserGoneError";

  constructor() {
    super("The browser is gone");
  }
}

/**
 * Speaks the DevTools protocol with a browser over two pipes: JSON texts, each ended by a NUL byte.
 * Once the browser is gone every call fails with a BrowserGoneError.
 */
export function connectDevTools(input: Writable, output: Readable) {
  const pending = new Map<number, (message: Message | BrowserGoneError) => void>();
  const listeners = new Map<string, ((params: never, sessionId?: string) => void)[]>();
  let lastId = 0;
  let open = true;
  let unfinished: Buffer[] = [];

  function receive(message: Message): void {
    if (message.id === undefined) {
      for (const listener of listeners.get(message.method ?? "") ?? [])
        listener((message.params ?? {}) as never, message.sessionId);
      return;
    }
    pending.get(message.id)?.(message);
    pending.delete(message.id);
  }

  output.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      unfinished.push(chunk.subarray(start, end));
      const text = Buffer.concat(unfinished).toString();
      unfinished = [];
      start = end + 1;
      receive(JSON.parse(text) as Message);
    }
    if (start < chunk.length) unfinished.push(chunk.subarray(start));
  });
  function close(): void {
    open = false;
    for (const answer of pending.values()) answer(new BrowserGoneError());
    pending.clear();
  }
  output.on("close", close);
  output.on("error", close);
  input.on("error", close);

  return {
    /** Calls a method of the browser, or of one page when its session is given. */
    send<Method extends string>(method: Method, params: object = {}, sessionId?: string) {
      return new Promise<Method extends keyof Answers ? Answers[Method] : unknown>(
        (resolve, reject) => {
          const id = ++lastId;
          pending.set(id, (answer) => {
            if (answer instanceof BrowserGoneError) reject(answer);
            else if (answer.error) reject(new Error(`${method}: ${answer.error.message}`));
            else resolve(answer.result as never);
          });
          if (open) input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
          else close();
        },
      );
    },
    on<Name extends keyof DevToolsEvents>(
      name: Name,
      listener: (params: DevToolsEvents[Name], sessionId?: string) => void,
    ): void {
      listeners.set(name, [...(listeners.get(name) ?? []), listener]);
    },
  };
}
