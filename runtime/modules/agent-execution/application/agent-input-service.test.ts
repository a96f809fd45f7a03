/*
 * Checks how an instruction that a user sends to a working run is queued, shown, refused and
 * taken, against the services that openAgentExecution wires together. Each test opens its own
 * fixture, starts a run in it and then looks at both ends: the conversation that the user sees and
 * the queue or stored context that the run reads. The later tests cover consumeQueued, whose
 * marking of inputs and change of context must succeed or fail together.
 */
import { describe, expect, it, vi } from 'vitest';
import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import { openAgentExecution } from '../../../testing/agent-execution-fixture.js';

describe('what a user adds to a run at work', () => {
  it('is shown in the conversation as written, and waits for the agent with its context', () => {
    const { steering, conversationTimeline, startRun, sessionId, session, timestamp } = openAgentExecution();
    const runId = startRun({ vevaviNodeId: 'card' });
    const before = session().status;
    const references = [{ nodeId: 'card', marker: '#1', title: 'Card' }];
    const input = steering.queue({
      runId,
      sessionId,
      userText: ' Make it red ',
      agentText: 'Make it red [card]',
      references,
    });
    expect(input).toMatchObject({
      runId,
      sessionId,
      content: 'Make it red [card]',
      status: 'queued',
      createdAt: timestamp,
    });
    // The conversation gets the trimmed user text, while the stored input above holds the longer
    // text for the agent.
    expect(conversationTimeline.listText(sessionId)).toEqual([{ role: 'user', content: 'Make it red' }]);
    // Queueing appends the message without giving a session status, so the session must stand as
    // it did before.
    expect(session().status).toBe(before);
    expect(steering.hasQueued(runId)).toBe(true);
    // Marking is a claim that succeeds once: the first call takes the input, the second finds it
    // taken and gives false.
    expect([1, 2].map(() => steering.markInjected(runId, input.id))).toEqual([true, false]);
    expect(steering.hasQueued(runId)).toBe(false);
  });

  it.each<[string, { userText?: string; agentText?: string; sessionId?: string }, string]>([
    ['no text', { userText: ' \n ' }, 'Steering instruction must contain 1–12000 characters'],
    ['a long text', { userText: 'x'.repeat(12_001) }, 'Steering instruction must contain 1–12000 characters'],
    ['a long context', { agentText: 'x'.repeat(64_001) }, 'Steering instruction context is invalid'],
    ['another conversation', { sessionId: 'other' }, 'Agent Run does not belong to the current Session'],
  ])('is refused with %s', (_name, members, problem) => {
    const { steering, startRun, sessionId, conversationTimeline } = openAgentExecution();
    const runId = startRun();
    // The default text has exactly 12000 characters, the longest that is accepted, so the rows
    // that leave userText alone get past the length check and fail for their own reason. The
    // members come last so that they replace the defaults.
    expect(() => steering.queue({ runId, sessionId, userText: 'x'.repeat(12_000), ...members })).toThrow(problem);
    // A refusal must leave no trace, neither a message in the conversation nor a queued input.
    expect(conversationTimeline.listText(sessionId)).toEqual([]);
    expect(steering.hasQueued(runId)).toBe(false);
  });

  it('is refused by a run that has ended, and by one that is no agent', () => {
    const { steering, startRun, sessionId, runCreation } = openAgentExecution();
    const queue = (runId: string) => () => steering.queue({ runId, sessionId, userText: 'Stop' });
    for (const status of ['completed', 'failed', 'cancelled'] satisfies AgentRunStatus[]) {
      expect(queue(startRun({ status }))).toThrow('This Agent Run has ended and cannot accept steering instructions');
    }
    // This run belongs to the right session, so the refusal comes from the check of its kernel and
    // not from that of the session.
    const transform = runCreation.create({ sessionId, title: 'Image transform' });
    expect(queue(transform)).toThrow('Steering instructions can be sent only to an Agent Run');
  });

  it('is taken all at once, in order, and noted for a run that goes on later', () => {
    const { steering, startRun, sessionId, runs, timestamp } = openAgentExecution();
    const runId = startRun({ messages: [{ role: 'system', content: 'Begin' }] });
    for (const userText of ['First', 'Second']) steering.queue({ runId, sessionId, userText });
    expect(steering.consumeQueued(runId)).toMatchObject([
      { content: 'First', status: 'injected', injectedAt: timestamp },
      { content: 'Second', status: 'injected', injectedAt: timestamp },
    ]);
    expect(steering.consumeQueued(runId)).toEqual([]);
    const { revision, contextJson } = runs.getContextState(runId)!;
    // Both inputs go into the context with one write, as one user message, and not with a write
    // for each.
    expect(revision).toBe(2);
    expect(JSON.parse(contextJson!).messages).toEqual([
      { role: 'system', content: 'Begin' },
      {
        role: 'user',
        content: expect.stringMatching(
          /^\[USER_STEERING\]\nFirst\n\nSecond\n\[\/USER_STEERING\]\nThis is the user's latest/,
        ),
      },
    ]);
  });

  it('is taken by a run without a context too', () => {
    const { steering, startRun, sessionId, runs } = openAgentExecution();
    const runId = startRun();
    steering.queue({ runId, sessionId, userText: 'First' });
    expect(steering.consumeQueued(runId)).toHaveLength(1);
    // Taking the input must not create a context where the run had none.
    expect(runs.getContext(runId)).toBeNull();
  });

  it('stays queued when it cannot be noted, or somebody else has taken a part', () => {
    const { steering, startRun, sessionId, runs, inputs, timestamp } = openAgentExecution();
    const runId = startRun();
    // A lone brace is no valid JSON, so the failure comes after the inputs have been marked and
    // the transaction has to undo that mark.
    runs.replaceContext(runId, '{', timestamp);
    const { id } = steering.queue({ runId, sessionId, userText: 'First' });
    expect(() => steering.consumeQueued(runId)).toThrow('context JSON is corrupted');
    const listQueued = inputs.listQueued.bind(inputs);
    // Stands in for a second executor that takes the input between the listing and the marking. It
    // works once, and inside the transaction of consumeQueued, so its mark is rolled back too and
    // the input is queued again at the end.
    vi.spyOn(inputs, 'listQueued').mockImplementationOnce((run) => {
      const queued = listQueued(run);
      inputs.markInjected(run, id, timestamp);
      return queued;
    });
    expect(() => steering.consumeQueued(runId)).toThrow('Steering instructions were consumed by another executor');
    expect(steering.hasQueued(runId)).toBe(true);
  });
});
