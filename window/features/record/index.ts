import { lazily } from "#window/ui";

/** One record: how far it was read, what came of it, and what the user can do with it. */
export const RecordPage = lazily(async () => (await import("./record-page.tsx")).RecordPage);
