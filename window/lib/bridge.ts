import type { Bridge } from "#api";

declare global {
  interface Window {
    /** The way to the host, which it lays before any code of the page runs. */
    kestrilon: Bridge;
  }
}
