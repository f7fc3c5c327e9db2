import { lazily } from "#window/ui";

export { useGraphLink } from "./link/graph-link.ts";
export { linkProgressText } from "./link/link-texts.ts";

/** What the user knows and thinks, as a galaxy. It fills its parent. */
export const GraphStage = lazily(async () => (await import("./graph-stage.tsx")).GraphStage);
