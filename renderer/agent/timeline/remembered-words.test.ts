/*
 * Checks which arguments of a completed step are shown as remembered words, joined by line breaks,
 * and which steps give none.
 */
import { expect, test } from 'vitest';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { rememberedWords } from './remembered-words.js';

// `view` silences `skill_manage` alone: `memory_add` with the same action still shows its content.
test.each([
  ['memory_add', { content: 'Teal', failure_reason: 'Red was wrong' }, 'Teal\nRed was wrong'],
  ['memory_add', { action: 'view', content: 'Teal' }, 'Teal'],
  ['skill_manage', { action: 'view', name: 'teal' }, undefined],
  ['skill_manage', { action: 'patch', name: 'teal', section: 'Use', content: 'Often' }, 'teal\nUse\nOften'],
  ['bash', { command: 'ls' }, undefined],
])('%s with %j stands in the conversation as %j', (toolName, args, words) => {
  const activity = { kind: 'tool', status: 'completed', toolName, input: JSON.stringify(args) } as AgentActivity;
  expect(rememberedWords(activity)).toBe(words);
});
