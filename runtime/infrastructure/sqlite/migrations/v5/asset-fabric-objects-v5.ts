/**
 * A version is immutable: what a scope shows of an asset is the version that its catalog entry pins. Compound versions
 * list their members; `asset_fabric_member_access` says which of them a scope may open one by one.
 */
export const assetFabricTables = `
CREATE TABLE IF NOT EXISTS asset_fabric_tenants (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL CHECK (kind = 'local'),
  created_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS asset_fabric_scopes (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL REFERENCES asset_fabric_tenants(id),
  kind TEXT NOT NULL CHECK (kind IN ('personal', 'project', 'organization')),
  name TEXT NOT NULL,
  created_at TEXT NOT NULL,
  UNIQUE (tenant_id, kind, name)
);

CREATE TABLE IF NOT EXISTS asset_fabric_scope_grants (
  scope_id TEXT NOT NULL REFERENCES asset_fabric_scopes(id) ON DELETE CASCADE,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  role TEXT NOT NULL CHECK (role IN ('owner', 'reader')),
  created_at TEXT NOT NULL,
  PRIMARY KEY (scope_id, session_id)
);

CREATE TABLE IF NOT EXISTS asset_fabric_objects (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL REFERENCES asset_fabric_tenants(id),
  shape TEXT NOT NULL CHECK (shape IN ('file', 'files', 'folder')),
  created_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS asset_fabric_versions (
  id TEXT PRIMARY KEY,
  asset_id TEXT NOT NULL REFERENCES asset_fabric_objects(id),
  version_number INTEGER NOT NULL CHECK (version_number > 0),
  name TEXT NOT NULL,
  media_kind TEXT NOT NULL CHECK (media_kind IN ('image', 'video', 'audio', 'html', 'file')),
  manifest_digest TEXT NOT NULL CHECK (length(manifest_digest) = 64),
  content_digest TEXT,
  total_bytes INTEGER NOT NULL CHECK (total_bytes >= 0),
  item_count INTEGER NOT NULL CHECK (item_count >= 1),
  integrity_status TEXT NOT NULL CHECK (integrity_status IN ('verified', 'unverified', 'offline')),
  metadata_json TEXT,
  created_at TEXT NOT NULL,
  UNIQUE (asset_id, version_number)
);

CREATE TABLE IF NOT EXISTS asset_fabric_version_entries (
  container_version_id TEXT NOT NULL REFERENCES asset_fabric_versions(id) ON DELETE CASCADE,
  member_version_id TEXT NOT NULL REFERENCES asset_fabric_versions(id),
  ordinal INTEGER NOT NULL CHECK (ordinal >= 0),
  logical_path TEXT,
  role TEXT,
  PRIMARY KEY (container_version_id, ordinal),
  UNIQUE (container_version_id, logical_path)
);

CREATE TABLE IF NOT EXISTS asset_fabric_replicas (
  id TEXT PRIMARY KEY,
  version_id TEXT NOT NULL REFERENCES asset_fabric_versions(id) ON DELETE CASCADE,
  connector_id TEXT NOT NULL,
  runtime_locator TEXT NOT NULL,
  state TEXT NOT NULL CHECK (state IN ('available', 'offline')),
  etag TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (version_id, connector_id, runtime_locator)
);

CREATE TABLE IF NOT EXISTS asset_fabric_catalog_entries (
  scope_id TEXT NOT NULL REFERENCES asset_fabric_scopes(id) ON DELETE CASCADE,
  asset_id TEXT NOT NULL REFERENCES asset_fabric_objects(id),
  pinned_version_id TEXT NOT NULL REFERENCES asset_fabric_versions(id),
  title TEXT NOT NULL,
  description TEXT,
  tags_json TEXT NOT NULL DEFAULT '[]',
  favorite INTEGER NOT NULL DEFAULT 0 CHECK (favorite IN (0, 1)),
  last_used_at TEXT,
  removed_at TEXT,
  revision INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (scope_id, asset_id)
);

CREATE TABLE IF NOT EXISTS asset_fabric_session_refs (
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  version_id TEXT NOT NULL REFERENCES asset_fabric_versions(id),
  role TEXT NOT NULL,
  source_scope_id TEXT REFERENCES asset_fabric_scopes(id),
  created_at TEXT NOT NULL,
  PRIMARY KEY (session_id, version_id, role)
);

CREATE TABLE IF NOT EXISTS asset_fabric_folders (
  id TEXT PRIMARY KEY,
  scope_id TEXT NOT NULL REFERENCES asset_fabric_scopes(id) ON DELETE CASCADE,
  name TEXT NOT NULL,
  revision INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (scope_id, name)
);

CREATE TABLE IF NOT EXISTS asset_fabric_folder_members (
  folder_id TEXT NOT NULL REFERENCES asset_fabric_folders(id) ON DELETE CASCADE,
  asset_id TEXT NOT NULL REFERENCES asset_fabric_objects(id),
  ordinal INTEGER NOT NULL CHECK (ordinal >= 0),
  created_at TEXT NOT NULL,
  PRIMARY KEY (folder_id, asset_id),
  UNIQUE (folder_id, ordinal)
);

CREATE TABLE IF NOT EXISTS asset_fabric_ingests (
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  ingest_key TEXT NOT NULL,
  input_hash TEXT NOT NULL,
  asset_id TEXT NOT NULL REFERENCES asset_fabric_objects(id),
  version_id TEXT NOT NULL REFERENCES asset_fabric_versions(id),
  created_at TEXT NOT NULL,
  PRIMARY KEY (session_id, ingest_key)
);

CREATE TABLE IF NOT EXISTS asset_fabric_collect_effects (
  effect_id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  input_hash TEXT NOT NULL,
  request_json TEXT NOT NULL,
  result_json TEXT NOT NULL,
  created_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS asset_fabric_member_access (
  scope_id TEXT NOT NULL REFERENCES asset_fabric_scopes(id) ON DELETE CASCADE,
  container_version_id TEXT NOT NULL REFERENCES asset_fabric_versions(id) ON DELETE CASCADE,
  member_version_id TEXT NOT NULL REFERENCES asset_fabric_versions(id),
  PRIMARY KEY (scope_id, container_version_id, member_version_id)
);

CREATE TABLE IF NOT EXISTS asset_fabric_version_gates (
  version_id TEXT NOT NULL REFERENCES asset_fabric_versions(id) ON DELETE CASCADE,
  gate_id TEXT NOT NULL,
  gate_type TEXT NOT NULL CHECK (gate_type = 'artifact.verification'),
  source_verification_id TEXT NOT NULL UNIQUE,
  source_item_id TEXT NOT NULL,
  content_digest TEXT NOT NULL CHECK (length(content_digest) = 64),
  policy_id TEXT NOT NULL,
  policy_version INTEGER NOT NULL CHECK (policy_version >= 1),
  requirement_hash TEXT NOT NULL CHECK (length(requirement_hash) = 64),
  evidence_digest TEXT NOT NULL CHECK (length(evidence_digest) = 64),
  passed_at TEXT NOT NULL,
  PRIMARY KEY (version_id, gate_id)
);
`;

/**
 * These need the tables to exist already, so they are run after `assetFabricTables`. The primary
 * key of the grants starts with `scope_id`, which does not help a search by conversation; the
 * first index turns the pair round. The primary key of the session references does start with the
 * conversation, but goes on with the version, whereas the index here yields the references of one
 * conversation by `created_at`. IF NOT EXISTS goes by name alone: changing the columns under an
 * existing name has no effect on a database that already has that index.
 */
export const assetFabricIndexes = `
CREATE INDEX IF NOT EXISTS idx_asset_fabric_grants_session ON asset_fabric_scope_grants (session_id, scope_id);
CREATE INDEX IF NOT EXISTS idx_asset_fabric_catalog_scope
  ON asset_fabric_catalog_entries (scope_id, updated_at, asset_id);
CREATE INDEX IF NOT EXISTS idx_asset_fabric_versions_asset ON asset_fabric_versions (asset_id, version_number);
CREATE INDEX IF NOT EXISTS idx_asset_fabric_session_refs
  ON asset_fabric_session_refs (session_id, created_at, version_id);
`;

/** Rules across tables that a foreign key cannot state. */
const crossTableRules = [
  {
    name: 'asset_fabric_catalog_version_matches_asset',
    table: 'asset_fabric_catalog_entries',
    columns: 'asset_id, pinned_version_id',
    holds: 'SELECT 1 FROM asset_fabric_versions WHERE id = NEW.pinned_version_id AND asset_id = NEW.asset_id',
    refusal: 'Asset catalog pinned version mismatch',
  },
  {
    name: 'asset_fabric_folder_member_matches_scope',
    table: 'asset_fabric_folder_members',
    columns: 'folder_id, asset_id',
    // An entry that was removed from the catalog still counts: its folder may keep it.
    holds: `SELECT 1 FROM asset_fabric_folders AS folder
    JOIN asset_fabric_catalog_entries AS entry ON entry.scope_id = folder.scope_id
    WHERE folder.id = NEW.folder_id AND entry.asset_id = NEW.asset_id`,
    refusal: 'Asset folder member scope mismatch',
  },
  {
    name: 'asset_fabric_member_access_matches_manifest',
    table: 'asset_fabric_member_access',
    columns: 'container_version_id, member_version_id',
    holds: `SELECT 1 FROM asset_fabric_version_entries
    WHERE container_version_id = NEW.container_version_id AND member_version_id = NEW.member_version_id`,
    refusal: 'Asset member access manifest mismatch',
  },
];

/**
 * Makes two triggers from each rule, so three rules give six, such as
 * `asset_fabric_catalog_version_matches_asset_insert` and its `_update` twin. If an entry for
 * asset A pins a version of asset B, the `holds` query finds no row and RAISE(ABORT) undoes the
 * statement with the text of `refusal`. UPDATE OF fires only when a listed column is set, so
 * `columns` must name each NEW column that `holds` reads; changing just a title skips the test.
 * The refusal stands between single quotes in the SQL and must not contain one.
 */
export const assetFabricTriggers = crossTableRules
  .flatMap(({ name, table, columns, holds, refusal }) =>
    [
      ['insert', 'INSERT'],
      ['update', `UPDATE OF ${columns}`],
    ].map(
      ([suffix, event]) => `
CREATE TRIGGER IF NOT EXISTS ${name}_${suffix} BEFORE ${event} ON ${table}
WHEN NOT EXISTS (${holds})
BEGIN
  SELECT RAISE(ABORT, '${refusal}');
END;
`,
    ),
  )
  .join('');
