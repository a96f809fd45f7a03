/*
 * Checks that a file call which waited for the user's approval can still be carried out from a new
 * context, as after a restart. `openQuestion` stores the model's call in the transcript, starts
 * the same call and waits until it asks. The tests then answer through `allow`, and look at the
 * disk to see what `repeatApprovedFileCall` has done.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { SessionManager } from '../../../packages/agent-loop/index.js';
import { resolvePiSessionTranscript } from '../../modules/conversation/session-storage.js';
import { openAgentTools } from '../tools/agent-tools-fixture.js';
import { createPiCustomTools } from '../tools/pi-custom-tools.js';
import { answer, call } from '../transcripts/transcript-fixture.js';
import { repeatApprovedFileCall } from './repeat-approved-file-call.js';

/** A question about a place outside the project that is still open when the application starts again. */
async function openQuestion(name: string, args: (place: string) => Record<string, unknown>) {
  const opened = openAgentTools((context, cwd) => createPiCustomTools({ context, cwd }));
  const { context, services, sessionId, runId, folder, projectRoot, execute, asked } = opened;
  const place = join(folder, 'outside');
  mkdirSync(place);
  writeFileSync(join(place, 'note.txt'), 'Green tea');
  const { transcriptPath, directory } = resolvePiSessionTranscript(services.sessionTranscripts, folder, sessionId);
  const transcript = SessionManager.open(transcriptPath, directory, projectRoot);
  // Written by hand, because no model runs here. The id `call` and the arguments must match those
  // of the execution below.
  transcript.appendMessage(answer([{ ...call('call', args(place)), name }]));
  // Not awaited: the call stays open on its question, and `asked` delivers the request.
  void execute(name, args(place), 'call');
  const request = await asked();

  const { id } = services.projectWorkspaceQueries.get(sessionId).folder!;
  const locations = [{ id, label: 'Project', kind: 'project' as const, displayPath: projectRoot }];
  const restarted = { ...context, agentDataRoot: folder, projectShell: { locations: () => locations } };
  // `allow` is a function so that a test can change the disk between the question and the answer.
  return { place, allow: () => repeatApprovedFileCall({ runId, sessionId, request }, restarted) };
}

// The file starts as "Green tea". `edit` swaps one word and gives "White tea", while `read` must
// leave the file as it was and return its text.
it.each<[name: string, args: object, content: string]>([
  ['write', { content: 'Black tea' }, 'Black tea'],
  ['edit', { edits: [{ oldText: 'Green', newText: 'White' }] }, 'White tea'],
  ['read', {}, 'Green tea'],
])('lets an approved "%s" do after a restart what the model wanted', async (name, args, content) => {
  const { place, allow } = await openQuestion(name, (folder) => ({ path: join(folder, 'note.txt'), ...args }));
  const result = await allow();
  expect(readFileSync(join(place, 'note.txt'), 'utf8')).toBe(content);
  if (name === 'read') expect(result).toMatchObject({ content: [{ type: 'text', text: content }] });
});

it('touches no other place than the one that the user was shown', async () => {
  const { place, allow } = await openQuestion('write', (folder) => ({ path: join(folder, 'new.txt'), content: 'Tea' }));
  // The approved path keeps its spelling but now leads through a link into another directory.
  // Comparing the path text alone would not notice this.
  renameSync(place, `${place}.moved`);
  mkdirSync(`${place}.secret`);
  symlinkSync(`${place}.secret`, place);
  await expect(allow()).rejects.toThrow('The place that was approved is another one now');
  // The rejection alone would not show that nothing was written first, so the link's target is
  // checked as well.
  expect(existsSync(join(`${place}.secret`, 'new.txt'))).toBe(false);
});
