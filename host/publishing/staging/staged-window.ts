import type { QuotePart } from "#memory";
import type {
  AssetChange,
  DictionaryDraft,
  DroppedAsset,
  EdgeChange,
  MemoryEventChange,
} from "#model-results";
import type { WindowRecord } from "#store";
import type { CallPolicy, EvidenceLevel, MatchStatus } from "#vocabulary";

/**
 * A window's answer, checked and ready to be published with the others of its run. The order of the fields
 * matters: extraction recognises an answer by a hash of its JSON text.
 */
export type StagedWindow = {
  /** The run's generation; the answer counts only as long as that is the same. */
  generation: number;
  summary: string;
  tags: string[];
  assets: StagedAsset[];
  edges: StagedEdge[];
  events: StagedEvent[];
  dictionary: DictionaryDraft[];
  /** The names of its entities, which later windows are told. */
  entities: string[];
  dropped: DroppedAsset[];
};

/** A quote, and where it stands in the window's chunks. */
export type StagedQuote = {
  /** As the model gave it. */
  quote: string;
  note: string | null;
  status: MatchStatus;
  /** Only of a matched quote, in the text's own words. */
  parts: QuotePart[];
  fuzzy: boolean;
};

export type StagedAsset = {
  /** The name that the model's references use. */
  localId: string;
  change: AssetChange;
  quotes: StagedQuote[];
  evidenceLevel: EvidenceLevel;
  callPolicy: CallPolicy;
};

export type StagedEdge = {
  change: EdgeChange;
  quotes: StagedQuote[];
  /** Null when the model claimed none. */
  evidenceLevel: EvidenceLevel | null;
  callPolicy: CallPolicy;
};

export type StagedEvent = {
  localId: string;
  change: MemoryEventChange;
  quotes: StagedQuote[];
  evidenceLevel: EvidenceLevel;
  callPolicy: CallPolicy;
};

/** The answer of a window that has one. Before that, the same place may hold a half-finished one. */
export function stagedWindowOf({ status, staged }: WindowRecord): StagedWindow | null {
  return status === "staged" || status === "published" ? (staged as StagedWindow | null) : null;
}
