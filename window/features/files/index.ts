import { lazy } from "react";

/** The open files beside the conversation. It fills its parent. */
export const FilePane = lazy(async () => ({ default: (await import("./file-pane.tsx")).FilePane }));
