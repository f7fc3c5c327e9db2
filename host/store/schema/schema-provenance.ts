import {
  ContributionOrigin,
  ContributionStatus,
  EvidenceKind,
  EvidenceStatus,
  MatchStatus,
  MemoryKind,
  MergeReason,
  MergeStatus,
  OperationActor,
  OperationKind,
  OperationStatus,
  SpeakerRole,
} from "#vocabulary";
import { isOneOf, holdsQuotes } from "./schema-check.ts";

/** How each memory came to be and how it changed. Rows name each other by plain ids: the stores remove what depends. */
export const provenanceTables = `
CREATE TABLE IF NOT EXISTS memory_contributions (
  contrib_id TEXT NOT NULL PRIMARY KEY,
  memory_kind TEXT NOT NULL CHECK (${isOneOf("memory_kind", MemoryKind)}),
  memory_id TEXT NOT NULL,
  run_id TEXT,
  window_idx INTEGER,
  source_id TEXT,
  content_version INTEGER,
  coverage_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(coverage_json)),
  origin TEXT NOT NULL CHECK (${isOneOf("origin", ContributionOrigin)}),
  assertion_json TEXT NOT NULL CHECK (json_valid(assertion_json)),
  status TEXT NOT NULL CHECK (${isOneOf("status", ContributionStatus)}),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
) STRICT;
CREATE INDEX IF NOT EXISTS memory_contributions_memory_idx ON memory_contributions (memory_kind, memory_id, status);
CREATE INDEX IF NOT EXISTS memory_contributions_run_idx ON memory_contributions (run_id);
CREATE INDEX IF NOT EXISTS memory_contributions_support_idx ON memory_contributions (source_id, memory_kind, status, memory_id);
CREATE INDEX IF NOT EXISTS memory_contributions_system_idx ON memory_contributions (memory_kind)
  WHERE origin = 'system';
CREATE INDEX IF NOT EXISTS memory_contributions_quoting_idx ON memory_contributions (contrib_id)
  WHERE ${holdsQuotes("assertion_json")};

-- Which nodes and contributions an assertion refers to, so that a merge finds them without reading every assertion.
CREATE TABLE IF NOT EXISTS contribution_references (
  referred_id TEXT NOT NULL,
  contrib_id TEXT NOT NULL REFERENCES memory_contributions (contrib_id) ON DELETE CASCADE,
  PRIMARY KEY (referred_id, contrib_id)
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS contribution_references_contrib_idx ON contribution_references (contrib_id);

CREATE TABLE IF NOT EXISTS memory_versions (
  version_id TEXT NOT NULL PRIMARY KEY,
  memory_kind TEXT NOT NULL CHECK (${isOneOf("memory_kind", MemoryKind)}),
  memory_id TEXT NOT NULL,
  revision INTEGER NOT NULL,
  projection_json TEXT NOT NULL CHECK (json_valid(projection_json)),
  derived_from_contribs_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(derived_from_contribs_json)),
  reason TEXT NOT NULL DEFAULT '',
  created_at TEXT NOT NULL
) STRICT;
CREATE INDEX IF NOT EXISTS memory_versions_memory_idx ON memory_versions (memory_kind, memory_id, revision DESC);
CREATE INDEX IF NOT EXISTS memory_versions_quoting_idx ON memory_versions (version_id)
  WHERE ${holdsQuotes("projection_json")};

CREATE TABLE IF NOT EXISTS memory_evidence (
  evidence_id TEXT NOT NULL PRIMARY KEY,
  kind TEXT NOT NULL CHECK (${isOneOf("kind", EvidenceKind)}),
  memory_kind TEXT NOT NULL CHECK (${isOneOf("memory_kind", MemoryKind)}),
  memory_id TEXT NOT NULL,
  contrib_id TEXT NOT NULL,
  memory_revision INTEGER NOT NULL DEFAULT 0,
  source_id TEXT,
  content_version INTEGER,
  chunk_id TEXT,
  span_start INTEGER,
  span_end INTEGER,
  quote TEXT,
  match_status TEXT NOT NULL CHECK (${isOneOf("match_status", MatchStatus)}),
  speaker_role TEXT NOT NULL DEFAULT 'unknown' CHECK (${isOneOf("speaker_role", SpeakerRole)}),
  snapshot_id TEXT,
  status TEXT NOT NULL DEFAULT 'active' CHECK (${isOneOf("status", EvidenceStatus)}),
  created_at TEXT NOT NULL,
  CHECK (span_end > span_start)
) STRICT;
CREATE INDEX IF NOT EXISTS memory_evidence_memory_idx ON memory_evidence (memory_kind, memory_id, status);
CREATE INDEX IF NOT EXISTS memory_evidence_contrib_idx ON memory_evidence (contrib_id);
CREATE INDEX IF NOT EXISTS memory_evidence_chunk_idx ON memory_evidence (chunk_id);
CREATE INDEX IF NOT EXISTS memory_evidence_source_idx ON memory_evidence (source_id);

CREATE TABLE IF NOT EXISTS merge_candidates (
  candidate_id TEXT NOT NULL PRIMARY KEY,
  a_id TEXT NOT NULL,
  b_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  reason TEXT NOT NULL CHECK (${isOneOf("reason", MergeReason)}),
  status TEXT NOT NULL DEFAULT 'pending' CHECK (${isOneOf("status", MergeStatus)}),
  created_at TEXT NOT NULL,
  decided_at TEXT,
  UNIQUE (a_id, b_id)
) STRICT;
DROP INDEX IF EXISTS merge_candidates_pending_idx;
CREATE INDEX IF NOT EXISTS merge_candidates_queue_idx ON merge_candidates (reason <> 'model_link', created_at)
  WHERE status = 'pending';
CREATE INDEX IF NOT EXISTS merge_candidates_b_idx ON merge_candidates (b_id) WHERE status = 'pending';

CREATE TABLE IF NOT EXISTS memory_changes (
  revision INTEGER PRIMARY KEY,
  changed_json TEXT NOT NULL CHECK (json_valid(changed_json)),
  reason TEXT NOT NULL DEFAULT '',
  at TEXT NOT NULL
) STRICT;

CREATE TABLE IF NOT EXISTS operation_snapshots (
  snapshot_id TEXT NOT NULL PRIMARY KEY,
  operation TEXT NOT NULL CHECK (${isOneOf("operation", OperationKind)}),
  status TEXT NOT NULL DEFAULT 'applied' CHECK (${isOneOf("status", OperationStatus)}),
  actor TEXT NOT NULL DEFAULT 'user' CHECK (${isOneOf("actor", OperationActor)}),
  request_text TEXT NOT NULL DEFAULT '',
  targets TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(targets)),
  fields_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(fields_json)),
  before_state TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(before_state)),
  after_state TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(after_state)),
  thread_id TEXT,
  message_id TEXT,
  created_at TEXT NOT NULL
) STRICT;
CREATE INDEX IF NOT EXISTS operation_snapshots_created_idx ON operation_snapshots (created_at DESC);
CREATE INDEX IF NOT EXISTS operation_snapshots_restrict_idx ON operation_snapshots (created_at DESC)
  WHERE operation = 'restrict';
CREATE INDEX IF NOT EXISTS operation_snapshots_message_idx ON operation_snapshots (message_id)
  WHERE message_id IS NOT NULL;

CREATE TABLE IF NOT EXISTS redactions (
  redaction_id TEXT NOT NULL PRIMARY KEY,
  target_kind TEXT NOT NULL CHECK (target_kind IN ('chunk', 'node', 'event')),
  target_id TEXT NOT NULL,
  span_start INTEGER NOT NULL CHECK (span_start >= 0),
  span_end INTEGER NOT NULL,
  actor TEXT NOT NULL DEFAULT 'user',
  created_at TEXT NOT NULL,
  CHECK (span_end > span_start)
) STRICT;
CREATE INDEX IF NOT EXISTS redactions_target_idx ON redactions (target_kind, target_id);
`;
