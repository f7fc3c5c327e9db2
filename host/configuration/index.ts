export { config, reloadConfig, type Config } from "./config.ts";
export { localeFromHeader, withLocale } from "./request-locale.ts";
export { replaceFile } from "./replace-file.ts";
