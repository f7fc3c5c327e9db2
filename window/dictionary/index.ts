export { DictionaryActionButton } from "./action-button.tsx";
export {
  dictionaryActionSources,
  meaningAnswer,
  pendingGroups,
  pendingMatches,
  waitingRecords,
} from "./cards.ts";
export {
  useAnswerDictionary,
  useDictionarySourceDecision,
  useRemoveDictionary,
  useSkipDictionaryCards,
} from "./changes.ts";
export { ConfirmedDictionary } from "./confirmed-dictionary.tsx";
export { DictionaryPanel } from "./dictionary-panel.tsx";
export { DictionaryRow } from "./dictionary-row.tsx";
export { DictionaryEditForm } from "./edit-form.tsx";
export { useDictionaryReview, usePendingDictionaryTotal } from "./queries.ts";
export { GraphReviewPanel } from "./review-panel.tsx";
export { TargetChip, TermPill } from "./word-marks.tsx";
