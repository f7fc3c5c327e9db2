export { config, reloadConfig, type Config } from "./config.ts";
export { localeFromHeader, outsideRequest, withLocale } from "./request-locale.ts";
export { replaceFile } from "./replace-file.ts";
