export {
  currentLocale,
  defineMessages,
  messages,
  setLocaleResolver,
  setRequestLocaleSource,
  type Locale,
  type MessagePair,
} from "./messages.ts";
export { plural } from "./plural.ts";
