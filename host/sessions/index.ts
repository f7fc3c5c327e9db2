export { argumentsHash, canonicalJson } from "./canonical-json.ts";
export { realpathDeep } from "./real-path.ts";
export { SessionFormatUnsupportedError } from "./storage-file.ts";
export {
  movesSession,
  SessionNotFoundError,
  SqliteSessionStorage,
  type EventQuery,
  type SessionQuery,
} from "./storage.ts";
export { prepareRestoredSessions, type PreviousLocations } from "./restore.ts";
export { emptyView, fold, type SessionView, type ViewChanges } from "./session-view.ts";
export type { ItemChange, Transcript } from "./transcript.ts";
