export { fileAnswer } from "./file-answer.ts";
export { localeFromHeader, outsideRequest, withLocale } from "./request-locale.ts";
export { isSameSecret } from "./same-secret.ts";
