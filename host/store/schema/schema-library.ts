import { DictionaryEntryType, DictionaryReferentKind, DictionaryStatus } from "#vocabulary";
import { isOneOf } from "./schema-check.ts";

/** What belongs to the library as a whole: its facts and settings, the dictionary, tags and cached vectors. */
export const libraryTables = `
CREATE TABLE IF NOT EXISTS meta (
  key TEXT NOT NULL PRIMARY KEY,
  value TEXT NOT NULL
) STRICT;

CREATE TABLE IF NOT EXISTS settings (
  key TEXT NOT NULL PRIMARY KEY,
  value TEXT NOT NULL CHECK (json_valid(value)),
  updated_at TEXT NOT NULL
) STRICT;

CREATE TABLE IF NOT EXISTS user_dictionary (
  entry_id TEXT NOT NULL PRIMARY KEY,
  term TEXT NOT NULL,
  scope_domain TEXT NOT NULL DEFAULT '',
  target_node_id TEXT,
  entry_type TEXT NOT NULL CHECK (${isOneOf("entry_type", DictionaryEntryType)}),
  referent_kind TEXT CHECK (${isOneOf("referent_kind", DictionaryReferentKind)}),
  example_span TEXT NOT NULL DEFAULT '',
  candidates TEXT NOT NULL DEFAULT '[]',
  aliases TEXT NOT NULL DEFAULT '[]',
  confirmed_from TEXT,
  voiceprint_ref TEXT,
  version INTEGER NOT NULL DEFAULT 1,
  status TEXT NOT NULL DEFAULT 'pending' CHECK (${isOneOf("status", DictionaryStatus)}),
  presented_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (term, scope_domain, entry_type, version)
) STRICT;
CREATE INDEX IF NOT EXISTS user_dictionary_term_idx ON user_dictionary (term, status);
CREATE INDEX IF NOT EXISTS user_dictionary_target_idx ON user_dictionary (target_node_id);
CREATE INDEX IF NOT EXISTS user_dictionary_status_idx ON user_dictionary (status, created_at DESC);
CREATE INDEX IF NOT EXISTS user_dictionary_aliased_idx ON user_dictionary (aliases)
  WHERE status = 'confirmed' AND aliases <> '[]';

-- What a pending entry is found under without reading all entries (see pending-keys.ts).
CREATE TABLE IF NOT EXISTS dictionary_keys (
  key TEXT NOT NULL,
  entry_id TEXT NOT NULL REFERENCES user_dictionary (entry_id) ON DELETE CASCADE,
  PRIMARY KEY (key, entry_id)
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS dictionary_keys_entry_idx ON dictionary_keys (entry_id);

CREATE TABLE IF NOT EXISTS dictionary_source_states (
  source_id TEXT NOT NULL REFERENCES sources (source_id) ON DELETE CASCADE,
  term_key TEXT NOT NULL,
  entry_type TEXT NOT NULL CHECK (${isOneOf("entry_type", DictionaryEntryType)}),
  status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'skipped')),
  entry_json TEXT NOT NULL CHECK (json_valid(entry_json)),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (source_id, term_key, entry_type)
) STRICT;
CREATE INDEX IF NOT EXISTS dictionary_source_states_status_idx ON dictionary_source_states (status, updated_at);
CREATE INDEX IF NOT EXISTS dictionary_source_states_term_idx ON dictionary_source_states (term_key);

CREATE TABLE IF NOT EXISTS tags (
  tag_id TEXT NOT NULL PRIMARY KEY,
  name TEXT NOT NULL UNIQUE,
  color TEXT,
  created_at TEXT NOT NULL
) STRICT;

CREATE TABLE IF NOT EXISTS node_tags (
  node_id TEXT NOT NULL REFERENCES graph_nodes (node_id) ON DELETE CASCADE,
  tag_id TEXT NOT NULL REFERENCES tags (tag_id) ON DELETE CASCADE,
  origin TEXT NOT NULL DEFAULT 'ai' CHECK (origin IN ('ai', 'user')),
  created_at TEXT NOT NULL,
  PRIMARY KEY (node_id, tag_id)
) STRICT;
CREATE INDEX IF NOT EXISTS node_tags_tag_idx ON node_tags (tag_id);

CREATE TABLE IF NOT EXISTS source_tags (
  source_id TEXT NOT NULL REFERENCES sources (source_id) ON DELETE CASCADE,
  tag_id TEXT NOT NULL REFERENCES tags (tag_id) ON DELETE CASCADE,
  origin TEXT NOT NULL DEFAULT 'ai' CHECK (origin IN ('ai', 'user')),
  created_at TEXT NOT NULL,
  PRIMARY KEY (source_id, tag_id)
) STRICT;
CREATE INDEX IF NOT EXISTS source_tags_tag_idx ON source_tags (tag_id);

CREATE TABLE IF NOT EXISTS semantic_embeddings (
  cache_key TEXT NOT NULL PRIMARY KEY,
  model_id TEXT NOT NULL,
  model_revision TEXT NOT NULL,
  content_kind TEXT NOT NULL CHECK (content_kind IN ('node', 'event')),
  content_id TEXT NOT NULL,
  content_version TEXT NOT NULL,
  policy_version TEXT NOT NULL,
  text_hash TEXT NOT NULL,
  dimensions INTEGER NOT NULL CHECK (dimensions > 0),
  -- Float32, in the byte order of the machine.
  vector BLOB NOT NULL,
  created_at TEXT NOT NULL
) STRICT;
CREATE INDEX IF NOT EXISTS semantic_embeddings_content_idx ON semantic_embeddings (content_kind, content_id);
`;
