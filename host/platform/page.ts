import type { DevTools } from "./devtools.ts";

/** The one page of the window, under the host's control. */
export interface Page {
  devTools: DevTools;
  session: string;
  /** The window's own frame; it keeps this id whatever it shows. */
  frame: string;
}

/** Takes hold of the page with which the browser starts. */
export async function firstPage(devTools: DevTools): Promise<Page> {
  for (;;) {
    const { targetInfos } = await devTools.send("Target.getTargets");
    const target = targetInfos.find(({ type }) => type === "page");
    if (!target) continue;
    const { targetId } = target;
    const { sessionId } = await devTools.send("Target.attachToTarget", { targetId, flatten: true });
    return { devTools, session: sessionId, frame: targetId };
  }
}
