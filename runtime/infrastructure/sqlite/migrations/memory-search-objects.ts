/**
 * What the agent remembers, in the layout that the agent loop's memory extension expects. `memory_fts` keeps no text of
 * its own, so every change of `memories` must reach it through the triggers, deletions with the old text.
 */
export const memorySearchObjects = `
CREATE TABLE IF NOT EXISTS memories (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  project TEXT REFERENCES projects(id) ON DELETE CASCADE,
  target TEXT NOT NULL CHECK (target IN ('memory', 'user', 'failure')),
  category TEXT CHECK (
    category IS NULL OR category IN ('failure', 'correction', 'insight', 'preference', 'convention', 'tool-quirk')
  ),
  content TEXT NOT NULL,
  failure_reason TEXT,
  tool_state TEXT,
  corrected_to TEXT,
  created DATE NOT NULL,
  last_referenced DATE NOT NULL
);

CREATE VIRTUAL TABLE IF NOT EXISTS memory_fts USING fts5(
  content, content='memories', content_rowid='id', tokenize='trigram'
);

CREATE TRIGGER IF NOT EXISTS memories_ai AFTER INSERT ON memories BEGIN
  INSERT INTO memory_fts (rowid, content) VALUES (new.id, new.content);
END;

CREATE TRIGGER IF NOT EXISTS memories_ad AFTER DELETE ON memories BEGIN
  INSERT INTO memory_fts (memory_fts, rowid, content) VALUES ('delete', old.id, old.content);
END;

CREATE TRIGGER IF NOT EXISTS memories_au AFTER UPDATE ON memories BEGIN
  INSERT INTO memory_fts (memory_fts, rowid, content) VALUES ('delete', old.id, old.content);
  INSERT INTO memory_fts (rowid, content) VALUES (new.id, new.content);
END;
`;
