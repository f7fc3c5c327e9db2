import { lazily } from "#window/ui";

/** The people and things around the user. It fills its parent. */
export const RelationsStage = lazily(
  async () => (await import("./relations-stage.tsx")).RelationsStage,
);
