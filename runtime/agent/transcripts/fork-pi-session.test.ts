/*
 * Forks a conversation and checks that the copy stands on its own, and that a fork which fails
 * takes back its session row and its intermediate file. Each test opens a source conversation
 * through openSource, calls the returned fork closure, and then looks at the session table and at
 * the directories on disk.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, it, vi } from 'vitest';
import { resolvePiSessionTranscript } from '../../modules/conversation/session-storage.js';
import { loadAgentTranscriptFile } from './agent-transcript.js';
import { createForkedPiSession } from './fork-pi-session.js';
import { openInterruptedRun } from './recovery-fixture.js';
import { answer } from './transcript-fixture.js';

function openSource(...texts: string[]) {
  const run = openInterruptedRun({ messages: texts.map((text) => answer(text)) });
  const pathOf = (sessionId: string) =>
    resolvePiSessionTranscript(run.services.sessionTranscripts, run.folder, sessionId).transcriptPath;
  return {
    ...run,
    pathOf,
    sessions: () => run.database.prepare('SELECT count(*) FROM sessions').pluck().get(),
    fork: () => createForkedPiSession({ sourceSessionId: run.sessionId, title: 'Fork', modelId: 'model' }, run.context),
  };
}

it('goes on with what was said so far, for the model and for the user', () => {
  const { fork, pathOf, services, transcript, transcriptPath, sessionId } = openSource('one', 'two');
  services.conversationTimeline.appendKnownMessage(sessionId, {
    id: 'm',
    role: 'user',
    kind: 'message',
    content: 'Hello',
    createdAt: new Date().toISOString(),
  });
  const forked = fork();
  // Said in the source only after the fork. The fork has a file of its own, so this must not
  // appear in it.
  transcript.appendMessage(answer('three'));
  expect(loadAgentTranscriptFile(pathOf(forked), 'en-US').map(({ content }) => content)).toEqual(['one', 'two']);
  expect(services.activeSessionQueries.read(forked)).toMatchObject({ title: 'Fork', messages: [{ content: 'Hello' }] });
  expect(readdirSync(dirname(transcriptPath))).toEqual(['transcript.jsonl']);
});

it('leaves nothing behind when it fails, and nothing of others changed', () => {
  const { fork, sessions, services, pathOf, transcriptPath } = openSource('one');
  const before = sessions();
  // Bound before the spy is installed; the mock would otherwise call itself without end.
  const forkSession = services.sessionNavigation.forkSession.bind(services.sessionNavigation);
  let target = '';
  // The real fork runs first, then a file is put where the new transcript belongs, so that the
  // existence check inside the unit of work throws.
  vi.spyOn(services.sessionNavigation, 'forkSession').mockImplementation((input) => {
    const forked = forkSession(input);
    target = pathOf(forked);
    mkdirSync(dirname(target), { recursive: true });
    writeFileSync(target, 'of somebody else');
    return forked;
  });
  expect(fork).toThrow('PI forked Session target file already exists');
  expect(sessions()).toBe(before);
  // The check throws before the target path is remembered for cleanup, which is why the catch
  // block does not delete this file.
  expect(readFileSync(target, 'utf8')).toBe('of somebody else');
  expect(readdirSync(dirname(transcriptPath))).toEqual(['transcript.jsonl']);
});

it('needs something that was said', () => {
  const { fork, sessions } = openSource();
  const before = sessions();
  expect(fork).toThrow(expect.objectContaining({ code: 'conversation_without_messages' }));
  expect(sessions()).toBe(before);
});
