/*
 * Checks the runtime of the workspace within the test's own process, on a database made for each
 * call of the helper. A second runtime on the same connection plays the process that follows, with
 * the events and messages of the first still stored. Most of it is about the path of a message:
 * committed by a service, projected from the outbox in batches, handed to the listener, and noted
 * in a checkpoint so that it is told once.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { currentWorkspaceSchemaVersion } from '../../shared/compatibility/workspace-schema-version.js';
import type { ConversationTimelineDelta } from '../../shared/contracts/application.js';
import { createDatabase } from '../testing/workspace-database.js';
import { createWorkspaceRuntime, type WorkspaceRuntimeOptions } from './workspace-runtime.js';

function openRuntime(options: WorkspaceRuntimeOptions = {}) {
  const { connection, dispose } = createDatabase();
  onTestFinished(dispose);
  const restart = (options: WorkspaceRuntimeOptions = {}) => createWorkspaceRuntime(connection, options);
  return { ...restart(options), restart, connection };
}

it('brings the workspace to the version that the host has announced, and to no other', () => {
  // Source and target are equal, so there is nothing to upgrade and the report has no steps.
  const versions = { sourceVersion: currentWorkspaceSchemaVersion, targetVersion: currentWorkspaceSchemaVersion };
  const { migrationReport } = openRuntime({ migration: { runId: 'run', ...versions } });
  expect(migrationReport).toEqual({
    resource: 'workspace-db',
    ...versions,
    steps: [],
    planHash: expect.any(String),
  });
  const migration = { runId: 'run', sourceVersion: 9, targetVersion: currentWorkspaceSchemaVersion - 1 };
  expect(() => openRuntime({ migration })).toThrow('targetVersion must be the current Schema');
});

it('tells of each message once, those of an earlier process included', () => {
  const { store, projectConversationTimeline, restart } = openRuntime();
  const { services } = store;
  const { sessionId } = services.workspaceCreation.createVevavi(
    'Canvas',
    services.workspaceCreation.createProject('Cats'),
  );
  const say = (content: string) =>
    services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content });
  for (let count = 0; count < 250; count += 1) say(`${count}`);
  // Without a listener nothing is projected and no checkpoint moves, so all 250 messages stay open
  // for the next runtime.
  expect(projectConversationTimeline()).toMatchObject({ projected: 0, lastSequence: 0 });

  const heard: ConversationTimelineDelta[] = [];
  const next = restart({ onConversationTimelineDelta: (delta) => void heard.push(delta) });
  // More than two batches of 100: a single call goes on until a batch is not full. At least 250,
  // not exactly, because other events, as of the creation, may count too.
  expect(next.projectConversationTimeline().projected).toBeGreaterThanOrEqual(250);
  expect(next.projectConversationTimeline().projected).toBe(0);
  next.store.services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content: 'last' });
  const contents = heard.map(({ changes: [{ message }] }) => message.content);
  expect(contents.slice(-251)).toEqual([...Array.from({ length: 250 }, (_, index) => `${index}`), 'last']);
});

it('waits for the disk once for a change of the canvas, tells of messages at once, and keeps few events', () => {
  const heard: string[] = [];
  let isOpen = true;
  const { store, connection } = openRuntime({
    onConversationTimelineDelta({ changes: [{ message }] }) {
      if (!isOpen) throw new Error('The channel is closed');
      heard.push(message.content);
    },
  });
  const { workspaceCreation, conversationTimeline, vevaviNodeCreations, vevaviNodeGeometryMutations } = store.services;
  const { sessionId } = workspaceCreation.createVevavi('Canvas', workspaceCreation.createProject('Cats'));
  const nodeId = vevaviNodeCreations.addDraft({ sessionOrVevaviId: sessionId });
  const say = (content: string) =>
    conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content });
  const move = (x: number) =>
    vevaviNodeGeometryMutations.move({ sessionOrVevaviId: sessionId, positions: [{ nodeId, x, y: 0 }] });
  const read = (sql: string) => connection.prepare(sql).pluck().get();

  say('before');
  const checkpoints = new Set<unknown>();
  for (let x = 1; x <= 250; x += 1) {
    move(x);
    checkpoints.add(read('SELECT last_sequence FROM event_consumer_checkpoints'));
  }
  // The count of unheard events is 0 after 'before'. With one event a move, it reaches 100 at
  // moves 100 and 200 and projects there; the last 50 wait. So the checkpoint has held three
  // values: that of 'before' and two more.
  expect(checkpoints.size).toBe(3);
  expect(read('SELECT count(*) FROM domain_event_outbox')).toBeLessThan(100);
  say('after');
  expect(heard.slice(-2)).toEqual(['before', 'after']);
  expect(read('SELECT count(*) FROM domain_event_outbox')).toBeLessThan(5);

  isOpen = false;
  say('unheard');
  isOpen = true;
  // The failed projection has left the count at 100 or above, so even a change that tells of no
  // message tries again and delivers 'unheard'.
  move(0);
  expect(heard.slice(-2)).toEqual(['after', 'unheard']);
});

it('keeps a message although it could not be announced', () => {
  const onDomainEventProjectionError = vi.fn();
  const { store } = openRuntime({
    onDomainEventProjectionError,
    onConversationTimelineDelta: () => {
      throw new Error('The channel is closed');
    },
  });
  const { workspaceCreation, conversationTimeline } = store.services;
  const { sessionId } = workspaceCreation.createVevavi('Canvas', workspaceCreation.createProject('Cats'));
  // Does not throw: the message is committed before the listener hears of it, so the failure goes
  // to the error callback instead.
  conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content: 'hello' });
  expect(onDomainEventProjectionError).toHaveBeenCalledWith(new Error('The channel is closed'));
  expect(conversationTimeline.listText(sessionId)).toMatchObject([{ content: 'hello' }]);
});
