import { isAppUrl, type AppPages } from "./app-pages.ts";
import type { DevToolsEvents } from "./devtools.ts";
import { readPageFile } from "./page-files.ts";
import type { Page } from "./page.ts";

export type RefusedAs = "navigation" | "redirect" | "new window";

/**
 * Serves the built page to this window alone, and keeps the window on it: any other address that it
 * would show is refused and reported. Frames inside the page may show what they like.
 */
export async function guardNavigation(
  page: Page,
  pages: AppPages,
  pageFolder: string,
  onRefused: (address: string, how: RefusedAs) => void,
): Promise<{ show: (route?: string) => Promise<void>; route: () => string }> {
  const { devTools, session, frame } = page;
  const { origin } = new URL(pages.indexUrl);
  const call = (method: string, params: object) => devTools.send(method, params, session);
  let lastRoute = "";
  const show = async (route = "") => {
    lastRoute = route;
    await call("Page.navigate", { url: (pages.devOrigin ?? pages.indexUrl) + route });
  };
  devTools.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
    if (frameId === frame) lastRoute = new URL(url).hash;
  });

  async function answer(paused: DevToolsEvents["Fetch.requestPaused"]): Promise<unknown> {
    const { requestId, frameId, resourceType, redirectedRequestId } = paused;
    const { url } = paused.request;
    if (resourceType === "Document" && frameId === frame && !isAppUrl(url, pages)) {
      onRefused(url, redirectedRequestId ? "redirect" : "navigation");
      return call("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
    if (!url.startsWith(`${origin}/`)) return call("Fetch.continueRequest", { requestId });
    const file = await readPageFile(pageFolder, url);
    return call("Fetch.fulfillRequest", {
      requestId,
      responseCode: file ? 200 : 404,
      responseHeaders: [
        { name: "content-type", value: file?.type ?? "text/plain" },
        { name: "cache-control", value: "no-store" },
      ],
      body: file?.body.toString("base64"),
    });
  }
  devTools.on("Fetch.requestPaused", (paused) => {
    answer(paused).catch(() => {}); // The page has gone on without the answer.
  });

  // Addresses like blob: are shown without a request, so they are left again. A data: address is the
  // empty page with which the window began; no page can lead there.
  devTools.on("Page.frameNavigated", ({ frame: { id, url } }) => {
    if (id !== frame || isAppUrl(url, pages) || /^(chrome-error|data):/.test(url)) return;
    onRefused(url, "navigation");
    show().catch(() => {});
  });
  // "Back" must not lead to the empty page with which the window began.
  devTools.on("Page.lifecycleEvent", ({ frameId, name }) => {
    if (frameId === frame && name === "firstContentfulPaint")
      call("Page.resetNavigationHistory", {}).catch(() => {});
  });
  devTools.on("Inspector.targetCrashed", () => {
    show().catch(() => {});
  });
  // A new window that got past the page's own script stands still until the host decides.
  devTools.on("Target.attachedToTarget", ({ targetInfo: { targetId, url } }) => {
    if (targetId === frame) return;
    onRefused(url, "new window");
    devTools.send("Target.closeTarget", { targetId }).catch(() => {});
  });

  await Promise.all([
    devTools.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page" }],
    }),
    call("Inspector.enable", {}),
    call("Page.setLifecycleEventsEnabled", { enabled: true }),
    call("Fetch.enable", {
      patterns: [{ urlPattern: `${origin}/*` }, { urlPattern: "*", resourceType: "Document" }],
    }),
  ]);
  return { show, route: () => lastRoute };
}
