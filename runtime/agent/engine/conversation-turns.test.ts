/*
 * Runs four pieces of work in one conversation and checks that they take turns in the order in
 * which they asked. Work that has begun stays open until the test ends it, so each step can look
 * at who has started and who still waits.
 */
import { expect, it } from 'vitest';
import { inTurn, requireNoConversationTask } from './conversation-turns.js';

it('lets a text for a card and an answer in the conversation wait for each other, and be taken back', async () => {
  const done: string[] = [];
  // Has an entry only for work that has begun; calling it ends that work.
  const ends = new Map<string, () => void>();
  const begin = (name: string, run: { targetNodeId?: string; signal?: AbortSignal } = {}) => {
    const { targetNodeId, signal } = run;
    const nodeWork = targetNodeId ? { targetNodeId, references: [] } : undefined;
    return inTurn({ sessionId: 'talk', nodeWork, signal }, async () => {
      done.push(name);
      await new Promise<void>((resolve) => ends.set(name, resolve));
      return name;
    });
  };
  const controller = new AbortController();
  const text = begin('text', { targetNodeId: 'introduction' });
  // Passes, because the only turn so far is for a card.
  await requireNoConversationTask('talk');
  const answer = begin('answer');
  const takenBack = begin('other text', { targetNodeId: 'end', signal: controller.signal });
  const last = begin('last text', { targetNodeId: 'last' });
  // What the user says now belongs to the task that waits.
  await expect(requireNoConversationTask('talk')).rejects.toMatchObject({ code: 'conversation_task_active' });
  controller.abort();
  // Stopped while it waited, so it gives undefined and its name never gets into the list.
  await expect(takenBack).resolves.toBeUndefined();
  expect(done).toEqual(['text']);

  ends.get('text')!();
  await expect(text).resolves.toBe('text');
  await expect.poll(() => done).toEqual(['text', 'answer']);
  ends.get('answer')!();
  await expect(answer).resolves.toBe('answer');
  await expect.poll(() => done).toEqual(['text', 'answer', 'last text']);
  ends.get('last text')!();
  await last;
  await requireNoConversationTask('talk');
});
