import { readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { openSQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { writeProjectCheckpoint } from './project-checkpoint.js';
import { createProject, noon, type ProjectFixture } from './project-fixture.js';
import { readPortableProjectState } from './project-state-reader.js';

const times = { created_at: noon, updated_at: noon };
const transcriptOf = (session: string) => `.ambrel/sessions/canvases/canvas/sessions/${session}/transcript.jsonl`;

function addSession({ insert }: ProjectFixture, id: string, vevaviId = 'canvas', projectId = 'project') {
  insert('sessions', {
    id,
    project_id: projectId,
    vevavi_id: vevaviId,
    title: id,
    goal: '',
    status: 'ready',
    ...times,
  });
  insert('session_transcripts', {
    session_id: id,
    account_key: 'local',
    storage_scope: 'runtime',
    format: 'pi-jsonl-v1',
    layout_version: 3,
    relative_locator: `accounts/local/${id}`,
    content_hash: sha256Hex(id),
    byte_size: id.length,
    ...times,
  });
}

function addArtifact({ insert }: ProjectFixture, itemId: string, item: unknown) {
  insert('artifact_versions', {
    item_id: itemId,
    session_id: 'session',
    family_id: itemId,
    version_number: 1,
    vevavi_node_id: 'card',
    agent_run_id: 'run',
    provider: 'test',
    item_json: JSON.stringify(item),
    created_at: noon,
  });
}

/** A project with a conversation that made an artifact, beside another project. */
function setUp() {
  const project = createProject(createWorkspaceDatabase());
  const { database, insert, write, projectRoot, manifest } = project;
  addSession(project, 'session');
  write(transcriptOf('session'), 'session');
  insert('messages', {
    id: 'message',
    session_id: 'session',
    role: 'user',
    kind: 'message',
    content: 'Hi',
    created_at: noon,
  });
  insert('vevavi_nodes', { id: 'at work', vevavi_id: 'canvas', kind: 'operation', x: 0, y: 0, data_json: '{}' });
  insert('agent_runs', {
    id: 'run',
    session_id: 'session',
    owner_project_id: 'project',
    owner_vevavi_id: 'canvas',
    kernel: 'pi',
    node_id: 'at work',
    title: '',
    status: 'completed',
    progress: 100,
    ...times,
  });
  addArtifact(project, 'parent', { id: 'parent', localPath: '/home/me/a.png', size: 1 });
  addArtifact(project, 'child', [null]);
  insert('artifact_lineage', { child_item_id: 'child', parent_item_id: 'parent', relation: 'derived_from' });

  insert('projects', { id: 'other', name: 'Other', ...times });
  insert('canvases', { id: 'other canvas', project_id: 'other', title: 'Other', ...times });
  addSession(project, 'other session', 'other canvas', 'other');

  const checkpointPath = join(projectRoot, '.ambrel/project-state.sqlite');
  return {
    ...project,
    checkpointPath,
    save: () =>
      writeProjectCheckpoint({ source: database, projectId: 'project', projectRoot, revision: 7, updatedAt: noon }),
    read: (revision = 7) => readPortableProjectState(projectRoot, manifest(revision)),
    /** Changes the checkpoint as a faulty or hostile writer could. */
    tamper: (statements: string) => {
      const checkpoint = openSQLiteConnection(checkpointPath, { journalMode: 'DELETE', foreignKeys: false });
      checkpoint.exec(statements);
      checkpoint.close();
    },
  };
}

describe('the checkpoint of a project', () => {
  it('holds what the project owns, and can be read back', () => {
    const { save, read, projectRoot, checkpointPath } = setUp();
    const { targetPath, counts } = save();
    expect(targetPath).toBe(checkpointPath);
    expect(counts).toMatchObject({ projects: 1, canvases: 1, sessions: 1, vevavi_nodes: 2, agent_inputs: 0 });
    expect(Object.keys(counts)).toHaveLength(26);

    const state = read();
    expect(state.sessions).toMatchObject([{ id: 'session', title: 'session', bound_node_id: null }]);
    expect(state.messages).toMatchObject([{ id: 'message', content: 'Hi' }]);
    expect(state.transcripts).toMatchObject([
      {
        account_key: 'project_package',
        storage_scope: 'project',
        layout_version: 2,
        revision: 1,
        relative_locator: transcriptOf('session'),
        content_hash: sha256Hex('session'),
        byte_size: 7,
      },
    ]);
    expect(state.runs).toMatchObject([{ id: 'run', kernel: 'pi', node_id: null }]);
    expect(state.artifactVersions.map((version) => version.item_json)).toEqual(['{"id":"parent","size":1}', '[null]']);
    expect(state.artifactLineage).toHaveLength(1);
    expect(readdirSync(join(projectRoot, '.ambrel')).sort()).toEqual([
      ...['assets', 'project-state.sqlite', 'revisions', 'sessions', 'trash'],
    ]);
  });

  it('holds no path of this machine and nothing from other projects', () => {
    const project = setUp();
    const { insert, database, save, checkpointPath, projectRoot } = project;
    const item = {
      id: 'a',
      localPath: `${projectRoot}/a.png`,
      previewUrl: 'ambrel://a',
      projectFile: { cwdId: 'folder' },
    };
    const data = JSON.stringify({ title: 'Card', localPath: `${projectRoot}/a.png`, items: [item], last: 1 });
    database.prepare('UPDATE vevavi_nodes SET data_json = ?').run(data);
    const snapshot = JSON.stringify({
      nodes: [
        { id: 'card', dataJson: data },
        { id: 'copy', dataJson: data },
      ],
    });
    insert('vevavi_revisions', {
      id: 'undo',
      vevavi_id: 'canvas',
      reason: '',
      snapshot_json: snapshot,
      created_at: noon,
    });
    insert('provider_executions', {
      id: 'paid',
      session_id: 'session',
      run_id: 'run',
      agent_tool_call_id: 'call',
      attempt: 1,
      provider: 'ambrel',
      capability: 'image',
      input_json: '{}',
      input_hash: '',
      idempotency_key: '',
      phase: 'staged',
      ...times,
      result_json: JSON.stringify({ artifacts: [item] }),
    });
    save();

    const checkpoint = openSQLiteConnection(checkpointPath, { journalMode: 'DELETE' });
    const portable = '{"title":"Card","items":[{"id":"a"}],"last":1}';
    expect(checkpoint.prepare('SELECT DISTINCT data_json FROM vevavi_nodes').pluck().all()).toEqual([portable]);
    const kept = JSON.parse(
      checkpoint.prepare<[], string>('SELECT snapshot_json FROM vevavi_revisions').pluck().get()!,
    );
    expect(kept.nodes).toEqual([
      { id: 'card', dataJson: portable },
      { id: 'copy', dataJson: portable },
    ]);
    checkpoint.close();
    const bytes = readFileSync(checkpointPath, 'latin1');
    for (const secret of [projectRoot, 'ambrel://', 'other session']) expect(bytes).not.toContain(secret);
  });

  it('holds neither tokens nor paths that a command has printed', () => {
    const { insert, save, checkpointPath } = setUp();
    const output = { text: 'In "/home/mei lin":\nGITHUB=ghp_0123456789abcdefghijABCDEFGHIJ012345\ndone' };
    insert('agent_tool_calls', {
      id: 'call',
      run_id: 'run',
      session_id: 'session',
      tool_call_id: 'call',
      tool_name: 'bash',
      kind: 'tool',
      status: 'completed',
      attempt: 1,
      max_attempts: 1,
      output_json: JSON.stringify(output),
      error: 'No /home/mei/a.txt',
      ...times,
    });
    save();
    const checkpoint = openSQLiteConnection(checkpointPath, { journalMode: 'DELETE' });
    const call = checkpoint.prepare<[], Record<string, string>>('SELECT * FROM agent_tool_calls').get()!;
    checkpoint.close();
    expect(JSON.parse(call.output_json!)).toEqual({
      text: `In "[redacted-path] lin":\nGITHUB=${'*'.repeat(40)}\ndone`,
    });
    expect(call.error).toBe('No [redacted-path]');
  });

  it('can be read back when a transcript is not in the folder', () => {
    const { save, read, projectRoot } = setUp();
    rmSync(join(projectRoot, transcriptOf('session')));
    save();
    expect(read().transcripts).toMatchObject([{ relative_locator: transcriptOf('session'), content_hash: null }]);
  });

  it('clears away what is left of one that a crash interrupted', () => {
    const { save, checkpointPath } = setUp();
    const folder = dirname(checkpointPath);
    const others = readdirSync(folder);
    const leftover = `${checkpointPath}.tmp-0d7c4a3e-3b1a-4c11-9f57-2f6d1f9b0c55`;
    for (const path of [leftover, `${leftover}-journal`]) writeFileSync(path, 'half');
    save();
    expect(readdirSync(folder).sort()).toEqual([...others, basename(checkpointPath)].sort());
  });

  it('goes without what is damaged', () => {
    const { save, database, checkpointPath } = setUp();
    database.prepare(`UPDATE vevavi_nodes SET data_json = '{"localPath"'`).run();
    save();
    const checkpoint = openSQLiteConnection(checkpointPath);
    expect(checkpoint.prepare('SELECT DISTINCT data_json FROM vevavi_nodes').pluck().all()).toEqual(['{}']);
    checkpoint.close();
  });

  it('goes without rows whose owner is gone', () => {
    const { save, database, checkpointPath } = setUp();
    database.pragma('foreign_keys = OFF');
    database.exec("DELETE FROM artifact_versions WHERE item_id = 'parent'");
    save();
    const checkpoint = openSQLiteConnection(checkpointPath);
    const count = (table: string) => checkpoint.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
    expect([count('artifact_versions'), count('artifact_lineage')]).toEqual([1, 0]);
    checkpoint.close();
  });

  it('is replaced whole or not at all', () => {
    const { save, database, checkpointPath, projectRoot } = setUp();
    save();
    const before = readFileSync(checkpointPath);
    database.exec('ALTER TABLE messages ADD COLUMN mood TEXT GENERATED ALWAYS AS (1)');
    expect(save).toThrow('cannot INSERT into generated column');
    expect(readFileSync(checkpointPath).equals(before)).toBe(true);
    expect(readdirSync(join(projectRoot, '.ambrel')).filter((name) => name.includes('tmp'))).toEqual([]);

    rmSync(projectRoot, { recursive: true });
    expect(save).toThrow('Project working directory is unavailable');
  });
});

describe('a checkpoint from elsewhere', () => {
  it.each<[string, string]>([
    [`UPDATE project_package_metadata SET project_id = 'other'`, 'identity or revision does not match'],
    [`UPDATE project_package_metadata SET schema = 'ambrel.project-state.v1'`, 'identity or revision does not match'],
    [`DELETE FROM sessions`, 'foreign-key validation failed'],
    ['DROP TABLE agent_runs', 'is missing an Agent Run table'],
    ['CREATE TABLE operation_runs (id)', 'contains both current and legacy Agent Run tables'],
    [`UPDATE sessions SET project_id = NULL`, 'invalid Session owner'],
    [`UPDATE sessions SET scope = 'node', bound_node_id = 'at work'`, 'invalid Session owner'],
    [`UPDATE session_transcripts SET relative_locator = '../../etc/passwd'`, 'transcript locator is invalid'],
    [`UPDATE session_transcripts SET byte_size = 8`, 'transcript file does not match its metadata'],
    [`DELETE FROM session_transcripts`, 'is missing Session transcript metadata'],
    [`UPDATE agent_runs SET session_id = 'other session'`, 'invalid Agent Run owner'],
    [`UPDATE artifact_versions SET vevavi_node_id = 'at work'`, 'invalid Artifact Version owner'],
    [`UPDATE artifact_versions SET agent_run_id = 'unknown'`, 'invalid Artifact Version owner'],
  ])('is refused after %s', (statements, message) => {
    const { save, read, tamper } = setUp();
    save();
    tamper(statements);
    expect(() => read()).toThrow(new RegExp(message));
  });

  it('is refused for another revision of the manifest, and when it is no database', () => {
    const { save, read, write } = setUp();
    save();
    expect(() => read(8)).toThrow('Project checkpoint identity or revision does not match the manifest');
    write('.ambrel/project-state.sqlite', 'x'.repeat(4096));
    expect(() => read()).toThrow('file is not a database');
  });

  it('may have conversations that never ran, or whose run was not recorded yet', () => {
    const { save, read, tamper, projectRoot } = setUp();
    save();
    tamper('UPDATE session_transcripts SET content_hash = NULL, byte_size = NULL');
    expect(read().transcripts).toMatchObject([{ content_hash: sha256Hex('session'), byte_size: 7 }]);
    const transcript = join(projectRoot, transcriptOf('session'));
    rmSync(transcript);
    expect(read().transcripts).toMatchObject([{ content_hash: null, byte_size: null }]);
    symlinkSync('/etc/passwd', transcript);
    expect(() => read()).toThrow('Project transcript is not an importable regular file');
  });

  it('may be of the first version, with its own table of runs and deliveries without their folders', () => {
    const { save, tamper, projectRoot, manifest } = setUp();
    save();
    tamper(`
      DROP TABLE agent_inputs; DROP TABLE agent_tool_calls; DROP TABLE agent_activity_events;
      DROP TABLE agent_approval_decisions; DROP TABLE agent_tool_batch_items; DROP TABLE agent_tool_batches;
      DROP TABLE artifact_verifications; DROP TABLE artifact_object_manifests;
      ALTER TABLE agent_runs RENAME TO operation_runs;
      ALTER TABLE operation_runs RENAME COLUMN kernel TO runtime_kind;
      CREATE TABLE project_artifact_deliveries (folder_id TEXT REFERENCES project_folders (id));
      INSERT INTO project_artifact_deliveries VALUES ('folder');
    `);
    const current = manifest(7);
    const legacy = { ...current, package: { ...current.package, version: 1 as const } };
    tamper(`UPDATE project_package_metadata SET schema = 'ambrel.project-state.v1', package_version = 1`);
    expect(readPortableProjectState(projectRoot, legacy).runs).toMatchObject([{ id: 'run', kernel: 'pi' }]);
    tamper(`UPDATE project_package_metadata SET schema = 'ambrel.project-state.v2', package_version = 2`);
    expect(() => readPortableProjectState(projectRoot, current)).toThrow('foreign-key validation failed');
  });
});
