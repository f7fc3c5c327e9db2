import { lazy } from "react";

export type { SettingsView } from "./settings-page.tsx";

/** The settings; few starts of the program need them. */
export const SettingsPage = lazy(async () => ({
  default: (await import("./settings-page.tsx")).SettingsPage,
}));
