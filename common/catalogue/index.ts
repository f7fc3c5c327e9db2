export {
  DESKTOP_LOCALES,
  isDesktopLocale,
  serviceLocale,
  type DesktopLocale,
} from "./languages.ts";
