export { bridgeAnswers } from "./bridge/bridge-answers.ts";
export { createLibraries } from "./library/libraries.ts";
export { MainWindow } from "./window/main-window.ts";
export { outsideLinks } from "./window/outside-links.ts";
export { withFaults } from "./keys/keychain-faults.ts";
export { currentProfile } from "./profiles.ts";
export { createSecureStorage } from "./keys/secure-storage.ts";
export { getLocale, initLocale, t } from "./translation.ts";
export { createLargeSaves } from "./large-saves.ts";
