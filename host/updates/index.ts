export { DESCRIPTION_FILE, describeRelease, publicKeyText, type Release } from "./description.ts";
export { markProven, openFeed, type FeedSettings, type UpdateFeed } from "./feed.ts";
export { RELEASES_SWITCH, RESTART_CODE } from "./installed.js";
export { createUpdater, idleUpdateState, type Updater } from "./updater.ts";
