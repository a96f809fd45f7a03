/*
 * Checks the timeline service against a real database: adding messages, repeating them, refusing
 * them and listing them. Most tests compare three numbers at the end, the stored messages, the
 * revision of the timeline and the events, because these have to move together. A refused or
 * failed change must leave all three as they were.
 */
import { describe, expect, it } from 'vitest';
import type { MessageReference, TimelineMessage } from '../../../shared/contracts/workspace.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { conversationsIn } from './conversation-fixture.js';

/**
 * Each test gets its own workspace with one session on "canvas". Creating the session adds no
 * message and no event, so the state starts at [0, 0, 0].
 */
function setUp() {
  const conversations = conversationsIn(createWorkspaceDatabase());
  const sessionId = conversations.creation.create({ vevaviId: 'canvas' });
  const { timeline, session, count, events } = conversations;
  return {
    ...conversations,
    sessionId,
    say: (content: string) => timeline.addMessage({ sessionId, role: 'user', kind: 'message', content }),
    /** How many messages there are, under which revision, with how many events. */
    state: () => [count('messages'), session(sessionId)?.timeline_revision, events().length],
  };
}

/**
 * A message that already has its id and time, as appendKnownMessage takes it; addMessage is given
 * neither.
 */
const answer: TimelineMessage = {
  id: 'answer',
  role: 'assistant',
  kind: 'message',
  content: 'Here is your cat.',
  createdAt: '2031-01-01T00:00:00.000Z',
};

describe('a message', () => {
  // The first message leads from revision 0 to 1 and the second from 1 to 2, so a reader can tell
  // from fromRevision whether it has missed one. The blanks around the second text must survive,
  // unlike those around references and activities.
  it('takes the next revision and leaves an event under it', () => {
    const { say, events, state, sessionId } = setUp();
    const messages = [say('Draw a cat'), say(' and a dog ')];
    expect(state()).toEqual([2, 2, 2]);
    expect(events()).toEqual(
      messages.map((message, index) =>
        expect.objectContaining({
          eventId: expect.stringMatching(/^[0-9a-f]{64}$/),
          aggregateType: 'ConversationTimeline',
          aggregateId: sessionId,
          aggregateRevision: index + 1,
          eventType: 'MessageAppended',
          payload: { sessionId, fromRevision: index, toRevision: index + 1, message },
        }),
      ),
    );
    expect(messages[1]?.content).toBe(' and a dog ');
  });

  it('is never older than those before it, also when the clock was set back', () => {
    const { say, timeline, sessionId } = setUp();
    // This message lies far ahead of the clock. The next ones cannot use the clock's time and get
    // one millisecond more than the message before: .000, then .001, then .002.
    timeline.appendKnownMessage(sessionId, { ...answer, createdAt: '2999-01-01T00:00:00.000Z' });
    expect([say('Now'), say('Then')].map(({ createdAt }) => createdAt)).toEqual([
      '2999-01-01T00:00:00.001Z',
      '2999-01-01T00:00:00.002Z',
    ]);
  });

  it('goes with the change of the caller that fails', () => {
    const { say, state, unitOfWork } = setUp();
    // The message is written inside the caller's unit of work and must not be committed on its
    // own: the error thrown afterwards takes back the row, the revision and the event together.
    const change = () =>
      unitOfWork.run(() => {
        say('Draw a cat');
        throw new Error('the change failed');
      });
    expect(change).toThrow('the change failed');
    expect(state()).toEqual([0, 0, 0]);
  });

  // The time is not part of what makes a message the same: the repeat has a later one, and the
  // first is kept. The status given with the repeat is still applied to the session, although no
  // message is written. Another text or another session under the same id is a conflict.
  it('told again is the same message', () => {
    const { timeline, sessionId, state, session, creation } = setUp();
    const first = timeline.appendKnownMessage(sessionId, answer, 'completed');
    expect(first).toEqual({ sessionId, message: answer });
    const later = { ...answer, createdAt: '2032-01-01T00:00:00.000Z' };
    expect(timeline.appendKnownMessage(sessionId, later, 'ready')).toEqual(first);
    expect(timeline.findMessage('answer')).toEqual(first);
    expect(session(sessionId)?.status).toBe('ready');

    const conflict = 'Message identity is already bound to different content';
    const other = creation.create({ vevaviId: 'canvas' });
    expect(() => timeline.appendKnownMessage(sessionId, { ...answer, content: 'A dog.' })).toThrow(conflict);
    expect(() => timeline.appendKnownMessage(other, answer)).toThrow(conflict);
    expect(state()).toEqual([1, 1, 1]);
  });

  // Any of these would stop the stream of messages to the pages.
  it.each([
    [{ role: 'tool' }, 'Message role is invalid'],
    [{ kind: 'toString' }, 'Message kind is invalid'],
    [{ createdAt: 'yesterday' }, 'Message creation time is invalid'],
  ])('that pages cannot take is refused: %j', (change, message) => {
    // The cast lets values through that the type forbids. "toString" is a property that every
    // plain object inherits, so a check that merely looks the kind up in one would accept it.
    const { timeline, sessionId, state } = setUp();
    expect(() => timeline.appendKnownMessage(sessionId, { ...answer, ...change } as TimelineMessage)).toThrow(message);
    expect(state()).toEqual([0, 0, 0]);
  });

  // An outdated expectation is an ordinary answer, false, so the caller can react to it. A step
  // from 1 to 3 is a mistake in the call and throws, even though the expected revision is right.
  // Neither changes the stored 1.
  it('is not written over a revision that somebody else has changed', () => {
    const { say, messages, sessionId } = setUp();
    say('Draw a cat');
    expect(messages.compareAndSetTimelineRevision(sessionId, 0, 1)).toBe(false);
    expect(() => messages.compareAndSetTimelineRevision(sessionId, 1, 3)).toThrow('must advance by exactly one');
    expect(messages.getTimelineRevision(sessionId)).toBe(1);
  });
});

describe('references of a message', () => {
  const reference = (nodeId: string): MessageReference => ({ nodeId, marker: '[^1]', title: 'Card' });
  const references = (count: number) => Array.from({ length: count }, (_, index) => reference(`node-${index}`));

  it('are stored trimmed, up to 64', () => {
    const { timeline, sessionId } = setUp();
    // The content is empty on purpose: references alone are enough for a message.
    const add = (list: MessageReference[]) =>
      timeline.addMessage({ sessionId, role: 'user', kind: 'message', content: '', references: list });
    const { id } = add([{ nodeId: ' card ', marker: ' [^1] ', title: ' Card ' }]);
    expect(timeline.findMessage(id)?.message.references).toEqual([reference('card')]);
    expect(add(references(64)).references).toHaveLength(64);
    // An empty list counts as no references, so the property is left out instead of being stored
    // empty.
    expect(add([])).not.toHaveProperty('references');
  });

  // Each row spoils one thing in an input that is otherwise accepted. " card" and "card" are the
  // same node, because ids are compared after trimming, and a title of one blank is empty for the
  // same reason. The limits are tried one above: 65 references and 201 characters.
  it.each<[string, Partial<TimelineMessage>, string]>([
    ['too many', { references: references(65) }, 'Message references are invalid for this message'],
    ['of an answer', { role: 'assistant' }, 'Message references are invalid for this message'],
    ['twice the same node', { references: [reference('card'), reference(' card')] }, 'Message reference is invalid'],
    ['no title', { references: [{ ...reference('card'), title: ' ' }] }, 'Message reference is invalid'],
    ['a long id', { references: [reference('x'.repeat(201))] }, 'Message reference is invalid'],
  ])('are refused: %s', (_case, change, message) => {
    const { timeline, sessionId, state } = setUp();
    const input = { sessionId, role: 'user', kind: 'message', content: '', references: references(1) } as const;
    expect(() => timeline.addMessage({ ...input, ...change })).toThrow(message);
    expect(state()).toEqual([0, 0, 0]);
  });
});

// An activity is known by its run and its trimmed id, so the second call with blanks around the id
// gives back the first message. A blank text is skipped quietly, while a blank id, an unknown run
// or another text under a known id throws. After all these calls there is still one message, one
// revision and one event.
it('shows an activity of a run once', () => {
  const { timeline, sessionId, addRun, state } = setUp();
  addRun('run', sessionId, 'running');
  const first = timeline.addAgentRunUpdate('run', 'activity', ' Looking at the cat ');
  expect(first).toMatchObject({ role: 'assistant', kind: 'event', content: 'Looking at the cat' });
  expect(timeline.addAgentRunUpdate('run', ' activity ', 'Looking at the cat')).toEqual(first);
  expect(timeline.addAgentRunUpdate('run', 'other', ' ')).toBeUndefined();
  expect(() => timeline.addAgentRunUpdate('run', 'activity', 'Looking at the dog')).toThrow(
    'Agent progress identity is already bound to different content',
  );
  expect(() => timeline.addAgentRunUpdate('run', ' ', 'Text')).toThrow('Agent activity identity cannot be empty');
  expect(() => timeline.addAgentRunUpdate('gone', 'activity', 'Text')).toThrow('Agent Run does not exist');
  expect(state()).toEqual([1, 1, 1]);
});

// The request for approval also has the role of the assistant, so the list cannot go by the role
// alone; the kind has to be a message.
it('lists what user and agent said to each other, without notices', () => {
  const { timeline, sessionId, say } = setUp();
  say('Draw a cat');
  timeline.addSystemEvent(sessionId, 'Delivered to the canvas');
  timeline.addMessage({ sessionId, role: 'assistant', kind: 'approval', content: 'May I?' });
  timeline.appendKnownMessage(sessionId, answer);
  expect(timeline.listText(sessionId)).toEqual([
    { role: 'user', content: 'Draw a cat' },
    { role: 'assistant', content: 'Here is your cat.' },
  ]);
});
