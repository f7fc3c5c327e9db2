export { GraphStage, preloadGraphStage } from "./lazy-stage.ts";
export { useGraphLink } from "./link/graph-link.ts";
export { linkProgressText } from "./link/link-texts.ts";
