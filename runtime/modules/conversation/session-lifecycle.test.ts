/*
 * Exercises how conversations are created, activated, forked, continued beside each other and
 * found by name, through the real services on a test database. Each test calls setUp for its own
 * database, so none depends on what another left behind. Most act through the creation or
 * navigation service and then read rows, metadata or events to see what was stored. Some change
 * the database directly to reach states such as an archived canvas or a deleted conversation.
 */
import { describe, expect, it } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { conversationsIn } from './conversation-fixture.js';
import type { SessionCreationInput } from './session-records.js';

const setUp = () => conversationsIn(createWorkspaceDatabase());

describe('a new conversation', () => {
  it('has its transcript record and libraries, and is active', () => {
    const { creation, session, selection, transcripts, count } = setUp();
    const id = creation.create({ vevaviId: 'canvas', options: { modelId: 'gpt', thinkingLevel: 'high' } });
    expect(session(id)).toMatchObject({
      project_id: 'project',
      scope: 'vevavi',
      title: '',
      title_state: 'pending',
      status: 'ready',
      model_id: 'gpt',
      thinking_level: 'high',
      agent_definition_id: 'vevavi-agent',
      timeline_revision: 0,
    });
    expect(transcripts.getStorage(id).storageScope).toBe('runtime');
    // One scope for the session's project and one for the personal catalog.
    expect(count('asset_fabric_scopes')).toBe(2);
    expect(selection.getMetadata('active_session_id')).toBe(id);

    // The second conversation is created on another canvas without activation, so the selection
    // must still name the first canvas.
    creation.create({ vevaviId: 'second', options: { activate: false } });
    expect(selection.getMetadata('active_vevavi_id')).toBe('canvas');
  });

  it('without a canvas gets one in the active project, under its own title', () => {
    const { creation, session, database } = setUp();
    // Creates the conversation, follows its row to the canvas made for it and reads the title
    // there, not that of the session.
    const titleOf = (input: SessionCreationInput) =>
      database
        .prepare('SELECT title FROM canvases WHERE id = ?')
        .pluck()
        .get(session(creation.create(input))?.vevavi_id);
    // The first input names no project and so depends on the active one. Folding turns its start
    // into "A cat ", which is 6 characters and leaves room for 74 of the 100 x within the limit of
    // 80.
    expect(titleOf({ title: `  A \n cat ${'x'.repeat(100)}` })).toBe(`A cat ${'x'.repeat(74)}`);
    expect(titleOf({ projectId: 'other', title: ' ' })).toBe('Untitled canvas');
  });

  // Each row gives the input and just those columns that it should change. The canvas is added
  // below, so no row creates one.
  it.each<[string, SessionCreationInput, object]>([
    ['a title keeps it', { title: ' Draft ' }, { title: 'Draft', title_state: 'settled' }],
    ['about a node needs none', { options: { boundNodeId: 'card' } }, { scope: 'node', title_state: 'settled' }],
    [
      'another agent takes its latest version',
      { options: { agentDefinitionId: 'material-library-agent' } },
      { agent_definition_version: '1.1.0' },
    ],
  ])('with %s', (_case, input, columns) => {
    const { creation, session } = setUp();
    expect(session(creation.create({ vevaviId: 'canvas', ...input }))).toMatchObject(columns);
  });

  // Covers refusals before the first write as well as those that come after rows have been
  // inserted. The node "card" exists, but on "canvas", which is why "second" refuses it.
  it.each<[SessionCreationInput, string]>([
    [{ vevaviId: 'gone' }, 'Vevavi does not exist'],
    [{ projectId: 'gone' }, 'Project does not exist'],
    [{ vevaviId: 'canvas', projectId: 'other' }, 'Vevavi does not belong to the specified Project'],
    [{ vevaviId: 'canvas', options: { boundNodeId: 'gone' } }, 'The Node to edit does not exist'],
    [{ vevaviId: 'second', options: { boundNodeId: 'card' } }, 'The Node to edit does not exist'],
    [
      { vevaviId: 'canvas', options: { agentDefinitionId: 'node-agent' } },
      'Agent Definition node-agent does not support vevavi Sessions',
    ],
    [
      { vevaviId: 'canvas', options: { forkedFromSessionId: 'elsewhere' } },
      'Conversation source does not belong to the current Vevavi',
    ],
    // A new canvas has no conversations that could be a source.
    [{ options: { openedFromSessionId: 'elsewhere' } }, 'Session owner identity is inconsistent'],
    [
      { vevaviId: 'canvas', options: { copyMessagesFrom: 'elsewhere' } },
      'Only conversation content from the current Vevavi can be copied',
    ],
  ])('that cannot be leaves nothing behind: %j', (input, message) => {
    const { creation, selection, count } = setUp();
    // This source exists but lies on a canvas of another project, so the cases that use it test
    // where it belongs and not whether it is there.
    creation.create({ vevaviId: 'foreign', preferredId: 'elsewhere' });
    // Counts the tables that a creation writes to and notes the active conversation. For the
    // source with a new canvas this matters most: the source exists, so the early check lets it
    // pass, and the canvas is inserted before the error. An unchanged count shows that it was
    // rolled back.
    const state = () => [
      ...['sessions', 'canvases', 'session_transcripts', 'asset_fabric_scopes'].map(count),
      selection.getMetadata('active_session_id'),
    ];
    const before = state();
    expect(() => creation.create(input)).toThrow(message);
    expect(state()).toEqual(before);
  });

  it('takes copied messages over as its own, in their order', () => {
    const { creation, timeline, navigation, messages, sessions, events, session } = setUp();
    const source = creation.create({ vevaviId: 'canvas' });
    const references = [{ nodeId: 'card', marker: '[^1]', title: 'Card' }];
    // The one message with references; the copy of it is looked at below.
    timeline.addMessage({ sessionId: source, role: 'user', kind: 'message', content: 'one', references });
    // Two in the same moment, and one after the clock was set back.
    const moment = '2030-02-01T00:00:00.000Z';
    // The ids run against the alphabet and the times do not rise, so sorting by either would give
    // another order than the one in which the messages were added.
    for (const [id, createdAt] of Object.entries({ b: moment, a: moment, c: '2029-01-01T00:00:00.000Z' })) {
      timeline.appendKnownMessage(source, { id, role: 'assistant', kind: 'message', content: id, createdAt });
    }

    const fork = navigation.forkSession({ sourceSessionId: source, sessionId: 'fork', title: 'Branch' });
    expect(fork).toBe('fork');
    // The new timeline starts at 0 and counts the four copies, whatever revision the source has.
    expect(session(fork)).toMatchObject({ forked_from_session_id: source, title: 'Branch', timeline_revision: 4 });
    expect(sessions.copyableMessages(fork, 'canvas')).toEqual(sessions.copyableMessages(source, 'canvas'));
    expect(timeline.listText(fork).map(({ content }) => content)).toEqual(['one', 'b', 'a', 'c']);
    // The source has left events as well, so they are told apart by the conversation they belong
    // to.
    const copies = events().filter(({ aggregateId }) => aggregateId === fork);
    expect(copies.map(({ aggregateRevision }) => aggregateRevision)).toEqual([1, 2, 3, 4]);
    // The first copy is that of "one", whose references do not go along.
    expect(copies[0]?.payload).not.toHaveProperty('message.references');
    // Copies have ids of their own, so the old id still leads to the source.
    expect(messages.find('a')?.sessionId).toBe(source);
  });

  it('stays with its node when it goes on from a conversation about one', () => {
    const { creation, navigation, session } = setUp();
    // A fork keeps the bound node and with it the node agent. A sibling of such a conversation,
    // tested further down, drops both.
    const source = creation.create({ vevaviId: 'canvas', options: { boundNodeId: 'card' } });
    expect(session(navigation.forkSession({ sourceSessionId: source }))).toMatchObject({
      scope: 'node',
      bound_node_id: 'card',
      agent_definition_id: 'node-agent',
    });
  });
});

describe('the active conversation', () => {
  it('returns after an excursion to a node or to the material library', () => {
    const { creation, activation, selection, database } = setUp();
    // Both are activated as they are created, so the later one is remembered for the canvas until
    // the next line activates the first again.
    const [first, last] = [creation.create({ vevaviId: 'canvas' }), creation.create({ vevaviId: 'canvas' })];
    activation.activateSession(first);
    creation.create({ vevaviId: 'canvas', options: { boundNodeId: 'card' } });
    const library = creation.create({
      vevaviId: 'canvas',
      options: { agentDefinitionId: 'material-library-agent' },
    });
    // The library conversation is the active one, yet it has not replaced the first as the one
    // remembered for the canvas. Neither has the conversation about the node.
    expect(selection.getMetadata('active_session_id')).toBe(library);
    expect(activation.activateVevavi('canvas')).toEqual({ sessionId: first, vevaviId: 'canvas', projectId: 'project' });

    // Now the remembered id leads nowhere. The choice falls on the other conversation about the
    // canvas, although those about the node and the library were created after it.
    database.prepare('DELETE FROM sessions WHERE id = ?').run(first);
    expect(activation.activateVevavi('canvas').sessionId).toBe(last);
  });

  it('is never one of an archived canvas', () => {
    const { creation, activation, selection, database } = setUp();
    const archived = creation.create({ vevaviId: 'canvas' });
    // Created last and on another canvas, so it is the active one when the attempts below fail.
    const active = creation.create({ vevaviId: 'foreign' });
    database.exec("UPDATE canvases SET archived_at = updated_at WHERE id = 'canvas'");
    // The three errors tell apart a conversation on an archived canvas, the archived canvas itself
    // and a canvas that is there but has no conversation. Each is thrown before the selection is
    // written, as the last two lines confirm.
    expect(() => activation.activateSession(archived)).toThrow('Conversation does not exist or its Vevavi is archived');
    expect(() => activation.activateVevavi('canvas')).toThrow('Vevavi does not exist or is archived');
    expect(() => activation.activateVevavi('second')).toThrow('The current Vevavi has no available conversation');
    expect(selection.getMetadata('active_session_id')).toBe(active);
    expect(selection.getMetadata('active_project_id')).toBe('other');
  });

  it('after a restart is one of the whole canvas, if there is any', () => {
    const { creation, navigation, selection, database } = setUp();
    const restored = () => {
      navigation.restoreVevaviSessionAfterRuntimeStart();
      return selection.getMetadata('active_session_id');
    };
    // With no conversation at all, the restore leaves the selection empty and does not throw.
    expect(restored()).toBeUndefined();
    const [opener, remembered, latest] = [1, 2, 3].map(() => creation.create({ vevaviId: 'canvas' }));
    // This one is about a node and names the first conversation as its opener, which gives the
    // restore a way back.
    const aboutNode = creation.create({
      vevaviId: 'canvas',
      options: { boundNodeId: 'card', openedFromSessionId: opener },
    });
    // Creating the three left the latest as the remembered one. Setting it by hand makes the two
    // differ, so the loop can tell which is preferred.
    selection.setMetadata('active_session_for_vevavi:canvas', remembered!);
    // The order of preference: the opener of the node conversation, the one remembered for the
    // canvas, the latest about the canvas, and at last the node conversation itself. Each round
    // deletes its winner, so that the next in line must step in.
    for (const expected of [opener, remembered, latest, aboutNode]) {
      selection.setMetadata('active_session_id', aboutNode);
      expect(restored()).toBe(expected);
      // A second restore must change nothing, since a conversation about the whole canvas is
      // active by then.
      expect(restored()).toBe(expected);
      // Activating the winner may have overwritten the remembered id, and the next round needs it
      // as it was.
      selection.setMetadata('active_session_for_vevavi:canvas', remembered!);
      if (expected !== aboutNode) database.prepare('DELETE FROM sessions WHERE id = ?').run(expected);
    }
  });
});

describe('a sibling conversation', () => {
  it('has the settings of its source, but nothing of what was said', () => {
    const { creation, navigation, session, timeline } = setUp();
    const parent = creation.create({ vevaviId: 'canvas' });
    // The source is itself a fork and uses an older agent version than the latest, so that the
    // test can see whether both are carried over.
    const source = creation.create({
      vevaviId: 'canvas',
      options: {
        forkedFromSessionId: parent,
        modelId: 'gpt',
        thinkingLevel: 'low',
        agentDefinitionId: 'material-library-agent',
        agentDefinitionVersion: '1.0.0',
      },
    });
    timeline.addMessage({ sessionId: source, role: 'user', kind: 'message', content: 'Hello' });
    // The sibling names the parent as its origin and not the source: it stands beside the source.
    // Revision 0 shows that the message was not copied.
    const same = { forked_from_session_id: parent, agent_definition_version: '1.0.0', timeline_revision: 0 };
    const sibling = (modelId?: string) => session(navigation.createSiblingSession(source, modelId));
    expect(sibling()).toMatchObject({ ...same, model_id: 'gpt', thinking_level: 'low' });
    // Blanks around the model id do not make it another model, so the thinking level stays.
    expect(sibling(' gpt ')).toMatchObject({ ...same, model_id: 'gpt', thinking_level: 'low' });
    // A thinking level chosen for one model is not carried to another, and so it becomes null.
    expect(sibling('other')).toMatchObject({ ...same, model_id: 'other', thinking_level: null });
    expect(() => navigation.createSiblingSession('gone')).toThrow('Current conversation does not exist');
  });

  it('of one about a node is about the whole canvas', () => {
    const { creation, navigation, session } = setUp();
    const source = creation.create({ vevaviId: 'canvas', options: { boundNodeId: 'card' } });
    // The title is pending, as for any untitled conversation about a canvas, whereas the source
    // was settled from the start because of its node.
    expect(session(navigation.createSiblingSession(source))).toMatchObject({
      scope: 'vevavi',
      bound_node_id: null,
      agent_definition_id: 'vevavi-agent',
      title_state: 'pending',
    });
  });
});

describe('a conversation that the user names', () => {
  // Listed in this order, so the numbers run from 1 for "Cat" to 5 for "c-1". Creation trims " Dog
  // ", which gives two conversations the same title.
  const titles = { '12345678-a': 'Cat', '12345678-b': 'Dog', 'c-1': ' Dog ', 'd-1': '02', 'e-1': 'c-1' };

  // Blanks around a reference are ignored, and " 2 " is the second in the list. "02" finds the
  // title and not number 2, "d" is enough as the start of a single id, and "12345678" begins two
  // ids and is refused. Titles are compared with regard to case, so "cat" finds nothing.
  it.each([
    [' 2 ', '12345678-b'],
    ['Cat', '12345678-a'],
    ['02', 'd-1'],
    ['d-1', 'd-1'],
    ['d', 'd-1'],
    // A title wins over an id.
    ['c-1', 'e-1'],
    ['', 'Provide a conversation number or title'],
    ['6', 'The current Vevavi has no conversation number 6'],
    ['Dog', 'Multiple conversations have the same title; use a number from the /sessions list'],
    ['12345678', 'Multiple conversations matched; use a number from the /sessions list'],
    ['cat', 'Conversation "cat" was not found; enter /sessions to view the list'],
  ])('"%s" gives %s', (reference, expected) => {
    const { creation, navigation } = setUp();
    for (const [preferredId, title] of Object.entries(titles)) {
      creation.create({ vevaviId: 'canvas', preferredId, title });
    }
    const resolve = () => navigation.resolveForVevavi('canvas', reference).id;
    // The second column holds either an id or an error message. If it is a key of titles, that
    // conversation must be found; otherwise the call must throw the text.
    if (expected in titles) expect(resolve()).toBe(expected);
    else expect(resolve).toThrow(expected);
  });
});
