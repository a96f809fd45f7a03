/*
 * Checks how `readTask` turns a conversation into events when work was interrupted: which failed
 * calls are forgotten, which are kept, and which messages are no words of the user.
 */
import { expect, it } from 'vitest';
import type { ChatRequest } from '../chat/chat-request.js';
import { illustrator } from '../media/picture-maker.js';
import { readTask } from './task.js';

it('tries again what a crash cut off', () => {
  const call = { id: '1', name: 'vevavi_inspect', arguments: {} };
  const turns: ChatRequest['turns'] = [
    { role: 'user', text: 'Ideas for a film', pictures: [] },
    { role: 'assistant', text: '', calls: [call] },
    { role: 'tool', callId: '1', text: 'The call was interrupted' },
  ];
  // The request has no `system`; `readTask` only searches it for a language, and `exec` reads
  // `undefined` as plain text without a match.
  const events = (...more: ChatRequest['turns']) =>
    readTask({ turns: [...turns, ...more], tools: [] } as never, illustrator).events;
  // The failed call stays listed until the application asks to continue; only then is it dropped.
  expect(events()).toHaveLength(2);
  expect(events({ role: 'user', text: 'Continue the task left unfinished.', pictures: [] })).toEqual([
    { said: 'Ideas for a film' },
  ]);
});

it('does not order again what may have been paid for', () => {
  // "resubmission is prohibited" is what `dropFailures` looks for to keep a failed call.
  const text = 'The process stopped during external submission; automatic resubmission is prohibited';
  const turns: ChatRequest['turns'] = [
    { role: 'user', text: 'A picture of a boat', pictures: [] },
    { role: 'assistant', text: '', calls: [{ id: '1', name: 'ambrel_cli', arguments: {} }] },
    { role: 'tool', callId: '1', text, isError: true },
    { role: 'user', text: 'Continue the task left unfinished.', pictures: [] },
  ];
  expect(readTask({ turns, tools: [] } as never, illustrator).events.at(-1)).toMatchObject({ text });
});

it('does not take for a wish what the application tells of a tool', () => {
  const note = '[HOST_TOOL_RECOVERY]\n{"toolName":"image.generate","status":"failed"}\n[/HOST_TOOL_RECOVERY]';
  // The note has the role of the user too, so only its text can tell it apart.
  const turns = [note, 'Hello'].map((text) => ({ role: 'user', text, pictures: [] }));
  expect(readTask({ turns, tools: [] } as never, illustrator).events).toEqual([{ said: 'Hello' }]);
});
