import { isOneOf } from "./list.ts";

// A name that begins with Extracted is the narrow set that extraction models may produce;
// the same name without it is the full set that stored data may carry.
// The order of every list is the order in which models read it.

export const ExtractedAssetClass = ["knowledge", "cognition", "entity"] as const;
export type ExtractedAssetClass = (typeof ExtractedAssetClass)[number];

/** "nav" nodes are the roots and middle tiers of the topic hierarchy. */
export const AssetClass = [...ExtractedAssetClass, "nav"] as const;
export type AssetClass = (typeof AssetClass)[number];

export const KnowledgeKind = ["concept", "method", "claim", "framework"] as const;
export type KnowledgeKind = (typeof KnowledgeKind)[number];

/** @alias */
export const FactualKind = KnowledgeKind;
export type FactualKind = KnowledgeKind;

export const CognitionKind = [
  "opinion",
  "hypothesis",
  "insight",
  "reflection",
  "preference",
  "question",
] as const;
export type CognitionKind = (typeof CognitionKind)[number];

/** Products, tools and technologies are "concept" entities. */
export const EntityKind = ["person", "org", "project", "concept"] as const;
export type EntityKind = (typeof EntityKind)[number];

export const NavKind = ["root", "mid"] as const;
export type NavKind = (typeof NavKind)[number];

export const ExtractedAssetKind = [
  ...KnowledgeKind,
  ...CognitionKind,
  "person",
  "org",
  "project",
] as const;
export type ExtractedAssetKind = (typeof ExtractedAssetKind)[number];

/** Every kind that a stored node may carry. */
export const AssetKind = [...ExtractedAssetKind, ...NavKind] as const;
export type AssetKind = (typeof AssetKind)[number];

/** "concept" is the only kind of two classes: a definition as knowledge, an anchor as an entity. */
export const KIND_BY_CLASS: Readonly<Record<AssetClass, readonly AssetKind[]>> = {
  knowledge: KnowledgeKind,
  cognition: CognitionKind,
  entity: EntityKind,
  nav: NavKind,
};

/** Loose entity kinds that are accepted on input and read as "concept". */
export const ENTITY_CONCEPT_INPUTS = [
  "product",
  "tool",
  "software",
  "technology",
  "library",
  "service",
  "platform",
  "app",
] as const;

export function normalizeEntityKind(value: unknown): EntityKind | null {
  if (typeof value !== "string") return null;
  const kind = value.trim().toLowerCase();
  if (isOneOf(ENTITY_CONCEPT_INPUTS, kind)) return "concept";
  return isOneOf(EntityKind, kind) ? kind : null;
}

export function isKindOfClass(assetClass: AssetClass, kind: string): boolean {
  return isOneOf(KIND_BY_CLASS[assetClass], kind);
}

export function isOpinionKind(kind: string): kind is CognitionKind {
  return isOneOf(CognitionKind, kind);
}

/** What kinds of item the library can show; the last five are display kinds of nodes. */
export const GraphItemKind = [
  "source",
  "chunk",
  "memory",
  "relation",
  "fact",
  "knowledge",
  "cognition",
  "entity",
  "structure",
] as const;
export type GraphItemKind = (typeof GraphItemKind)[number];

export type NodeKindLabel = Extract<
  GraphItemKind,
  "fact" | "knowledge" | "cognition" | "entity" | "structure"
>;

/** The display kind of a node. */
export function nodeKindLabel(assetClass: string, kind: string): NodeKindLabel {
  if (assetClass === "knowledge") return kind === "claim" ? "fact" : "knowledge";
  if (assetClass === "cognition" || assetClass === "entity") return assetClass;
  return "structure";
}

/** Whether a node states something, as knowledge and opinions do; entities and topics don't. */
export function isContent(node: { assetClass?: string | null | undefined } | null): boolean {
  return node?.assetClass === "knowledge" || node?.assetClass === "cognition";
}
