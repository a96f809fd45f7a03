/*
 * Pins down how text from the composer turns into a command, and what the list of conversations
 * looks like. Input that is no known command has to give undefined.
 */
import { expect, it } from 'vitest';
import { conversationListMessage, parsePiSessionSlashCommand } from './session-slash-commands.js';

it.each([
  ['  /HELP me ', { kind: 'help' }],
  ['/clear draw a cat', { kind: 'new', prompt: 'draw a cat' }],
  ['/new ', { kind: 'new' }],
  ['/sessions all', { kind: 'sessions' }],
  ['/models kimi-k3', { kind: 'model' }],
  ['/model', { kind: 'model' }],
  ['/model  Kimi K3', { kind: 'model', modelId: 'Kimi K3' }],
  ['/fork\nfirst line\nsecond line', { kind: 'fork', prompt: 'first line\nsecond line' }],
  ['/resume', { kind: 'resume' }],
  ['/resume\u30003', { kind: 'resume', sessionRef: '3' }],
  ['/resume 2  go on, please', { kind: 'resume', sessionRef: '2', prompt: 'go on, please' }],
  ['see /help', undefined],
  ['/', undefined],
  ['/ help', undefined],
  ['/skill:poster', undefined],
  ['/constructor', undefined],
])('parses %j', (input, command) => {
  // Strict equality also fails on a key that is present but undefined, so absent arguments must
  // leave no key behind.
  expect(parsePiSessionSlashCommand(input)).toStrictEqual(command);
});

it('numbers the conversations and marks the current one', () => {
  const conversations = [
    { id: 'a', title: ' \u3000' },
    { id: 'b', title: ' Posters ' },
  ];
  expect(conversationListMessage(conversations, 'b', 'en-US').split('\n')).toEqual([
    'Conversations on this Vevavi:',
    '1. Untitled conversation',
    '2. Posters (current)',
    '',
    'Enter /resume NUMBER to switch, for example /resume 2.',
  ]);
  expect(conversationListMessage([], 'b', 'en-US')).toBe('There are no conversations on this Vevavi yet.');
});
