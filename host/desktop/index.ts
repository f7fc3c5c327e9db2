export { runDesktop } from "./run-desktop.ts";
export type { Surroundings } from "./start.ts";
