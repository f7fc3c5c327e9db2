export {
  DESKTOP_LOCALES,
  isDesktopLocale,
  serviceLocale,
  type DesktopLocale,
} from "./languages.ts";
export { loadAllTexts } from "./all-texts.ts";
export { loadTexts, type Texts } from "./texts.ts";
export type { HostTextKey, HostTexts } from "./host-texts.ts";
