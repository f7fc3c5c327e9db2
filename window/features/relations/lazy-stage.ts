import { lazy } from "react";

const load = () => import("./relations-stage.tsx");

export const preloadRelationsStage = (): void => void load();

/** The people and things around the user. It fills its parent. */
export const RelationsStage = lazy(async () => ({ default: (await load()).RelationsStage }));
