import { lazy } from "react";

const load = () => import("./graph-stage.tsx");

export const preloadGraphStage = (): void => void load();

/** What the user knows and thinks, as a galaxy. It fills its parent. */
export const GraphStage = lazy(async () => ({ default: (await load()).GraphStage }));
