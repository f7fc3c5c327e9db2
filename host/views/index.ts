export { dictionaryCardFor, dictionaryCardsFor, dictionaryQuestions } from "./dictionary-cards.ts";
export { recordActivity } from "./record-activity.ts";
export { bodyChunk, bodyPage, sourceDetail } from "./record-detail.ts";
export { sourceListItems } from "./record-items.ts";
export { recordProgress } from "./record-progress.ts";
export { displayTitle } from "./record-title.ts";
