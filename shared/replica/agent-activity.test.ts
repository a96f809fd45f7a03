/*
 * Tests how an incoming activity is merged into a list of activities, singly or in bulk. Ordinary
 * activities combine with their stored entry, while the entry of a model request is replaced whole
 * or left alone. Where nothing should change, the tests compare with toBe, so an equal copy of the
 * list would fail.
 */
import { describe, expect, it } from 'vitest';
import type { AgentActivity } from '../contracts/agent-execution.js';
import { mergeAgentActivity, modelRequestActivityId, upsertAgentActivity } from './agent-activity.js';

const time = (second: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString();

/**
 * The extra members come last and win. Passing undefined leaves the key present, which the first
 * test uses to show that it does not erase a stored value.
 */
const activity = (id: string, created: number, more: Partial<AgentActivity> = {}): AgentActivity => ({
  id,
  kind: 'tool',
  status: 'running',
  createdAt: time(created),
  updatedAt: time(created),
  ...more,
});
const order = (list: readonly AgentActivity[]) => list.map(({ id }) => id).join(' ');

describe('an update of an activity', () => {
  it('never reopens a finished one, but may add to it', () => {
    const done = activity('a', 1, { status: 'completed', output: 'old', content: 'kept', updatedAt: time(9) });
    // Created at 5, it is older than the stored update at 9, yet its output is taken. Status, both
    // times and content stay, and its phase is dropped.
    const late = activity('a', 5, { phase: 'executing', output: 'new', content: undefined });
    expect(upsertAgentActivity([done], late)).toStrictEqual([{ ...done, output: 'new' }]);
  });

  it('keeps the phase only while it runs', () => {
    const running = activity('a', 1, { phase: 'waiting_approval' });
    expect(upsertAgentActivity([running], activity('a', 2))[0]).toMatchObject({ phase: 'waiting_approval' });
    const denied = upsertAgentActivity([running], activity('a', 2, { status: 'denied', phase: 'x' }))[0];
    // The strict comparison also fails on a key holding undefined, so the phase must be gone
    // altogether.
    expect(denied).toStrictEqual(activity('a', 1, { status: 'denied', updatedAt: time(2) }));
  });

  it('gives the same list back when it tells nothing new', () => {
    const list = [activity('a', 1, { lifecycle: { kind: 'gateway.retry', attempt: 1 } }), activity('b', 2)];
    expect(upsertAgentActivity(list, structuredClone(list[0]!))).toBe(list);
  });

  // A readable time beats an unreadable one on either side; if neither can be read, the incoming
  // one is taken.
  it.each([
    ['no time', time(3), time(3)],
    [time(3), 'no time', time(3)],
    ['no time', 'none either', 'none either'],
  ])('dates %s and %s with %s', (stored, incoming, expected) => {
    const [updated] = upsertAgentActivity(
      [activity('a', 1, { updatedAt: stored })],
      activity('a', 1, { updatedAt: incoming }),
    );
    expect(updated!.updatedAt).toBe(expected);
  });
});

describe('the entry of a model request', () => {
  const id = modelRequestActivityId('run');
  const failed = activity(id, 1, { status: 'failed', content: 'Stopped', updatedAt: time(5) });

  it('is replaced as a whole by a newer notice, even to run again', () => {
    // Time 7 is later than 5, so the old content vanishes and the status is running again. Only
    // the creation time 1 survives.
    const retry = activity(id, 7, { kind: 'system' });
    expect(upsertAgentActivity([failed], retry)).toStrictEqual([{ ...retry, createdAt: time(1) }]);
  });

  it('is left alone by an older one', () => {
    const list = [failed];
    expect(upsertAgentActivity(list, activity(id, 4))).toBe(list);
    expect(upsertAgentActivity(list, activity(id, 9, { updatedAt: 'no time' }))).toBe(list);
  });
});

describe('a list of activities', () => {
  it('is in the order of creation, equal times as they came, unreadable ones last', () => {
    const list = [activity('c', 3), activity('?', 0, { createdAt: 'no time' }), activity('a', 1)];
    const once = upsertAgentActivity(list, activity('b', 3));
    // Both "c" and "b" were created at 3; "c" was in the list first and stays ahead.
    expect(order(once)).toBe('a c b ?');
    expect(order(upsertAgentActivity(once, activity('d', 2)))).toBe('a d c b ?');
    // The update keeps the stored creation time 1, not 9, and the unsorted list still comes out
    // sorted.
    expect(order(upsertAgentActivity(list, activity('a', 9)))).toBe('a c ?');
    expect(order(list)).toBe('c ? a');
  });

  it('is the same merged at once or one by one', () => {
    const request = modelRequestActivityId('run');
    // Unsorted on purpose. The first addition is a model request already in the list, which must
    // leave this order alone in both ways of merging.
    const primary = [activity('b', 2), activity(request, 5), activity('a', 1)];
    const additional = [
      activity(request, 6),
      activity('c', 2),
      activity('b', 9, { status: 'failed', phase: 'x' }),
      activity('c', 0, { output: 'late' }),
      activity('b', 3),
    ];
    // Compares after each prefix, from no additions to all five, so a difference that a later
    // addition would hide still shows.
    for (let count = 0; count <= additional.length; count += 1) {
      const some = additional.slice(0, count);
      expect(mergeAgentActivity(primary, some)).toEqual(some.reduce(upsertAgentActivity, primary));
    }
  });
});
