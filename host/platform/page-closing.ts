import type { Page } from "./page.ts";

/**
 * Keeps the window open when the user closes it, and reports the wish. The page asks the browser to
 * confirm every leaving; the host answers in the user's place. A reload asks too, and is let pass.
 */
export async function holdClosing(page: Page, onCloseRequest: () => void): Promise<void> {
  const { devTools, session, frame } = page;
  let isNavigating = false;
  devTools.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
    if (frameId === frame) isNavigating = !/sameDocument/i.test(navigationType);
  });
  devTools.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (frameId === frame) isNavigating = false;
  });
  devTools.on("Page.javascriptDialogOpening", ({ type }) => {
    if (type !== "beforeunload") return;
    const accept = isNavigating;
    isNavigating = false;
    devTools.send("Page.handleJavaScriptDialog", { accept }, session).then(
      () => accept || onCloseRequest(),
      () => {}, // The window is gone.
    );
  });
  const source = `if (window === top) addEventListener("beforeunload", (event) => event.preventDefault());`;
  await devTools.send("Page.addScriptToEvaluateOnNewDocument", { source }, session);
}
