/*
 * Builds the SQL that creates the tables for memories, the edges between them, events and their
 * bookkeeping. The vocabulary lists become CHECK conditions when the module loads, and SQLite lets
 * a CHECK pass when it yields NULL, so a nullable column such as candidate_reason may stay empty.
 * Each statement uses IF NOT EXISTS, so a table that is already there keeps its old columns and
 * checks when a list here changes. The exported conditions also limit partial indexes, which
 * SQLite uses only for queries whose WHERE implies the same condition. Rows of event_sources and
 * cluster_state go with their parent only while foreign keys are enforced, whereas edges declare
 * no such link.
 */
import {
  ActionStatus,
  AssertedBy,
  AssetClass,
  AttributionBasis,
  CallPolicy,
  CallState,
  CandidateReason,
  EdgeStatus,
  EvidenceLevel,
  KIND_BY_CLASS,
  KnowledgeState,
  LifecycleStatus,
  MemoryEventType,
  NavKind,
  Relation,
  ResolutionState,
  Stance,
  SubjectKind,
  TimePrecision,
  TimeStatus,
  VerificationStatus,
  Visibility,
} from "#vocabulary";
import { eventViewIndexes } from "../memories/event-views.ts";
import { isOneOf } from "./schema-check.ts";

/**
 * Pairs each asset class with its permitted kinds, for the table-level check on graph_nodes;
 * separate checks on the two columns couldn't reject a valid kind under the wrong class. A class
 * 'a' with kinds 'x' and 'y' gives (asset_class = 'a' AND (kind = 'x' OR kind = 'y')). The inner
 * parentheses matter because AND binds tighter than OR: without them, 'y' would pass under any
 * class. Every class needs at least one kind, since an empty list would leave () and break the
 * SQL. A class that has no entry in the map can't be stored, as no branch would match its rows.
 */
const kindOfClass = Object.entries(KIND_BY_CLASS)
  .map(([assetClass, kinds]) => `(asset_class = '${assetClass}' AND (${isOneOf("kind", kinds)}))`)
  .join(" OR ");

/** A memory in force that was made from events; a topic only gathers them. */
export const OF_EVENTS = `source_event_ids <> '[]' AND lifecycle_status = 'active'
  AND visibility <> 'hidden' AND asset_class <> 'nav'`;

/** A candidate that was drawn from events: a memory that isn't in force yet. */
export const CANDIDATE_OF_EVENTS = "source_event_ids <> '[]' AND lifecycle_status = 'candidate'";

/** An entity whose place no other has taken. */
export const KNOWN_ENTITY = "asset_class = 'entity' AND lifecycle_status <> 'superseded'";

/** The current row of every memory. The write path projects it from contributions and evidence. */
export const memoryTables = `
CREATE TABLE IF NOT EXISTS graph_nodes (
  node_id TEXT NOT NULL PRIMARY KEY,
  asset_class TEXT NOT NULL CHECK (${isOneOf("asset_class", AssetClass)}),
  kind TEXT NOT NULL,
  name TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '',
  anchor_id TEXT,
  asserted_by TEXT NOT NULL DEFAULT 'unknown' CHECK (${isOneOf("asserted_by", AssertedBy)}),
  asserted_name TEXT,
  asserted_entity_id TEXT,
  attribution_basis TEXT NOT NULL DEFAULT 'unknown' CHECK (${isOneOf("attribution_basis", AttributionBasis)}),
  about_entity_ids TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(about_entity_ids)),
  source_event_ids TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(source_event_ids)),
  stance TEXT NOT NULL DEFAULT 'quoted' CHECK (${isOneOf("stance", Stance)}),
  evidence_level TEXT NOT NULL DEFAULT 'ambiguous' CHECK (${isOneOf("evidence_level", EvidenceLevel)}),
  verification_status TEXT NOT NULL DEFAULT 'unverified' CHECK (${isOneOf("verification_status", VerificationStatus)}),
  lifecycle_status TEXT NOT NULL DEFAULT 'candidate' CHECK (${isOneOf("lifecycle_status", LifecycleStatus)}),
  candidate_reason TEXT CHECK (${isOneOf("candidate_reason", CandidateReason)}),
  user_locked_fields TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(user_locked_fields)),
  provisional INTEGER NOT NULL DEFAULT 0 CHECK (provisional IN (0, 1)),
  revision INTEGER NOT NULL DEFAULT 0,
  current_version_id TEXT,
  call_state TEXT NOT NULL DEFAULT 'standard' CHECK (${isOneOf("call_state", CallState)}),
  call_policy TEXT NOT NULL DEFAULT 'normal' CHECK (${isOneOf("call_policy", CallPolicy)}),
  sensitive_categories TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(sensitive_categories)),
  superseded_by TEXT,
  visibility TEXT NOT NULL DEFAULT 'synced' CHECK (${isOneOf("visibility", Visibility)}),
  scope TEXT NOT NULL DEFAULT '{"level":"task"}' CHECK (json_valid(scope)),
  aliases TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(aliases)),
  contact_count INTEGER NOT NULL DEFAULT 0,
  useful_count INTEGER NOT NULL DEFAULT 0,
  first_contact TEXT,
  last_contact TEXT,
  knowledge_state TEXT CHECK (${isOneOf("knowledge_state", KnowledgeState)}),
  resolution_state TEXT CHECK (${isOneOf("resolution_state", ResolutionState)}),
  resolved_by TEXT,
  voiceprint_ref TEXT,
  domain TEXT NOT NULL DEFAULT '',
  search_text TEXT NOT NULL DEFAULT '',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  CHECK (${kindOfClass})
) STRICT;
CREATE INDEX IF NOT EXISTS graph_nodes_class_idx ON graph_nodes (asset_class, lifecycle_status);
CREATE INDEX IF NOT EXISTS graph_nodes_hidden_idx ON graph_nodes (asset_class, lifecycle_status) WHERE visibility = 'hidden';
CREATE INDEX IF NOT EXISTS graph_nodes_forgotten_idx ON graph_nodes (asset_class, lifecycle_status, visibility) WHERE call_policy = 'restricted';
CREATE INDEX IF NOT EXISTS graph_nodes_anchor_idx ON graph_nodes (anchor_id);
CREATE INDEX IF NOT EXISTS graph_nodes_call_idx ON graph_nodes (call_state, last_contact DESC);
CREATE INDEX IF NOT EXISTS graph_nodes_updated_idx ON graph_nodes (updated_at);
CREATE INDEX IF NOT EXISTS graph_nodes_domain_idx ON graph_nodes (domain);
CREATE INDEX IF NOT EXISTS graph_nodes_names_idx ON graph_nodes (name, node_id, kind, aliases)
  WHERE ${KNOWN_ENTITY};
CREATE INDEX IF NOT EXISTS graph_nodes_events_idx ON graph_nodes (source_event_ids) WHERE ${OF_EVENTS};
CREATE INDEX IF NOT EXISTS graph_nodes_candidate_events_idx ON graph_nodes (source_event_ids) WHERE ${CANDIDATE_OF_EVENTS};

CREATE TABLE IF NOT EXISTS graph_edges (
  edge_id TEXT NOT NULL PRIMARY KEY,
  relation_id TEXT NOT NULL,
  version INTEGER NOT NULL DEFAULT 1,
  supersedes TEXT,
  status TEXT NOT NULL DEFAULT 'active' CHECK (${isOneOf("status", EdgeStatus)}),
  candidate_reason TEXT CHECK (${isOneOf("candidate_reason", CandidateReason)}),
  provisional INTEGER NOT NULL DEFAULT 0 CHECK (provisional IN (0, 1)),
  revision INTEGER NOT NULL DEFAULT 0,
  current_version_id TEXT,
  from_node_id TEXT NOT NULL,
  to_node_id TEXT NOT NULL,
  relation TEXT NOT NULL CHECK (${isOneOf("relation", Relation)}),
  scope TEXT NOT NULL DEFAULT '{"level":"task"}' CHECK (json_valid(scope)),
  valid_from TEXT,
  valid_to TEXT,
  weight REAL CHECK (weight BETWEEN 0 AND 1),
  evidence_level TEXT CHECK (${isOneOf("evidence_level", EvidenceLevel)}),
  call_policy TEXT NOT NULL DEFAULT 'normal' CHECK (${isOneOf("call_policy", CallPolicy)}),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
) STRICT;
CREATE INDEX IF NOT EXISTS graph_edges_from_idx ON graph_edges (from_node_id, status);
CREATE INDEX IF NOT EXISTS graph_edges_to_idx ON graph_edges (to_node_id, status);
CREATE INDEX IF NOT EXISTS graph_edges_relation_idx ON graph_edges (relation_id, version);

CREATE TABLE IF NOT EXISTS memory_events (
  event_id TEXT NOT NULL PRIMARY KEY,
  subject_kind TEXT NOT NULL DEFAULT 'unknown' CHECK (${isOneOf("subject_kind", SubjectKind)}),
  subject_id TEXT,
  event_type TEXT NOT NULL CHECK (${isOneOf("event_type", MemoryEventType)}),
  title TEXT NOT NULL,
  body TEXT NOT NULL DEFAULT '',
  occurred_at TEXT,
  captured_at TEXT NOT NULL,
  proposed_at TEXT,
  valid_from TEXT,
  valid_to TEXT,
  time_precision TEXT NOT NULL DEFAULT 'unknown' CHECK (${isOneOf("time_precision", TimePrecision)}),
  time_status TEXT NOT NULL DEFAULT 'unknown' CHECK (${isOneOf("time_status", TimeStatus)}),
  due_at TEXT,
  action_status TEXT CHECK (${isOneOf("action_status", ActionStatus)}),
  participants TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(participants)),
  project_id TEXT,
  owner_id TEXT,
  entity_id TEXT,
  from_state TEXT,
  to_state TEXT,
  asserted_by TEXT NOT NULL DEFAULT 'unknown' CHECK (${isOneOf("asserted_by", AssertedBy)}),
  asserted_name TEXT,
  asserted_entity_id TEXT,
  attribution_basis TEXT NOT NULL DEFAULT 'unknown' CHECK (${isOneOf("attribution_basis", AttributionBasis)}),
  stance TEXT NOT NULL DEFAULT 'quoted' CHECK (${isOneOf("stance", Stance)}),
  evidence_level TEXT NOT NULL DEFAULT 'ambiguous' CHECK (${isOneOf("evidence_level", EvidenceLevel)}),
  verification_status TEXT NOT NULL DEFAULT 'unverified' CHECK (${isOneOf("verification_status", VerificationStatus)}),
  lifecycle_status TEXT NOT NULL DEFAULT 'candidate' CHECK (${isOneOf("lifecycle_status", LifecycleStatus)}),
  candidate_reason TEXT CHECK (${isOneOf("candidate_reason", CandidateReason)}),
  user_locked_fields TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(user_locked_fields)),
  provisional INTEGER NOT NULL DEFAULT 0 CHECK (provisional IN (0, 1)),
  revision INTEGER NOT NULL DEFAULT 0,
  current_version_id TEXT,
  scope TEXT NOT NULL DEFAULT '{"level":"task"}' CHECK (json_valid(scope)),
  source_refs TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(source_refs)),
  sensitive_categories TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(sensitive_categories)),
  call_policy TEXT NOT NULL DEFAULT 'normal' CHECK (${isOneOf("call_policy", CallPolicy)}),
  supersedes_id TEXT,
  visibility TEXT NOT NULL DEFAULT 'synced' CHECK (${isOneOf("visibility", Visibility)}),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
) STRICT;
CREATE INDEX IF NOT EXISTS memory_events_occurred_idx ON memory_events (occurred_at DESC);
CREATE INDEX IF NOT EXISTS memory_events_deadline_idx ON memory_events (due_at) WHERE due_at IS NOT NULL;
CREATE INDEX IF NOT EXISTS memory_events_precision_idx ON memory_events (time_status, time_precision, occurred_at DESC);
CREATE INDEX IF NOT EXISTS memory_events_supersedes_idx ON memory_events (supersedes_id)
  WHERE supersedes_id IS NOT NULL;
CREATE INDEX IF NOT EXISTS memory_events_hidden_idx ON memory_events (visibility) WHERE visibility = 'hidden';
CREATE INDEX IF NOT EXISTS memory_events_forgotten_idx ON memory_events (visibility) WHERE call_policy = 'restricted';
CREATE INDEX IF NOT EXISTS memory_events_project_idx ON memory_events (project_id);
CREATE INDEX IF NOT EXISTS memory_events_subject_idx ON memory_events (subject_kind, subject_id);
CREATE INDEX IF NOT EXISTS memory_events_type_idx ON memory_events (event_type, occurred_at DESC);
${eventViewIndexes}

-- The sources in an event's source_refs, so that a record's events are found without reading all.
CREATE TABLE IF NOT EXISTS event_sources (
  source_id TEXT NOT NULL,
  event_id TEXT NOT NULL REFERENCES memory_events (event_id) ON DELETE CASCADE,
  PRIMARY KEY (source_id, event_id)
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS event_sources_event_idx ON event_sources (event_id);

CREATE TABLE IF NOT EXISTS cluster_state (
  node_id TEXT NOT NULL PRIMARY KEY REFERENCES graph_nodes (node_id) ON DELETE CASCADE,
  tier TEXT NOT NULL CHECK (${isOneOf("tier", NavKind)}),
  member_count INTEGER NOT NULL DEFAULT 0,
  source_count INTEGER NOT NULL DEFAULT 0,
  promoted_at TEXT NOT NULL,
  frozen_until TEXT,
  below_floor_cycles INTEGER NOT NULL DEFAULT 0,
  last_evaluated_at TEXT NOT NULL
) STRICT;

CREATE TABLE IF NOT EXISTS graph_events (
  event_id TEXT NOT NULL PRIMARY KEY,
  source_id TEXT,
  upload_id TEXT,
  event_type TEXT NOT NULL,
  payload TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(payload)),
  created_at TEXT NOT NULL
) STRICT;
CREATE INDEX IF NOT EXISTS graph_events_created_idx ON graph_events (created_at DESC);
CREATE INDEX IF NOT EXISTS graph_events_source_idx ON graph_events (source_id);
`;
