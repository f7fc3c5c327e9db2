export type { SettingsView } from "./pages.tsx";
export { SettingsPage } from "./settings-page.tsx";
