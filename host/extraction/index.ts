export { titleIsGenerated } from "./finish/finish-run.ts";
export { recordIntro } from "./finish/record-intro.ts";
export { readsStoredChunks, inferExtractSource, stageContent } from "./record-text.ts";
export type { ExtractOutcome, ExtractRequest } from "./request.ts";
export { runExtract, setRunCompletedListener } from "./run-extract.ts";
