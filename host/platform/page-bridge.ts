import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { AppPages } from "./app-pages.ts";
import type { Page } from "./page.ts";
import { followTimeZone } from "./time-zone.ts";

/** The frame from which a request came. */
export interface BridgeSender {
  /** Whether it is the window's own frame, not one inside the page. */
  isTop: boolean;
  address: string;
}

export interface BridgeOptions {
  /** The page's global object that holds the members below. */
  name: string;
  /** Requests and pushes by their names, each with its channel; groups may nest. */
  members: object;
  /** Members that are plain values; they may join a group of `members`. */
  values: object;
  /** Answers a request; what it throws fails the request with the error's message and code. */
  answer: (channel: string, args: unknown[], sender: BridgeSender | null) => Promise<unknown>;
}

/** A notification of the operating system. */
export interface Notice {
  id: string;
  title: string;
  body: string;
}

/** The user has clicked a notice, or the system could not show it. */
export interface NoticeEvent {
  id: string;
  type: "click" | "error";
}

/** What the page tells of itself, besides its requests. */
export interface PageListeners {
  /** The user looks at the page again. */
  onFocus?: (() => void) | undefined;
  onNotice?: ((event: NoticeEvent) => void) | undefined;
}

export interface PageBridge {
  /** Sends news to the page's listeners on a channel. */
  push: (channel: string, payload: unknown) => void;
  isFocused: () => boolean;
  showNotice: (notice: Notice) => void;
  withdrawNotices: (ids: string[]) => void;
}

interface FromPage {
  id: number;
  channel?: string;
  args: unknown[];
  /** Instead of a request: the address of a new window that the page wanted. */
  open?: string;
  /** Instead of a request: whether the user is looking at the page. */
  focused?: boolean;
  /** Instead of a request: what became of a notice. */
  notice?: NoticeEvent;
  /** Instead of a request: the time zone. */
  zone?: string;
}

const BINDING = `host${randomBytes(8).toString("hex")}`;
const RECEIVER = `${BINDING}Receiver`;
const script = readFileSync(join(import.meta.dirname, "page-script.js"), "utf8");

/** What the page learns of an error: never its stack, which tells of this computer. */
function failureOf(error: unknown): { message: string; code?: string } {
  if (!(error instanceof Error)) return { message: String(error) };
  const { message, code } = error as Error & { code?: unknown };
  return typeof code === "string" ? { message, code } : { message };
}

/** Hands the page's requests to the host, and the host's answers and news to the page. */
export async function openBridge(
  { devTools, session, frame }: Page,
  options: BridgeOptions,
  {
    pages,
    devTools: devToolsAllowed,
    onFocus,
    onNotice,
  }: PageListeners & { pages: AppPages; devTools: boolean },
  onNewWindow: (address: string) => void,
): Promise<PageBridge> {
  const addresses = new Map<string, string>();
  const frames = new Map<number, string>();
  let pageContext: number | undefined;
  let isFocused = false;

  devTools.on("Page.frameNavigated", ({ frame: { id, url } }) => addresses.set(id, url));
  devTools.on("Runtime.executionContextsCleared", () => {
    frames.clear();
    pageContext = undefined;
    isFocused = false; // The next page says so itself.
  });
  devTools.on("Runtime.executionContextCreated", ({ context: { id, auxData } }) => {
    if (!auxData.isDefault) return;
    frames.set(id, auxData.frameId);
    if (auxData.frameId === frame) pageContext = id;
  });

  function deliver(message: object, context: number): void {
    const functionDeclaration = `function (message) { this.${RECEIVER}(message) }`;
    const call = {
      functionDeclaration,
      executionContextId: context,
      arguments: [{ value: message }],
    };
    void devTools.send("Runtime.callFunctionOn", call, session).catch(() => {}); // The page is gone.
  }

  devTools.on("Runtime.bindingCalled", ({ payload, executionContextId: context }) => {
    const { id, channel, args, open, focused, notice, zone } = JSON.parse(payload) as FromPage;
    const from = frames.get(context);
    const sender =
      from === undefined
        ? null
        : { isTop: context === pageContext, address: addresses.get(from) ?? "" };
    if (channel === undefined) {
      if (!sender?.isTop) return;
      isFocused = focused ?? isFocused;
      if (focused) onFocus?.();
      if (open !== undefined) onNewWindow(open);
      if (notice) onNotice?.(notice);
      if (zone) followTimeZone(zone);
      return;
    }
    options.answer(channel, args, sender).then(
      (result) => deliver({ id, result }, context),
      (error: unknown) => deliver({ id, error: failureOf(error) }, context),
    );
  });

  const { name, members, values } = options;
  const setup = { name, members, values, binding: BINDING, receiver: RECEIVER, pages };
  const config = JSON.stringify({ ...setup, devTools: devToolsAllowed });
  await Promise.all([
    devTools.send("Runtime.enable", {}, session), // Without it the binding does not exist.
    // Nobody reads the stack traces of the page's errors: to capture them, the browser would parse every
    // script once more as it starts.
    devTools.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }, session).catch(() => {}),
    devTools.send("Runtime.addBinding", { name: BINDING }, session),
    devTools.send(
      "Page.addScriptToEvaluateOnNewDocument",
      { source: `(() => {\n${script}\nopenBridge(${config});\n})()` },
      session,
    ),
  ]);
  function tellPage(message: object): void {
    if (pageContext !== undefined) deliver(message, pageContext);
  }
  return {
    isFocused: () => isFocused,
    push: (channel, payload) => tellPage({ channel, payload }),
    showNotice: (notice) => tellPage({ notice }),
    withdrawNotices: (withdraw) => tellPage({ withdraw }),
  };
}
