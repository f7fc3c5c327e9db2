import { lazy } from "react";

const load = () => import("./memory-stage.tsx");

export const preloadMemoryStage = (): void => void load();

/** The user's memories on an axis of time. It fills its parent. */
export const MemoryStage = lazy(async () => ({ default: (await load()).MemoryStage }));
