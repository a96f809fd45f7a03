/*
 * Checks the lists of projects, canvases and conversations that windows show, over a workspace
 * database made anew for each test. Rows are written straight into the tables, so the services
 * hear of nothing and have to find each change by reading again. `refresh` and `snapshot` share
 * one revision per service: whichever sees a change first raises it, and a later `refresh` does
 * not tell it again. A test about revisions must therefore keep one service, since a newly opened
 * one starts at 0.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { activeSessionKeyOf } from '../conversation/session-selection.js';
import { type WorkspaceFixture, workspaceIn } from '../workspace/workspace-fixture.js';
import { ConversationSessionQueryService } from './conversation-session-query-service.js';
import { SQLiteConversationSessionProjectionRepository } from './sqlite-conversation-session-projection-repository.js';
import { SQLiteWorkspaceCatalogProjectionRepository } from './sqlite-workspace-catalog-projection-repository.js';
import { WorkspaceCatalogQueryService } from './workspace-catalog-query-service.js';

/** A workspace with the canvases "canvas" and "second" of "project", and "foreign" of "other". */
let workspace: WorkspaceFixture;
beforeEach(() => {
  workspace = workspaceIn(createWorkspaceDatabase());
});

/**
 * Minutes after midnight UTC on 1 January 2035, so `at(9)` is `2035-01-01T00:09:00.000Z`. The
 * fixed form makes the order of the texts the order of the times.
 */
const at = (minute: number) => new Date(Date.UTC(2035, 0, 1, 0, minute)).toISOString();

const plainCard = { x: 0, y: 0, data_json: '{}' };

/** About a card when one is named, else about the whole canvas. */
function addSession(id: string, vevaviId: string, minute: number, nodeId?: string) {
  // The scope and the card are set only when a card is named. Otherwise the columns keep the
  // defaults of the table.
  workspace.insert('sessions', {
    id,
    vevavi_id: vevaviId,
    project_id: vevaviId === 'foreign' ? 'other' : 'project',
    title: id,
    goal: '',
    status: 'ready',
    created_at: at(0),
    updated_at: at(minute),
    ...(nodeId !== undefined && { scope: 'node', bound_node_id: nodeId }),
  });
}

/**
 * `columns` goes into the statement as it is, so a test can set several columns at once and has to
 * write the quotes around its values.
 */
const setVevavi = (id: string, columns: string) =>
  workspace.database.exec(`UPDATE canvases SET ${columns} WHERE id = '${id}'`);

const openCatalog = () =>
  new WorkspaceCatalogQueryService({
    repository: new SQLiteWorkspaceCatalogProjectionRepository(workspace.database),
    streamId: 'catalog',
  });

const openConversations = () =>
  new ConversationSessionQueryService({
    repository: new SQLiteConversationSessionProjectionRepository(workspace.database),
    streamId: 'conversations',
  });

describe('the catalog of the workspace', () => {
  it('counts what users see of a project', () => {
    workspace.bindFolder('/cats');
    addSession('plain', 'canvas', 1);
    addSession('about a card', 'canvas', 1, 'card');
    addSession('archived', 'second', 1);
    // Takes the canvas and its conversation out of the counts of the project: of two canvases one
    // is left, of three conversations two. The archived entry itself still counts its one
    // conversation.
    setVevavi('second', `archived_at = '${at(9)}'`);
    // The canvas starts with one card that counts, as the `nodeCount` of 1 in the test of the
    // conversations shows. Of these three kinds and the trashed card only one adds to it, which
    // makes 2.
    for (const kind of ['group', 'operation', 'instruction']) {
      workspace.insert('vevavi_nodes', { id: kind, vevavi_id: 'canvas', kind, ...plainCard });
    }
    const trashed = { kind: 'artifact', trashed_at: at(1), ...plainCard };
    workspace.insert('vevavi_nodes', { id: 'trashed', vevavi_id: 'canvas', ...trashed });

    const { projects, canvases, archivedVevavies } = openCatalog().snapshot();
    const project = projects.find(({ id }) => id === 'project');
    expect(project).toMatchObject({ vevaviCount: 1, sessionCount: 2, folder: { id: 'folder', path: '/cats' } });
    expect(projects.find(({ id }) => id === 'other')).not.toHaveProperty('folder');
    expect(canvases.find(({ id }) => id === 'canvas')).toMatchObject({ sessionCount: 2, nodeCount: 2 });
    expect(archivedVevavies).toMatchObject([{ id: 'second', archived: true, sessionCount: 1 }]);
    // It has a conversation, but an archived canvas names none to return to.
    expect(archivedVevavies[0]).not.toHaveProperty('currentTaskSessionId');
  });

  it('lists pinned canvases first, the one pinned last on top', () => {
    // The times of change contradict the pins on purpose: `second` was changed first but pinned
    // last and leads, while `foreign` was changed last of all but has no pin and ends the list.
    for (const [id, columns] of [
      ['canvas', `pinned_at = '${at(1)}', updated_at = '${at(9)}'`],
      ['second', `pinned_at = '${at(2)}', updated_at = '${at(1)}'`],
      ['foreign', `updated_at = '${at(20)}'`],
    ] as const) {
      setVevavi(id, columns);
    }
    const catalog = openCatalog();
    expect(catalog.snapshot().canvases.map(({ id }) => id)).toEqual(['second', 'canvas', 'foreign']);
    // All three now have the same time of change, so the id decides. The pins no longer count, or
    // `second` would still be on top.
    workspace.database.exec(`UPDATE canvases SET archived_at = '', updated_at = '${at(3)}'`);
    expect(catalog.snapshot().archivedVevavies.map(({ id }) => id)).toEqual(['canvas', 'foreign', 'second']);
  });

  it.each([
    ['the remembered conversation', 'old', 'old'],
    ['the latest when a conversation about a card is remembered', 'about a card', 'new'],
    ['the latest when one of another canvas is remembered', 'elsewhere', 'new'],
    ['the latest when none is remembered', '', 'new'],
  ])('returns on a canvas to %s', (_, remembered, expected) => {
    addSession('old', 'canvas', 1);
    addSession('new', 'canvas', 2);
    // Changed after `new`, at minute 3 against 2, so taking simply the latest conversation of the
    // canvas would give the wrong one.
    addSession('about a card', 'canvas', 3, 'card');
    addSession('elsewhere', 'second', 4);
    workspace.insert('vevavi_nodes', { id: 'foreign card', vevavi_id: 'foreign', kind: 'artifact', ...plainCard });
    // The only conversation of `foreign` is about a card, so that canvas has none to return to and
    // the property is absent.
    addSession('about a foreign card', 'foreign', 5, 'foreign card');
    workspace.selection.setMetadata(activeSessionKeyOf('canvas'), remembered);
    const { canvases } = openCatalog().snapshot();
    expect(canvases.find(({ id }) => id === 'canvas')).toMatchObject({
      currentTaskSessionId: expected,
      currentTaskStatus: 'ready',
    });
    expect(canvases.find(({ id }) => id === 'foreign')).not.toHaveProperty('currentTaskSessionId');
  });

  it('tells of a change once, as a delta or in a snapshot', () => {
    const catalog = openCatalog();
    // What was there when the catalog was opened is no change.
    expect(catalog.refresh()).toBeUndefined();
    setVevavi('canvas', "title = 'Poster'");
    const delta = catalog.refresh()!;
    expect(delta).toMatchObject({
      streamId: 'catalog',
      fromRevision: 0,
      toRevision: 1,
      changes: [{ type: 'entries' }],
    });
    const poster = catalog.snapshot().canvases.find(({ id }) => id === 'canvas');
    // The delta carries the whole entry, equal to the one in a snapshot, so a page can put it in
    // place without asking again.
    expect(delta.changes[0].canvases).toEqual({ removed: [], placed: [{ index: expect.any(Number), entry: poster }] });
    expect(catalog.refresh()).toBeUndefined();
    setVevavi('canvas', "title = 'Flyer'");
    // The snapshot takes up the new title itself and moves the revision from 1 to 2, which leaves
    // nothing for the refresh after it.
    expect(catalog.snapshot().workspaceCatalogRevision).toBe(2);
    expect(catalog.refresh()).toBeUndefined();

    workspace.database.exec('BEGIN');
    setVevavi('canvas', "title = 'Never'");
    // On the same connection the title that is not committed can be seen, and it counts as
    // revision 3.
    expect(catalog.snapshot().workspaceCatalogRevision).toBe(3);
    workspace.database.exec('ROLLBACK');
    // The rollback brings back the title of revision 2, but pages may have seen revision 3. The
    // return is thus a change of its own with the number 4, and no revision is used for two
    // states.
    expect(catalog.refresh()).toMatchObject({ toRevision: 4 });
  });
});

it('lists the conversations of open canvases, the one changed last first', () => {
  // Opened before the conversations are added, so that the refresh below has something to tell.
  const conversations = openConversations();
  // Has the same time as `a` and is inserted before it, yet is listed after it: with equal times
  // the id decides.
  addSession('b', 'canvas', 5, 'card');
  addSession('a', 'canvas', 5);
  addSession('latest', 'foreign', 9);
  addSession('archived', 'second', 10);
  // Its conversation was changed last, at minute 10, and would lead the list if the canvas were
  // still open.
  setVevavi('second', "archived_at = ''");
  const [change] = conversations.refresh()!.changes;
  const { sessions, ...position } = conversations.snapshot();
  expect(sessions.map(({ id, nodeCount }) => [id, nodeCount])).toEqual([
    ['latest', 0],
    ['a', 1],
    ['b', 1],
  ]);
  // The revision stays at 1, because the refresh has already taken up everything that the snapshot
  // shows.
  expect(position).toEqual({ conversationSessionStreamId: 'conversations', conversationSessionRevision: 1 });
  expect(change.sessions.placed.map(({ entry }) => entry)).toEqual(sessions);
});

it('calls a conversation paused whose task a restart has left', () => {
  addSession('a', 'canvas', 5);
  // The row says queued, but nothing in this process carries the run out, just as after a restart.
  // The conversation itself is stored as ready, so the status shown must come from the run.
  workspace.insert('agent_runs', {
    id: 'run',
    session_id: 'a',
    owner_project_id: 'project',
    owner_vevavi_id: 'canvas',
    kernel: 'pi',
    title: '',
    status: 'queued',
    progress: 0,
    created_at: at(5),
    updated_at: at(5),
  });
  expect(openConversations().snapshot().sessions).toMatchObject([{ id: 'a', status: 'paused' }]);
});
