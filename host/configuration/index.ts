export { config, reloadConfig, type Config } from "./config.ts";
export { fileAnswer } from "./file-answer.ts";
export { localeFromHeader, outsideRequest, withLocale } from "./request-locale.ts";
export { replaceFile } from "./replace-file.ts";
export { isSameSecret } from "./same-secret.ts";
