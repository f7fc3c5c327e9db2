import {
  DocFormat,
  IngestVia,
  MediaType,
  MemoryKind,
  OriginStatus,
  RunKind,
  RunStatus,
  SpeakerRole,
  TextOrigin,
  TitleOrigin,
  WindowStatus,
} from "#vocabulary";
import { isOneOf } from "./schema-check.ts";

/** A table of which extraction read only the first rows. */
export const PARTIAL_TABLE = "json_extract(pipeline_stats, '$.extractView.kind') = 'table_head'";

/** Records, their text in chunks, and the ledger of their extraction. */
export const recordTables = `
CREATE TABLE IF NOT EXISTS sources (
  source_id TEXT NOT NULL PRIMARY KEY,
  media_type TEXT NOT NULL CHECK (${isOneOf("media_type", MediaType)}),
  ingest_via TEXT NOT NULL CHECK (${isOneOf("ingest_via", IngestVia)}),
  doc_format TEXT CHECK (${isOneOf("doc_format", DocFormat)}),
  original_filename TEXT,
  user_title TEXT,
  generated_title TEXT,
  title_origin TEXT NOT NULL DEFAULT 'temp' CHECK (${isOneOf("title_origin", TitleOrigin)}),
  title_history TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(title_history)),
  uri TEXT,
  mime TEXT,
  size_bytes INTEGER,
  content_hash TEXT,
  origin_status TEXT NOT NULL DEFAULT 'intact' CHECK (${isOneOf("origin_status", OriginStatus)}),
  duration_sec INTEGER,
  word_count INTEGER,
  chunk_count INTEGER NOT NULL DEFAULT 0,
  pipeline_stats TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(pipeline_stats)),
  sensitive_flags TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(sensitive_flags)),
  scope TEXT NOT NULL DEFAULT '{"level":"task"}' CHECK (json_valid(scope)),
  origin_session_id TEXT,
  content_version INTEGER NOT NULL DEFAULT 1,
  coverage_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(coverage_json)),
  captured_at TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
) STRICT;
CREATE INDEX IF NOT EXISTS sources_captured_idx ON sources (captured_at DESC);
-- Covers the columns by which the list is filtered, in the list's order, so that only the rows of
-- a page are read.
CREATE INDEX IF NOT EXISTS sources_list_idx ON sources (captured_at DESC, source_id DESC, media_type, ingest_via);
CREATE INDEX IF NOT EXISTS sources_hash_idx ON sources (content_hash);
CREATE INDEX IF NOT EXISTS sources_media_idx ON sources (media_type, captured_at DESC);
CREATE INDEX IF NOT EXISTS sources_uri_idx ON sources (uri);
CREATE INDEX IF NOT EXISTS sources_filename_idx ON sources (original_filename);
CREATE INDEX IF NOT EXISTS sources_session_idx ON sources (origin_session_id);
CREATE INDEX IF NOT EXISTS sources_partial_idx ON sources (source_id) WHERE ${PARTIAL_TABLE};

CREATE TABLE IF NOT EXISTS source_captures (
  capture_id TEXT NOT NULL PRIMARY KEY,
  source_id TEXT NOT NULL REFERENCES sources (source_id) ON DELETE CASCADE,
  ingest_via TEXT NOT NULL CHECK (${isOneOf("ingest_via", IngestVia)}),
  captured_at TEXT NOT NULL,
  note TEXT NOT NULL DEFAULT ''
) STRICT;
CREATE INDEX IF NOT EXISTS source_captures_source_idx ON source_captures (source_id, captured_at DESC);

CREATE TABLE IF NOT EXISTS source_chunks (
  chunk_id TEXT NOT NULL PRIMARY KEY,
  source_id TEXT REFERENCES sources (source_id) ON DELETE CASCADE,
  content_version INTEGER NOT NULL DEFAULT 1,
  ordinal INTEGER NOT NULL DEFAULT 0,
  anchor TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(anchor)),
  content TEXT NOT NULL DEFAULT '',
  text_origin TEXT NOT NULL DEFAULT 'verbatim' CHECK (${isOneOf("text_origin", TextOrigin)}),
  speaker_role TEXT NOT NULL DEFAULT 'unknown' CHECK (${isOneOf("speaker_role", SpeakerRole)}),
  summary TEXT NOT NULL DEFAULT '',
  keywords TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(keywords)),
  fingerprint TEXT,
  created_at TEXT NOT NULL
) STRICT;
CREATE UNIQUE INDEX IF NOT EXISTS source_chunks_source_idx ON source_chunks (source_id, content_version, ordinal);

CREATE TABLE IF NOT EXISTS extraction_runs (
  run_id TEXT NOT NULL PRIMARY KEY,
  source_id TEXT NOT NULL REFERENCES sources (source_id) ON DELETE CASCADE,
  content_version INTEGER NOT NULL,
  kind TEXT NOT NULL CHECK (${isOneOf("kind", RunKind)}),
  coverage_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(coverage_json)),
  status TEXT NOT NULL CHECK (${isOneOf("status", RunStatus)}),
  attempt INTEGER NOT NULL DEFAULT 1,
  ingest_generation INTEGER NOT NULL DEFAULT 1,
  params_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(params_json)),
  created_at TEXT NOT NULL,
  started_at TEXT,
  finished_at TEXT,
  error TEXT,
  fail_kind TEXT
) STRICT;
CREATE INDEX IF NOT EXISTS extraction_runs_source_idx ON extraction_runs (source_id, created_at DESC);
CREATE INDEX IF NOT EXISTS extraction_runs_status_idx ON extraction_runs (status);

CREATE TABLE IF NOT EXISTS extraction_windows (
  run_id TEXT NOT NULL REFERENCES extraction_runs (run_id) ON DELETE CASCADE,
  idx INTEGER NOT NULL,
  chunk_ids_json TEXT NOT NULL DEFAULT '[]' CHECK (json_valid(chunk_ids_json)),
  status TEXT NOT NULL DEFAULT 'pending' CHECK (${isOneOf("status", WindowStatus)}),
  staged_json TEXT CHECK (json_valid(staged_json)),
  error TEXT,
  published_at TEXT,
  PRIMARY KEY (run_id, idx)
) STRICT;

CREATE TABLE IF NOT EXISTS extraction_verifications (
  verification_id TEXT NOT NULL PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES extraction_runs (run_id) ON DELETE CASCADE,
  window_idx INTEGER NOT NULL,
  generation INTEGER NOT NULL,
  result_hash TEXT NOT NULL,
  verifier TEXT NOT NULL,
  model TEXT,
  policy_version TEXT NOT NULL,
  decision TEXT NOT NULL CHECK (decision IN ('shadow', 'unavailable', 'pass', 'gray', 'high_risk')),
  reason TEXT,
  answers_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(answers_json)),
  summary_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(summary_json)),
  input_tokens INTEGER NOT NULL DEFAULT 0,
  latency_ms INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL
) STRICT;
CREATE INDEX IF NOT EXISTS extraction_verifications_run_idx ON extraction_verifications (run_id, window_idx);

CREATE TABLE IF NOT EXISTS run_local_ids (
  run_id TEXT NOT NULL REFERENCES extraction_runs (run_id) ON DELETE CASCADE,
  window_idx INTEGER NOT NULL,
  local_id TEXT NOT NULL,
  memory_kind TEXT NOT NULL CHECK (${isOneOf("memory_kind", MemoryKind)}),
  memory_id TEXT NOT NULL,
  UNIQUE (run_id, window_idx, local_id)
) STRICT;
`;
