export { SettingsPage, type SettingsView } from "./settings-page.tsx";
