import { lazy } from "react";

export type { Organizing } from "./activity-page.tsx";

export const ActivityPage = lazy(async () => ({
  default: (await import("./activity-page.tsx")).ActivityPage,
}));
