/*
 * Checks that the memory extension alone is rewritten: shorter tool descriptions, an empty search
 * that counts as an answer, and start handlers whose system prompt has lost the appended blocks. A
 * fake extension supplies tools and handlers, the rewrite runs over it beside an unrelated one,
 * and the results are then called directly. The table at the end exercises the prompt stripping by
 * itself.
 */
import { expect, it } from 'vitest';
import {
  type AgentTool,
  type BeforeAgentStartHandler,
  type LoadedExtension,
  textResult,
} from '../../../packages/agent-loop/index.js';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import {
  compactMemoryExtensionToolDefinitions,
  memoryExtensionPath,
  stripMemoryExtensionStandalonePrompt,
} from './memory-extension-tools.js';

const blocks =
  '\n\n<memory-policy>\nSave.\n</memory-policy>\n\n<available-memory-tools>\n- a\n</available-memory-tools>';

function extension(path: string, result = textResult('found')): LoadedExtension {
  const tool = (name: string): AgentTool => ({
    name,
    label: name,
    description: 'Its own text',
    parameters: {},
    execute: async () => result,
  });
  // The second handler answers with a bare string, to show that an answer without a systemPrompt
  // field passes through untouched.
  const handlers: BeforeAgentStartHandler[] = [
    ({ systemPrompt }) => ({ systemPrompt: `${systemPrompt}${blocks}`, kept: true }),
    () => 'another answer',
  ];
  return {
    path,
    resolvedPath: path,
    tools: new Map(['memory_search', 'memory_add', 'of_its_own'].map((name) => [name, tool(name)])),
    handlers: new Map([['before_agent_start', handlers]]),
  };
}

it('makes the memory speak in our words, and nothing else', async () => {
  const path = memoryExtensionPath('/app');
  const other = extension('/other.js');
  const details = { success: false, count: 0, message: 'Nothing yet', code: 'memory_empty' };
  // The detour through '..' matches only if both paths are resolved before they are compared.
  const empty = extension('/app/out/../out/agent-loop/memory-extension.js', { ...textResult('empty'), details });
  const copy = persistedConversationCopy.bind(undefined, 'en-US');
  const [same, memory] = compactMemoryExtensionToolDefinitions([other, empty], path, copy);
  expect(same).toBe(other);
  expect([...memory!.tools.values()].map(({ description }) => description === 'Its own text')).toEqual([
    ...[false, false, true],
  ]);
  expect(await memory!.tools.get('memory_search')!.execute('call', {})).toEqual({
    ...textResult('No durable memories matched this query.'),
    details: { ...details, success: true },
  });
  // The same memory_empty details come back unchanged here, because only the search turns them
  // into a success.
  expect(await memory!.tools.get('memory_add')!.execute('call', {})).toMatchObject({ details });

  const event = { type: 'before_agent_start', prompt: 'Hi', systemPrompt: 'Our prompt' } as const;
  const answers = memory!.handlers.get('before_agent_start')!.map((handler) => handler(event));
  expect(await Promise.all(answers)).toEqual([{ systemPrompt: 'Our prompt', kept: true }, 'another answer']);
});

// In the fourth row the host's own prompt contains the blocks, so they stay. In the third the
// prompt does not begin with 'Host', so the whole text is searched and trimmed to 'Another'.
it.each([
  [`Host${blocks}`, 'Host', 'Host'],
  [`Host${blocks}\n\nMore`, 'Host', 'Host\n\nMore'],
  [`Another${blocks}\n`, 'Host', 'Another'],
  [`Host${blocks}`, `Host${blocks}`, `Host${blocks}`],
  [` ${blocks}rest `, undefined, 'rest'],
])('takes what the host says itself out of %j', (systemPrompt, hostPrompt, rest) => {
  expect(stripMemoryExtensionStandalonePrompt(systemPrompt, hostPrompt)).toBe(rest);
});
