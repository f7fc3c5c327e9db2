import type { Bridge } from "#api";

declare global {
  interface Window {
    /** Calls into the host, which installs this before any code of the page runs. */
    kestrilon: Bridge;
  }
}
