export {
  citationNumbers,
  linkEvidenceMarks,
  transformCitationMarks,
  type WebLinks,
} from "./citation-marks.ts";
export { MarkdownMessage } from "./markdown-message.tsx";
export { TurnCitationsContext, type TurnCitations } from "./turn-citations.ts";
