export {
  DESKTOP_LOCALES,
  isDesktopLocale,
  serviceLocale,
  type DesktopLocale,
} from "./languages.ts";
export { NAMESPACES, resources } from "./texts.ts";
