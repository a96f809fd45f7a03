import { memorySearchObjects } from './memory-search-objects.js';
import { timelineRevisionColumn } from './workspace-conversation-timeline-v4.js';
import { messageReferencesColumn } from './workspace-message-references-v11.js';
import { thinkingLevelColumn } from './workspace-session-thinking-v10.js';

/** Projects, canvases and conversations. The migration journal, which belongs here too, is the runner's own. */
export const baselineWorkspaceTables = `
CREATE TABLE IF NOT EXISTS metadata (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS projects (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS canvases (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  title TEXT NOT NULL,
  pinned_at TEXT,
  archived_at TEXT,
  directory_path TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS project_folders (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  path TEXT NOT NULL,
  name TEXT NOT NULL,
  created_at TEXT NOT NULL,
  UNIQUE (project_id, path)
);

CREATE TABLE IF NOT EXISTS project_package_outbox (
  project_id TEXT PRIMARY KEY REFERENCES projects(id) ON DELETE CASCADE,
  pending_revision INTEGER NOT NULL CHECK (pending_revision > 0),
  projected_revision INTEGER NOT NULL DEFAULT 0 CHECK (projected_revision >= 0),
  status TEXT NOT NULL CHECK (status IN ('pending', 'projecting', 'completed', 'failed')),
  attempts INTEGER NOT NULL DEFAULT 0 CHECK (attempts >= 0),
  error TEXT,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS workspace_path_operations (
  id TEXT PRIMARY KEY,
  vevavi_id TEXT NOT NULL REFERENCES canvases(id) ON DELETE CASCADE,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  source_title TEXT NOT NULL,
  target_title TEXT NOT NULL,
  source_directory TEXT NOT NULL,
  target_directory TEXT NOT NULL,
  staging_directory TEXT,
  phase TEXT NOT NULL CHECK (phase IN ('planned', 'moved', 'completed', 'failed')),
  error TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

-- At most one unfinished folder move per canvas.
CREATE UNIQUE INDEX IF NOT EXISTS idx_workspace_path_operations_active_vevavi
  ON workspace_path_operations (vevavi_id) WHERE phase IN ('planned', 'moved');

${memorySearchObjects}

CREATE TABLE IF NOT EXISTS project_artifact_deliveries (
  version_id TEXT NOT NULL,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  folder_id TEXT NOT NULL REFERENCES project_folders(id) ON DELETE CASCADE,
  role TEXT NOT NULL DEFAULT 'output' CHECK (role IN ('source', 'output')),
  relative_path TEXT,
  content_hash TEXT NOT NULL CHECK (length(content_hash) = 64),
  total_bytes INTEGER NOT NULL CHECK (total_bytes > 0),
  status TEXT NOT NULL CHECK (status IN ('pending', 'completed', 'failed')),
  error TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (version_id, project_id, folder_id),
  CHECK ((status = 'completed') = (relative_path IS NOT NULL)),
  CHECK ((status = 'failed') = (error IS NOT NULL))
);

CREATE TABLE IF NOT EXISTS sessions (
  id TEXT PRIMARY KEY,
  project_id TEXT REFERENCES projects(id) ON DELETE RESTRICT,
  vevavi_id TEXT NOT NULL REFERENCES canvases(id) ON DELETE CASCADE,
  scope TEXT NOT NULL DEFAULT 'vevavi' CHECK (scope IN ('vevavi', 'node')),
  forked_from_session_id TEXT REFERENCES sessions(id) ON DELETE SET NULL,
  opened_from_session_id TEXT REFERENCES sessions(id) ON DELETE SET NULL,
  bound_node_id TEXT REFERENCES vevavi_nodes(id) ON DELETE SET NULL,
  model_id TEXT,
  ${thinkingLevelColumn},
  agent_definition_id TEXT NOT NULL DEFAULT 'vevavi-agent',
  agent_definition_version TEXT NOT NULL DEFAULT '1.0.0',
  approval_mode TEXT NOT NULL DEFAULT 'smart' CHECK (approval_mode IN ('smart', 'allow_all')),
  title TEXT NOT NULL,
  title_state TEXT NOT NULL DEFAULT 'settled' CHECK (title_state IN ('pending', 'provisional', 'settled')),
  goal TEXT NOT NULL,
  status TEXT NOT NULL,
  ${timelineRevisionColumn},
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  CHECK ((scope = 'vevavi' AND bound_node_id IS NULL) OR (scope = 'node' AND bound_node_id IS NOT NULL))
);

CREATE TABLE IF NOT EXISTS session_transcripts (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
  account_key TEXT NOT NULL,
  storage_scope TEXT NOT NULL DEFAULT 'runtime' CHECK (storage_scope IN ('runtime', 'project')),
  format TEXT NOT NULL CHECK (format IN ('pi-jsonl-v1')),
  layout_version INTEGER NOT NULL CHECK (layout_version > 0),
  relative_locator TEXT NOT NULL UNIQUE,
  content_hash TEXT CHECK (content_hash IS NULL OR length(content_hash) = 64),
  byte_size INTEGER CHECK (byte_size IS NULL OR byte_size >= 0),
  revision INTEGER NOT NULL DEFAULT 1 CHECK (revision > 0),
  source_relative_locator TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS vevavi_views (
  vevavi_id TEXT PRIMARY KEY REFERENCES canvases(id) ON DELETE CASCADE,
  background TEXT NOT NULL DEFAULT 'dots' CHECK (background IN ('dots', 'lines', 'plain')),
  viewport_x REAL,
  viewport_y REAL,
  viewport_zoom REAL,
  CHECK (
    (viewport_x IS NULL AND viewport_y IS NULL AND viewport_zoom IS NULL)
    OR (viewport_x IS NOT NULL AND viewport_y IS NOT NULL AND viewport_zoom IS NOT NULL)
  )
);

CREATE TABLE IF NOT EXISTS vevavi_nodes (
  id TEXT PRIMARY KEY,
  vevavi_id TEXT NOT NULL REFERENCES canvases(id) ON DELETE CASCADE,
  group_id TEXT,
  kind TEXT NOT NULL,
  x REAL NOT NULL,
  y REAL NOT NULL,
  width REAL,
  height REAL,
  file_path TEXT,
  file_mtime_ms REAL,
  current_revision_id TEXT,
  trashed_at TEXT,
  trash_path TEXT,
  data_json TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS node_revisions (
  id TEXT PRIMARY KEY,
  node_id TEXT NOT NULL REFERENCES vevavi_nodes(id) ON DELETE RESTRICT,
  revision_number INTEGER NOT NULL CHECK (revision_number > 0),
  origin TEXT NOT NULL CHECK (origin IN ('user', 'agent', 'external', 'import')),
  availability TEXT NOT NULL CHECK (availability IN ('workspace', 'managed', 'asset', 'metadata_only')),
  content_kind TEXT,
  content_hash TEXT CHECK (content_hash IS NULL OR length(content_hash) = 64),
  byte_size INTEGER CHECK (byte_size IS NULL OR byte_size >= 0),
  locator TEXT,
  artifact_item_id TEXT,
  recipe_json TEXT,
  source_revision_ids_json TEXT NOT NULL DEFAULT '[]',
  agent_run_id TEXT,
  created_at TEXT NOT NULL,
  UNIQUE (node_id, revision_number)
);

CREATE TABLE IF NOT EXISTS vevavi_edges (
  id TEXT PRIMARY KEY,
  vevavi_id TEXT NOT NULL REFERENCES canvases(id) ON DELETE CASCADE,
  source TEXT NOT NULL,
  target TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS messages (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  kind TEXT NOT NULL,
  content TEXT NOT NULL,
  ${messageReferencesColumn},
  created_at TEXT NOT NULL
);
`;
