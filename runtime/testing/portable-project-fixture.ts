/*
 * Wraps a wired store in helpers that act on projects as a user or an agent would, and turns a
 * project into a plain value that tests can compare. The helpers share one store, one folder and
 * one root for transcripts. `write` only appends to the transcript file; the store takes notice
 * when `recordTranscript` or `endRun` reconciles it. `describeProject` replaces the folder and its
 * id by marks, and `describeWithoutIds` goes further and numbers the ids, for two projects that
 * have the same content under different ones.
 */
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { reconcileSessionTranscriptFile, resolvePiSessionTranscript } from '../modules/conversation/session-storage.js';
import { openWiredServices } from '../store/wired-services-fixture.js';

export type Installation = ReturnType<typeof openInstallation>;

/** For tests: an application on a machine of its own. */
export function openInstallation(store = openWiredServices()) {
  const { services, database, folder } = store;
  // Writing, reconciling and reading have to use this same root, or they would look at different
  // files.
  const agentDataRoot = join(folder, 'agent');
  const recordTranscript = (sessionId: string) =>
    reconcileSessionTranscriptFile(services.sessionTranscripts, agentDataRoot, sessionId);

  return {
    ...store,
    open: (path: string, name = 'Opened') => services.workspaceCreation.createProjectWithFolder(name, { path, name }),
    rootOf: (projectId: string) => services.workspaceCatalog.getProjectRoot(projectId)!,
    // The name of the table goes into the SQL as it is, since it cannot be bound.
    rows: (table: string) => database.prepare<[], Record<string, unknown>>(`SELECT * FROM ${table}`).all(),

    importFile(sessionId: string, name: string, content: string): string {
      const localPath = join(folder, name);
      // The file must be on the disk before the asset is added, as the asset points to it by
      // `localPath`. It lies in the folder of the store, and a second import under the same name
      // overwrites it.
      writeFileSync(localPath, content);
      const contentHash = sha256Hex(content);
      // Goes by the ending alone and minds the case: `heron.png` is an image, `heron.jpg` a file.
      const kind = name.endsWith('.png') ? 'image' : 'file';
      const assets = [{ id: crypto.randomUUID(), name, kind, localPath, size: content.length, contentHash } as const];
      return services.vevaviNodeCreations.addImportedAssets({ sessionId, assets })!;
    },
    addText: (vevaviId: string, title: string, description: string) =>
      services.vevaviNodeCreations.addNode({
        sessionOrVevaviId: vevaviId,
        kind: 'instruction',
        data: { title, description },
      }),
    /** What the agent appends to its transcript while it works. */
    write(sessionId: string, text: string): void {
      const { transcriptPath } = resolvePiSessionTranscript(services.sessionTranscripts, agentDataRoot, sessionId);
      // The folder of the transcript may not exist before the first line is written.
      mkdirSync(dirname(transcriptPath), { recursive: true });
      // One JSON object to a line, added after the earlier ones: 'Hi' becomes {"text":"Hi"} and a
      // line break.
      appendFileSync(transcriptPath, `${JSON.stringify({ text })}\n`);
    },
    recordTranscript,
    endRun(sessionId: string, runId: string): void {
      // Comes first, so that the transcript is already reconciled when the run becomes completed.
      recordTranscript(sessionId);
      services.agentRunUpdates.update(runId, { status: 'completed' });
    },
    // Gives the path, not the text; the caller reads the file.
    readTranscript: (sessionId: string) =>
      resolvePiSessionTranscript(services.sessionTranscripts, agentDataRoot, sessionId).transcriptPath,
    describe: (projectId: string) => describeProject(store, projectId),
  };
}

/** All that the user sees of a project. Two projects with the same content give the same, wherever their folders are. */
function describeProject({ services, database }: ReturnType<typeof openWiredServices>, projectId: string): unknown {
  const root = services.workspaceCatalog.getProjectRoot(projectId)!;
  const { sessions } = services.conversationSessionQueries.snapshot();
  // Each query passed here must have exactly one placeholder, which receives the project id.
  const select = (sql: string) => database.prepare<[string], Record<string, unknown>>(sql).all(projectId);
  // `rowid` settles the order of canvases created at the same time; without it the descriptions
  // could differ by order alone.
  const vevavies = select('SELECT id, archived_at FROM canvases WHERE project_id = ? ORDER BY created_at, rowid');
  const portable = {
    vevavies: vevavies.map(({ id, archived_at }) => {
      const { nodes, trash, edges, vevaviView, title } = services.vevaviStateReads.getVevavi(String(id));
      // Only the two ends are kept, so the ids of edges do not count in a comparison.
      const relations = edges.map(({ source, target }) => [source, target]);
      return { id, title, archived_at, nodes, trash, relations, vevaviView };
    }),
    // Whether the last run has ended well is forgotten on the way.
    sessions: sessions.filter((session) => session.projectId === projectId).map(({ status: _, ...session }) => session),
    messages: select(
      `SELECT * FROM messages WHERE session_id IN (SELECT id FROM sessions WHERE project_id = ?) ORDER BY rowid`,
    ),
    runs: select(`SELECT id, session_id, title, status, node_id FROM agent_runs
       WHERE session_id IN (SELECT id FROM sessions WHERE project_id = ?) ORDER BY rowid`),
    versions: select(
      `SELECT item_id, family_id, version_number, vevavi_node_id, content_hash FROM artifact_versions
       WHERE session_id IN (SELECT id FROM sessions WHERE project_id = ?) ORDER BY rowid`,
    ),
  };
  // The folder has an id of its own on each machine.
  const folderId = services.projectWorkspaceQueries.getByProjectId(projectId).folder!.id;
  // Replacing in the serialized text reaches paths at any depth, also inside messages: a file in
  // the project becomes `<root>/heron.png`.
  return JSON.parse(JSON.stringify(portable).replaceAll(root, '<root>').replaceAll(folderId, '<folder>'));
}

/**
 * The global flag is needed to find all ids. `match` and `replace` start from the beginning each
 * time, so the expression can be shared.
 */
const anyId = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}|(?:asset|version)\.[\da-f]{32}/g;
/**
 * Keeps the order of first appearance. Without a match, `match` gives null, and a Set of null is
 * empty.
 */
const idsIn = (text: string) => [...new Set(text.match(anyId))];

/** The ids of a project, and all the rest with each id replaced by its place among them. */
export function describeWithoutIds(store: ReturnType<typeof openWiredServices>, projectId: string) {
  // Files stay where they were, under names that once were ids.
  const text = JSON.stringify(describeProject(store, projectId)).replace(
    /\.ambrel\/(revisions|trash)\/[^"]*\//g,
    '$1/',
  );
  // Taken after the folder names are cut out, so ids that occur only there get no number.
  const ids = idsIn(text);
  // Ids A, B, A become #0, #1, #0, so it still shows which places refer to the same thing.
  return { ids, content: JSON.parse(text.replace(anyId, (id) => `#${ids.indexOf(id)}`)) as unknown };
}
