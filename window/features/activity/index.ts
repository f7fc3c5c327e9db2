import { lazily } from "#window/ui";

export type { Organizing } from "./activity-page.tsx";

export const ActivityPage = lazily(async () => (await import("./activity-page.tsx")).ActivityPage);
