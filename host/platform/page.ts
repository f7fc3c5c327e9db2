import type { DevTools } from "./devtools.ts";

/** The one page of the window, under the host's control. */
export interface Page {
  devTools: DevTools;
  session: string;
  /** The window's own frame; it keeps this id whatever it shows. */
  frame: string;
}

/** Takes hold of the page with which the browser starts. */
export function firstPage(devTools: DevTools): Promise<Page> {
  return new Promise((resolve, reject) => {
    devTools.on("Target.attachedToTarget", ({ sessionId, targetInfo: { targetId } }) =>
      resolve({ devTools, session: sessionId, frame: targetId }),
    );
    // Every later page is a new window, and stands still until the host decides.
    const pages = { flatten: true, filter: [{ type: "page" }] };
    devTools
      .send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, ...pages })
      .catch(reject);
  });
}
