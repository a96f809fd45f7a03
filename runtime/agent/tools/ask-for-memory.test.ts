/*
 * Runs askForMemory on the tools fixture: project memory passes without a question, and a grant
 * for the conversation spares the second call about the user its question.
 */
import { expect, it } from 'vitest';
import { textResult } from '../../../packages/agent-loop/index.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { askForMemory } from './ask-for-memory.js';

it('asks for what reaches beyond the project, once for a conversation, and lets the rest happen', async () => {
  const { context, asked, answer, steps } = openAgentTools(() => []);
  const ask = askForMemory(context);
  let calls = 0;
  const remember = (about: 'user' | 'project') =>
    ask({ toolCallId: `call-${++calls}`, toolName: 'memory_add', about, words: 'Blue' }, async () =>
      textResult('Saved.'),
    );
  expect(await remember('project')).toEqual(textResult('Saved.'));
  // No step was recorded, so the project call made no request.
  expect(steps()).toEqual([]);
  const first = remember('user');
  expect(await asked()).toMatchObject({ input: { words: 'Blue' }, notice: { kind: 'memory', about: 'user' } });
  answer('allow_session');
  expect(await first).toEqual(textResult('Saved.'));
  // Nothing answers a second time here, so a new question would leave this call waiting.
  expect(await remember('user')).toEqual(textResult('Saved.'));
});
