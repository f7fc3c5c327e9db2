export { bridgeAnswers } from "./bridge-answers.ts";
export { createLibraries } from "./libraries.ts";
export { createWindow } from "./main-window.ts";
export { withFaults } from "./keychain-faults.ts";
export { currentProfile } from "./profiles.ts";
export { createSecureStorage } from "./secure-storage.ts";
export { getLocale, initLocale, t } from "./translation.ts";
