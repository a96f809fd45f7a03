/*
 * Checks how a stored session transcript becomes the list of activities that pages show. Most
 * tests build a file with the fixture, load it by its path, and compare the outcome, often after
 * damaging, extending or replacing the file between two loads. Loading keeps state for each path,
 * so the order of writes and loads within a test is part of what is tested. The last two tests go
 * through the services instead, where the state of the run decides how a call without a result is
 * shown.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, closeSync, openSync, readFileSync, writeFileSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import type { AgentSessionEvent, TranscriptEntry } from '../../../packages/agent-loop/index.js';
import { SessionManager } from '../../../packages/agent-loop/index.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { resolvePiSessionTranscript } from '../../modules/conversation/session-storage.js';
import { promptBlock, vevaviChangesBlock } from '../../modules/vevavi-agent/prompt-block.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import { agentActivityFromEvent } from './agent-activity-from-event.js';
import {
  agentTranscriptFromEntries,
  conversationTranscriptActivities,
  loadAgentTranscriptFile,
} from './agent-transcript.js';
import { answer, call, openTranscript, question, result } from './transcript-fixture.js';

const load = (path: string) => loadAgentTranscriptFile(path, 'en-US');
/**
 * Reduces each activity to one word for comparing: its content, else its output, else its id. An
 * unexpected entry therefore still shows up in the list.
 */
const told = (activities: readonly AgentActivity[]) =>
  activities.map(({ content, output, id }) => content ?? output ?? id);

it('shows answers, their tools with what came of them, and condensed parts', () => {
  // The cast lets the test give the one billing member that is read, without building the whole
  // type.
  const billing = { charged_power_points: 3 } as never;
  const { path, session } = openTranscript(
    question('Hello'),
    answer(
      [{ type: 'thinking', thinking: 'A plan' }, { type: 'text', text: 'I look' }, call('a', { at: 'cat' }), call('b')],
      {
        ambrelBilling: billing,
      },
    ),
    result('b', '', { isError: true, content: [{ type: 'text', text: 'No such file or directory' }] }),
    result('a', '{"powerPointsConsumption": 12}'),
  );
  // The summary must stay hidden: the system entry expected below carries a fixed sentence and not
  // the word Secret.
  session.appendCompaction({ summary: 'Secret', firstKeptEntryId: session.leafId()!, tokensBefore: 1 });
  session.appendMessage(answer([], { stopReason: 'error', errorMessage: 'Nobody is shown it here' }));
  const activities = load(path);
  // For arrays toMatchObject also compares the length, so the failed empty answer appended last
  // must add no fifth entry. The tools stand in the order of their calls, a before b, although the
  // result of b came first.
  expect(activities).toMatchObject([
    { kind: 'assistant', content: 'I look', thinking: 'A plan', thinkingStatus: 'completed', powerConsumption: 3 },
    { id: 'tool:a', status: 'completed', toolName: 'look', input: '{\n  "at": "cat"\n}', powerConsumption: 12 },
    { id: 'tool:b', status: 'failed', error: { category: 'not_found', source: 'tool' } },
    { kind: 'system', content: 'The longer conversation has been condensed' },
  ]);
  const [assistant, first] = activities;
  // The second part of the id is the message's timestamp in milliseconds, and createdAt must be
  // that same moment.
  expect(assistant!.createdAt).toBe(new Date(Number(assistant!.id.split(':')[1])).toISOString());
  // The call creates the entry and the result updates it, so the two times differ.
  expect(first!.updatedAt).not.toBe(first!.createdAt);
  expect(load(`${path}.missing`)).toEqual([]);
  // A named pipe has a path but is no regular file, and reading one without a writer could block
  // for good. The load has to return an empty list instead.
  execFileSync('mkfifo', [`${path}.pipe`]);
  expect(load(`${path}.pipe`)).toEqual([]);
});

it('shows the same as while it happened, whatever the model has heard with a result', () => {
  // This block is added to each stored result but is absent from the live events, so the
  // comparison fails if it leaks into what is shown.
  const news = { type: 'text', text: promptBlock(vevaviChangesBlock, ['- moved "Cat"']) } as const;
  const outcomes = [
    { text: '{"powerPointsConsumption": 12}', isError: false },
    { text: 'The user declined the operation', isError: true },
    { text: 'No such file or directory', isError: true },
  ].map(({ text, isError }, index) => {
    const named = { toolCallId: `call-${index}`, toolName: 'look' };
    return { ...named, result: { content: [{ type: 'text' as const, text }] }, isError };
  });
  const said = answer(
    outcomes.map(({ toolCallId }) => call(toolCallId)),
    { ambrelBilling: { charged_power_points: 3 } as never },
  );
  const { path, session } = openTranscript(said);
  // Has to be read before the results are appended, while the answer is still the last entry.
  // Passing its time to the live path makes updatedAt equal on both sides.
  const eventTime = session.entries().at(-1)!.timestamp;
  for (const { toolCallId, result: own, isError } of outcomes) {
    session.appendMessage(result(toolCallId, '', { content: [...own.content, news], isError }));
  }
  const show = (event: AgentSessionEvent) =>
    agentActivityFromEvent({ runId: 'run', locale: 'en-US', eventTime, event })!;
  const [shownAnswer, ...shownCalls] = load(path);
  expect(shownAnswer).toEqual(show({ type: 'message_end', message: said }));
  // Two differences are allowed: the stored entry also knows the input, taken from the call, and
  // its updatedAt is the time at which the result was written.
  expect(shownCalls).toEqual(
    outcomes.map((outcome) => ({
      ...show({ type: 'tool_execution_end', ...outcome }),
      input: '{}',
      updatedAt: expect.any(String),
    })),
  );
});

it('shows the active branch alone, and stops where it runs in a circle', () => {
  const { path, session } = openTranscript(question('Hello'));
  const start = session.leafId()!;
  session.appendMessage(answer('first try'));
  // Going back to the question makes the second try a sibling of the first, which thereby leaves
  // the active branch.
  session.branchAt(start);
  session.appendMessage(answer('second try'));
  session.appendSteering(question('later') as never);
  expect(told(load(path))).toEqual(['second try']);

  // The two entries built with this name each other as parent, so following parents from the last
  // one never reaches a root. Both must still appear, once each.
  const entry = (id: string, parentId: string): TranscriptEntry => ({
    type: 'message',
    id,
    parentId,
    timestamp: '2030-01-01T00:00:00.000Z',
    message: answer(id),
  });
  expect(told(agentTranscriptFromEntries([entry('a', 'b'), entry('b', 'a')], 'en-US'))).toEqual(['a', 'b']);
});

it.each([
  ['torn', (line: string) => line.slice(0, line.length / 2)],
  ['of no known form', () => '{"type":"message","id":"x"}'],
  ['of an odd content', (line: string) => line.replace(/"content":\[.*?\]/, '"content":[null,{"type":"text"},7]')],
])('loses one damaged line, not the conversation: %s', (_, damage) => {
  const { path } = openTranscript(question('Hello'), answer('one'), answer('two'), answer('three'));
  const lines = readFileSync(path, 'utf8').split('\n');
  // Index 3 holds the answer "two"; the lines before it are the file's first line, the question
  // and "one". The entry for "three" names the lost one as its parent in the first two cases, yet
  // "one" must remain visible.
  lines[3] = damage(lines[3]!);
  writeFileSync(path, lines.join('\n'));
  expect(told(load(path))).toEqual(['one', 'three']);
});

it('reads only what was added, and everything when the file is another one', () => {
  const { path, session } = openTranscript(question('Hello'), answer('one'), answer('two'));
  expect(told(load(path))).toEqual(['one', 'two']);
  // This compares identity, not equality: loading an unchanged file twice has to return the very
  // same array.
  expect(load(path)).toBe(load(path));

  // Nobody changes what stands there already, so nobody looks at it again.
  const file = openSync(path, 'r+');
  // Overwrites one byte in place, turning "one" into "Xne" without changing the file's size. The
  // next load still says "one", which proves that only the appended part was read.
  writeSync(file, 'X', readFileSync(path).indexOf('one'));
  closeSync(file);
  session.appendMessage(answer('three'));
  expect(told(load(path))).toEqual(['one', 'two', 'three']);

  const whole = readFileSync(path, 'utf8');
  // The slice appended below starts at the line break before the last entry and is 20 characters
  // long, so the file now ends in 19 characters of an unfinished line.
  const torn = whole.trimEnd().lastIndexOf('\n') + 20;
  appendFileSync(path, whole.slice(torn - 20, torn));
  expect(told(load(path))).toEqual(['one', 'two', 'three']);
  // The new entry comes after the unfinished piece and must not be swallowed by it.
  SessionManager.open(path, dirname(path)).appendMessage(answer('four'));
  expect(told(load(path))).toEqual(['one', 'two', 'three', 'four']);

  // The file is now shorter than what was already read, so the earlier reading no longer fits.
  // Only a fresh read from the start can show "Xne".
  writeFileSync(path, whole);
  expect(told(load(path))).toEqual(['Xne', 'two', 'three']);
});

it('reads a file that grows by any pieces like one that was there as a whole', async () => {
  const { path } = openTranscript(question('Hello'), answer('eins'), answer('zwölf'), answer('drei'));
  const lines = readFileSync(path, 'utf8').split('\n');
  // An unfinished JSON line is put between "eins" and "zwölf" and has to be skipped in every run.
  // Working on bytes matters because "ö" takes two in UTF-8, so a cut may fall in the middle of
  // it.
  const whole = Buffer.from([...lines.slice(0, 3), '{"type":', ...lines.slice(3)].join('\n'));
  await fc.assert(
    fc.property(fc.uniqueArray(fc.integer({ min: 1, max: whole.length - 1 }), { maxLength: 5 }), (cuts) => {
      // A new name for each run keeps the reading remembered for an earlier path from being
      // reused.
      const growing = `${path}.${crypto.randomUUID()}`;
      let start = 0;
      // The cuts are unique and lie strictly inside the file, so once sorted no piece is empty.
      // With cuts 5 and 9 the pieces are 0 to 5, 5 to 9, and 9 to the end.
      for (const end of [...cuts.sort((left, right) => left - right), whole.length]) {
        appendFileSync(growing, whole.subarray(start, end));
        // The outcome is ignored, but the call moves the remembered reading forward, which leaves
        // it in the middle of a line for most cuts.
        load(growing);
        start = end;
      }
      expect(told(load(growing))).toEqual(['eins', 'zwölf', 'drei']);
    }),
  );
});

it('ends a tool call that was stopped when its run is over, or goes on without it', () => {
  const { services, folder } = openWiredServices();
  const { workspaceCreation, agentRunCreation, agentRunCancellationService, sessionTranscripts } = services;
  const { sessionId } = workspaceCreation.createVevavi('Canvas', workspaceCreation.createProject('Project'));
  const agentDataRoot = folder;
  const statuses = () =>
    conversationTranscriptActivities(sessionId, {
      services: { ...services, getAppLocale: () => 'en-US' },
      agentDataRoot,
    }).map(({ status }) => status);
  // The conversation exists but has no transcript yet, which counts as empty and not as a failure.
  expect(statuses()).toEqual([]);
  const { transcriptPath, directory } = resolvePiSessionTranscript(sessionTranscripts, agentDataRoot, sessionId);
  const transcript = SessionManager.open(transcriptPath, directory);
  const runId = agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  transcript.appendMessage(answer([call('a'), call('b')]));
  transcript.appendMessage(result('a', 'done'));
  expect(statuses()).toEqual(['completed', 'running']);
  // Cancelling writes no result for b into the transcript, so its change to failed comes from the
  // run being over.
  agentRunCancellationService.cancelAgentRun(runId);
  expect(statuses()).toEqual(['completed', 'failed']);
  // With a live run again, open calls are no longer ended as a whole. The call b must stay failed
  // because of what follows it in the transcript, while c is really running.
  agentRunCreation.create({ sessionId, title: 'Next run', kernel: 'pi' });
  transcript.appendMessage(question('And now?'));
  transcript.appendMessage(answer([call('c')]));
  expect(statuses()).toEqual(['completed', 'failed', 'running']);
});

it('shows how a call has ended while its run waits to be resumed', () => {
  const { services, folder } = openWiredServices();
  const { workspaceCreation, agentRunCreation, agentToolCallLifecycle, conversationCopy } = services;
  const { sessionId } = workspaceCreation.createVevavi('Canvas', workspaceCreation.createProject('Project'));
  const { transcriptPath, directory } = resolvePiSessionTranscript(services.sessionTranscripts, folder, sessionId);
  const runId = agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  SessionManager.open(transcriptPath, directory).appendMessage(answer([call('paid'), call('open')]));
  const [paid] = ['paid', 'open'].map((toolCallId) => {
    const definition = { toolCallId, toolName: 'ambrel.cli.execute', kind: 'creative', input: {} } as const;
    return agentToolCallLifecycle.beginAgentToolCall(runId, definition).step.id;
  });
  // The failure is recorded with the call only. The transcript still has no result for it.
  agentToolCallLifecycle.failAgentToolCall(paid!, conversationCopy('recovery.providerUncertain'));
  // Recorded ends are looked up for queued runs, so without this step the first call would still
  // be shown as running.
  services.agentRunUpdates.update(runId, { status: 'queued' });
  expect(conversationTranscriptActivities(sessionId, { services, agentDataRoot: folder })).toMatchObject([
    { status: 'failed', error: { category: 'submission_unknown' } },
    { status: 'running' },
  ]);
});
