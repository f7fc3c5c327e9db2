export { bridgeAnswers } from "./bridge-answers.ts";
export { createLibraries } from "./libraries.ts";
export { createWindow } from "./main-window.ts";
export { currentProfile } from "./profiles.ts";
export { getLocale, initLocale, t } from "./translation.ts";
