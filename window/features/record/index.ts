import { lazy } from "react";

/** One record: how far it was read, what came of it, and what the user can do with it. */
export const RecordPage = lazy(async () => ({
  default: (await import("./record-page.tsx")).RecordPage,
}));
