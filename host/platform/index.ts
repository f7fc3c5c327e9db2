export { externalTarget, isAppUrl, type AppPages } from "./app-pages.ts";
export { findBrowser } from "./find-browser.ts";
export { openWindow, type AppWindow, type WindowOptions } from "./open-window.ts";
export type { BridgeSender } from "./page-bridge.ts";
export type { RefusedAs } from "./page-navigation.ts";
