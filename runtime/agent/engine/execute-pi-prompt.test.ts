/*
 * Drives whole agent runs against a real store with scripted replies, and checks what the model
 * hears, what the user sees and what the database keeps. A test usually makes a context, which
 * creates a run, and hands runAgent a function that opens a session; each reply in it can act in
 * the middle of the run, for instance by sending input or asking for approval. Restarts are played
 * by setting the run to queued and calling resumeQueuedAgent. A few tests start one step earlier,
 * with createExecutePiRun and an engine that has just the parts they need.
 */
import { describe, expect, it, vi } from 'vitest';
import type { GatewayFailure } from '../../gateway/gateway-call-policy.js';
import type { DurableActivityInput } from '../../modules/agent-execution/application/agent-activity-event-service.js';
import { type ApprovalRequestInput, PiApprovalService } from '../approvals/pi-approval-service.js';
import { withAutomaticMode } from '../prompt/run-prompt.js';
import { runApproved } from '../tools/approved-call.js';
import { currentRunGenerationExecutionMode } from '../tools/generation-execution-policy.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { answer } from '../transcripts/transcript-fixture.js';
import { resumeQueuedAgent, runAgent } from './execute-pi-prompt.js';
import { createExecutePiRun } from './execute-pi-run.js';
import { publishGatewayTransition } from './pi-lifecycle-activity.js';
import type { PiRunEngine } from './pi-run-engine.js';
import { openPiRuns, type Reply } from './pi-run-fixture.js';
import { PiSessionCleanupError } from './pi-session-cleanup.js';
import { keepUnheardTask, type RunTask } from './unheard-task.js';

/**
 * A reply that ignores what it is told and gives this text.
 */
const words = (text: string) => () => text;

describe('what the user writes while the agent works', () => {
  it('reaches it in one piece after its answer, and the run ends with the next one', async () => {
    const { createContext, answering, heard, run, input } = openPiRuns();
    const context = createContext();
    // Both texts arrive while the first reply is still being made, so they have to wait for its
    // end and then go out together.
    const interrupted = () => {
      input(context.runId, 'Make it red');
      input(context.runId, 'And large');
      return 'A cat';
    };
    await expect(runAgent(context, answering(interrupted, words('A red cat')))).resolves.toBe('completed');
    // The second prompt that was heard: one steering block, with a blank line between the two
    // texts.
    expect(heard()[1]).toMatch(
      /^\[USER_STEERING\]\nMake it red\n\nAnd large\n\[\/USER_STEERING\]\nThese are the user's/,
    );
    expect(run(context.runId)).toMatchObject({ status: 'completed' });
  });

  it('is taken up by another session when the last one is being closed', async () => {
    const { createContext, answering, sessions, heard, input, services, sessionId } = openPiRuns();
    const context = createContext();
    const open = answering(words('A cat'), words('A red cat'));
    // Writes only at the first close. The second session is closed too, and input at that point
    // would call for a third answer that no reply provides.
    const close = vi.fn(async () => {
      if (close.mock.calls.length === 1) input(context.runId, 'Make it red');
    });
    await runAgent(context, (opened) => open(opened, { browser: { close } }));
    // The first session was already closing when the text came, so a second one had to be opened
    // for it.
    expect(sessions).toHaveLength(2);
    expect(heard()[1]).toContain(
      "Make it red\n[/USER_STEERING]\nThese are the user's latest instructions added before",
    );
    const messages = services.conversationTimeline.listText(sessionId).map(({ content }) => content);
    // The first answer is not among the texts, because the run went on after it. Only the last one
    // is kept as its message.
    expect(messages).toEqual(['Make it red', 'A red cat']);
  });

  it('waits for a session that can be opened and can write it down', async () => {
    const { createContext, answering, heard, input, services } = openPiRuns();
    const context = createContext();
    const { runId } = context;
    // Fails before there is any session.
    const offline = async () => Promise.reject(new Error('The gateway cannot be reached'));
    await expect(runAgent(context, offline)).rejects.toThrow('The gateway cannot be reached');
    // Opens a session, but its prompt throws at once, so nothing reaches the model and no replies
    // are needed.
    const fullDisk = async (opened: typeof context) => {
      const pi = await answering()(opened);
      pi.session.prompt = () => {
        throw new Error('The disk is full');
      };
      return pi;
    };
    input(runId, 'Make it red');
    // The first two attempts fail and their errors are swallowed, so that the third finds whatever
    // they have left. It must still have both the task and the later input.
    for (const open of [offline, fullDisk, answering(words('A red cat'))]) {
      // A failed attempt changes the status, so the run is queued again before each one.
      services.agentRunUpdates.update(runId, { status: 'queued' });
      await resumeQueuedAgent(context, open).catch(() => {});
    }
    // Nor has the task itself been forgotten, which the model had never heard of.
    expect(heard()).toEqual([expect.stringMatching(/^Draw a cat/)]);
    expect(services.agentRuns.getStatus(runId)).toBe('completed');
  });
});

it('generates as the user says meanwhile, whatever cards say', async () => {
  const { createContext, answering, input } = openPiRuns();
  const context = createContext();
  const modes: unknown[] = [];
  // Caught when the session opens. The same object is then read while input comes in.
  let policy: PiRunContext['generationExecutionPolicy'];
  const write = () => {
    // Has the very words that would switch the mode, but inside the markers of a card, where they
    // are not the user's.
    const card =
      '[AMBREL_VEVAVI_SELECTION_UPDATE]\n{"description":"Generate automatically"}\n[/AMBREL_VEVAVI_SELECTION_UPDATE]';
    const texts = [`Make it red\n\n${card}`, 'Generate automatically', 'And large', 'Wait, ask me first'];
    for (const text of [...texts, 'Use the manual mode', withAutomaticMode('Not red, I beg you')]) {
      input(context.runId, text);
      // Read straight after the input: the mode changes when the user writes, not when the model
      // hears of it.
      modes.push(policy?.explicitMode);
    }
    return 'A cat';
  };
  const open = answering(write, words('A red cat'));
  await runAgent(context, (opened) => {
    policy = opened.generationExecutionPolicy;
    return open(opened);
  });
  // In order: the words in the card do nothing, the user's own switch to automatic, a text without
  // a word on it keeps that, a wish to be asked clears it, manual is set, and the mode of the
  // dialog counts whatever its text says.
  expect(modes).toEqual([undefined, 'automatic', 'automatic', undefined, 'manual', 'automatic']);
});

it('generates by itself only from the cards of a dialog that was started during a task', async () => {
  const { createContext, answering, input } = openPiRuns();
  const context = createContext();
  const seen: unknown[] = [];
  let policy: PiRunContext['generationExecutionPolicy'];
  const write = () => {
    // The second text comes from a dialog with two cards, so its automatic mode holds for these
    // two alone.
    for (const text of ['Use the manual mode', withAutomaticMode('No hat', ['photo', 'mask']), 'Red', 'Wait, ask me']) {
      input(context.runId, text);
      const opened = { ...context, generationExecutionPolicy: policy };
      // Three questions after each text: for both cards of the dialog, for a mix with a card from
      // elsewhere, and for no card at all.
      seen.push(
        [['photo', 'mask'], ['photo', 'other'], []].map((ids) => currentRunGenerationExecutionMode(opened, ids)),
      );
    }
    return 'A cat';
  };
  const open = answering(write, words('A red cat'));
  await runAgent(context, (opened) => {
    policy = opened.generationExecutionPolicy;
    return open(opened);
  });
  const manual = ['manual', 'manual', 'manual'];
  // One card from elsewhere is enough to fall back to the manual mode that was set before, and so
  // is an empty list. The plain text Red leaves all this as it is.
  const ofDialog = ['automatic', 'manual', 'manual'];
  // The wish to be asked clears the manual mode and the dialog's cards alike, so no mode is left
  // for any of the three.
  expect(seen).toEqual([manual, ofDialog, ofDialog, [undefined, undefined, undefined]]);
});

// The mode can come from the user's words or from the task's own field. In the second case the
// text says nothing about it, so the field alone must be enough.
it.each<Partial<RunTask>>([
  { userText: 'A cat, generate automatically' },
  { userText: 'A cat. Not red, I beg you', generationMode: 'automatic' },
])('generates as the user said in this run, also after a restart, and tells the model so: %j', async (said) => {
  const { createContext, answering, services, heard, input } = openPiRuns();
  const context = createContext();
  const { runId } = context;
  // Stored with the run rather than handed over in memory, which is what lets the resumed run know
  // of it.
  keepUnheardTask(runId, { userText: '', message: 'A cat', ...said }, services);
  const modes: unknown[] = [];
  const interrupted = () => answer([], { stopReason: 'error', errorMessage: 'Offline' });
  const open = answering(interrupted, words('A cat'));
  const watched = (opened: PiRunContext) => {
    const policy = opened.generationExecutionPolicy!;
    // Closing the browser comes at the end of each session, also of one that failed, so it serves
    // as the moment to note the mode.
    return open(opened, { browser: { close: async () => void modes.push(policy.explicitMode) } });
  };
  await expect(runAgent(context, watched)).rejects.toThrow('Offline');
  services.agentRunUpdates.update(runId, { status: 'queued' });
  // Comes while the run is queued and has no session. It must still withdraw the automatic mode
  // before the agent goes on.
  input(runId, 'But ask me before you go on');
  await resumeQueuedAgent(context, watched);
  expect(modes).toEqual(['automatic', undefined]);
  // What the model was told has to agree with the policy: automatic at first, none after the user
  // wished to be asked.
  expect(heard().map((text) => /stated by the user: (\w+)/.exec(text)?.[1])).toEqual(['automatic', 'none']);
});

it('is told its task although the application was killed as soon as the run stood in the database', async () => {
  const { services, database, sessionId, createContext, answering, heard } = openPiRuns();
  const engine = {
    run: { services },
    offer: { credentials: { tovinModel: 'hy3' }, providers: { tovin: { models: [] } } },
    // The first call after the run has been stored. Throwing here ends the process's work on it
    // before any agent has started.
    publishState: () => {
      throw new Error('Killed');
    },
  };
  const execute = createExecutePiRun(engine as unknown as PiRunEngine);
  await expect(execute({ sessionId, prompt: 'Draw a cat' })).rejects.toThrow('Killed');
  // The call has thrown and so gave no id; the table holds this one run.
  const runId = database.prepare<[], string>('SELECT id FROM agent_runs').pluck().get()!;
  services.agentRunUpdates.update(runId, { status: 'queued' });
  // The context names the run but carries no prompt of this test, so the text heard below can only
  // come from the database.
  await resumeQueuedAgent(createContext({ runId }), answering(words('A cat')));
  expect(heard()).toEqual([expect.stringMatching(/^Draw a cat/)]);
});

it('shows the conversation of a run when the run begins and when it has ended', async () => {
  const { services, sessionId } = openPiRuns();
  const shown: unknown[] = [];
  const engine = {
    run: { services },
    offer: { credentials: { tovinModel: 'hy3' }, providers: { tovin: { models: [] } } },
    // Takes the place of the agent's work: the run is completed at once.
    withRunController: async (runId: string) => services.agentRunUpdates.update(runId, { status: 'completed' }),
    // The status is read inside the callback, because a look afterwards would show completed for
    // both calls.
    publishState: (id: string) => shown.push([id, services.activeSessionQueries.read(id).runs[0]?.status]),
  };
  await createExecutePiRun(engine as unknown as PiRunEngine)({ sessionId, prompt: 'Draw a cat' });
  expect(shown).toEqual([
    [sessionId, 'running'],
    [sessionId, 'completed'],
  ]);
});

it('leaves a conversation its model while the catalog misses it, and says once who answers instead', async () => {
  const { services, database, sessionId } = openPiRuns();
  // The conversation's own model, set below, is missing here, so hy3 has to answer.
  const models = [{ id: 'hy3', label: 'HY3', protocol: 'openai' }];
  const engine = {
    run: { services },
    offer: { credentials: { tovinModel: 'hy3' }, providers: { tovin: { models } } },
    withRunController: async (runId: string) => services.agentRunUpdates.update(runId, { status: 'completed' }),
    publishState: () => {},
  };
  const execute = createExecutePiRun(engine as unknown as PiRunEngine);
  services.sessionSettings.setModel(sessionId, 'kimi-k3', 'high');
  // Pages name the model that they show, which is the other one.
  for (const prompt of ['Draw a cat', 'And a dog']) await execute({ sessionId, prompt, modelId: 'hy3' });
  // Both model and level survive two runs with the other model, so the conversation can return to
  // them once the catalog has the model again.
  expect(services.sessions.findNavigationRecord(sessionId)).toMatchObject({
    modelId: 'kimi-k3',
    thinkingLevel: 'high',
  });
  // In the order of insertion. The notice comes once, after the first prompt, and the second run
  // does not repeat it.
  const said = database.prepare<[], string>('SELECT content FROM messages ORDER BY rowid').pluck().all();
  expect(said).toEqual(['Draw a cat', expect.stringMatching(/^Kimi K3 is not available.* HY3 answers/), 'And a dog']);
});

/**
 * A complete question except for the run, the conversation and the signal, which each test adds.
 * With satisfies, the fields are checked while the literal types stay narrow.
 */
const readQuestion = {
  toolCallId: 'call',
  modelToolName: 'read',
  executionOwner: 'tool_loop',
  capability: 'system.file.read.external',
  input: { path: '/a' },
  title: 'Read?',
  summary: 'Reads a file',
  riskClass: 'R4',
  allowedDecisions: ['deny', 'allow_once'],
} satisfies Partial<ApprovalRequestInput>;

it('shows a question as open although the time of the run is over', async () => {
  const { createContext, answering, services, sessionId, run } = openPiRuns();
  const approvalRuntime = new PiApprovalService({ services, publishState: () => {} });
  const deadline = new AbortController();
  const notify = vi.fn();
  const context = createContext({ approvalRuntime, signal: deadline.signal, notify });
  const { runId: agentRunId } = context;
  const call = { toolCallId: 'call', toolName: 'read' };
  // Settled from inside the reply, since the end of the run itself is not awaited in this test.
  const hasGivenUp = new Promise<void>((resolve) => {
    const ask: Reply = async (_text, session) => {
      session.emit({ type: 'tool_execution_start', ...call, args: {} });
      const asked = approvalRuntime.request({ ...readQuestion, agentRunId, sessionId, signal: deadline.signal });
      // The question must be stored before the time runs out; an earlier abort would leave nothing
      // to show as open.
      await vi.waitUntil(() => run(agentRunId).approval);
      deadline.abort(new Error('Six hours are over'));
      await expect(asked).rejects.toThrow('Approval wait was cancelled');
      session.emit({ type: 'tool_execution_end', ...call, result: { content: [] }, isError: true });
      resolve();
    };
    void runAgent(context, answering(ask));
  });
  await hasGivenUp;
  // The wait was given up, but the user has not decided, so the run still waits for an approval.
  expect(run(agentRunId).status).toBe('waiting_approval');
  // The tool has ended with an error, yet no failed activity follows the running one: to the user,
  // the call is still open.
  expect(notify.mock.calls.map(([{ activity }]) => activity.status)).toEqual(['running']);
});

it('lets undo take back what came after an answer before what the user had done until then', async () => {
  const { createContext, answering, run, services, sessionId, vevaviId } = openPiRuns();
  const approvalRuntime = new PiApprovalService({ services, publishState: () => {} });
  const context = createContext({ approvalRuntime, begunAt: new Date().toISOString() });
  const { runId: agentRunId } = context;
  const titles = () => services.vevaviDocuments.listActiveDocumentNodes(vevaviId).map(({ data }) => data.title);
  // Called directly, this is the user's own change; inside asAgent, it belongs to the agent's
  // work.
  const write = (title: string) =>
    services.vevaviNodeCreations.addNode({ sessionOrVevaviId: vevaviId, kind: 'instruction', data: { title } });
  // Times are kept in milliseconds, so two of them are enough to tell one step from the next.
  const nextMoment = () => new Promise((resolve) => setTimeout(resolve, 2));
  await runAgent(context, (opened) =>
    answering(async () => {
      // The beginning is read from the context at each call, so a later one that is set after an
      // approval is used for the work that follows.
      const work = (title: string) => services.vevaviRevisions.asAgent(() => write(title), opened.begunAt);
      const ask = async (toolCallId: string, meanwhile = () => {}) => {
        await nextMoment();
        const asked = opened.approvalRuntime.request({ ...readQuestion, agentRunId, sessionId, toolCallId });
        await vi.waitUntil(() => run(agentRunId).approval);
        // The user acts here while the question is open, between two pieces of the agent's work.
        meanwhile();
        await nextMoment();
        // The answer has to name the approval and the revision as they are stored at this moment.
        const { id: approvalId, revision: expectedRevision } = run(agentRunId).approval!;
        const decision = 'allow_once';
        approvalRuntime.respond({ sessionId, runId: agentRunId, approvalId, expectedRevision, decision });
        await runApproved(opened, await asked, { run: () => 'Done' });
      };
      work('Sketch');
      await ask('first', () => write('Note'));
      work('Board');
      await ask('second');
      work('Idea');
      return 'Done';
    })(opened),
  );
  expect(titles()).toEqual(['Sketch', 'Note', 'Board', 'Idea']);
  const left = [1, 2, 3].map(() => {
    services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
    return titles();
  });
  // The first undo takes Board and Idea together, since the user did nothing during the second
  // question. The next one takes the user's Note, and the last one Sketch, which came before it.
  expect(left).toEqual([['Sketch', 'Note'], ['Sketch'], []]);
});

// The second value is the expected status of the step, not of the run, which completes in both
// cases.
it.each([
  ['allow_once', 'completed'],
  ['deny', 'cancelled'],
] as const)(
  'completes a run although the database was locked when the outcome of a call came: %s',
  async (decision, end) => {
    const { createContext, answering, run, services, sessionId } = openPiRuns();
    const approvalRuntime = new PiApprovalService({ services, publishState: () => {} });
    const context = createContext({ approvalRuntime });
    const { runId } = context;
    vi.spyOn(console, 'error').mockReturnValue();
    const callTool = async () => {
      const asked = approvalRuntime.request({ ...readQuestion, agentRunId: runId, sessionId });
      // Gives the request time to be stored, as its id is read on the next line.
      await new Promise((resolve) => setImmediate(resolve));
      const { id: approvalId, revision: expectedRevision } = run(runId).approval!;
      approvalRuntime.respond({ sessionId, runId, approvalId, expectedRevision, decision });
      // Put in place after the decision, so the update that fails is the first one after it. Only
      // that one throws; later updates reach the database again.
      vi.spyOn(services.agentRunUpdates, 'update').mockImplementationOnce(() => {
        throw new Error('database is locked');
      });
      const called = asked.then((allowed) => runApproved(context, allowed, { run: () => 'The whole file' }));
      // A lost update must not change the outcome: a refusal still rejects, and an allowed call
      // still gives its result.
      if (decision === 'deny') await expect(called).rejects.toThrow('The user declined the operation');
      else await expect(called).resolves.toBe('The whole file');
      return 'Done';
    };
    await expect(runAgent(context, answering(callTool))).resolves.toBe('completed');
    expect(run(runId)).toMatchObject({ status: 'completed', steps: [{ status: end }] });
  },
);

describe('an answer', () => {
  it('without a word gives the model one more chance, without its tools', async () => {
    const { createContext, answering, sessions, services } = openPiRuns();
    // Nothing but the marker for the title, so no word is left for the user once that is taken
    // out.
    const titleOnly = words('<!--AMBREL_SESSION_TITLE: A cat-->');
    await expect(runAgent(createContext(), answering(titleOnly, words('A cat')))).resolves.toBe('completed');
    // Two prompts in one session: the first with the tool look, the second with none, which leaves
    // the model only words to answer with.
    expect(sessions[0]!.heard.map(({ toolNames }) => toolNames)).toEqual([['look'], []]);
    // The tools are back after the second attempt.
    expect(sessions[0]!.activeToolNames()).toEqual(['look']);

    const context = createContext();
    // An empty text and a single space are both no answer. After the second one there is no third
    // attempt.
    const silent = runAgent(context, answering(words(''), words(' ')));
    await expect(silent).rejects.toMatchObject({ code: 'agent_answer_empty' });
    // The error is passed on and the status is left as it was.
    expect(services.agentRuns.getStatus(context.runId)).toBe('running');
  });

  it('names the conversation once', async () => {
    const { createContext, answering, heard, services, sessionId } = openPiRuns();
    services.sessionSettings.prepareTitle(sessionId, 'Draw a cat');
    const named = (title: string) => words(`Done\n<!--AMBREL_SESSION_TITLE: ${title}-->`);
    for (const title of ['The red cat', 'The blue cat']) await runAgent(createContext(), answering(named(title)));
    // Only the first run asks for a title. The second answer brings one all the same, and it is
    // not taken.
    expect(heard().map((text) => text.includes('AMBREL_SESSION_TITLE_REQUEST'))).toEqual([true, false]);
    expect(services.activeSessionQueries.read(sessionId).title).toBe('The red cat');
  });

  it('that failed ends the run with its reason', async () => {
    // The model's failure arrives as an ordinary reply, not as an exception, and still has to
    // reject the run with its message.
    const { createContext, answering } = openPiRuns();
    const failed = () => answer([], { stopReason: 'error', errorMessage: 'No power points left' });
    await expect(runAgent(createContext(), answering(failed))).rejects.toThrow('No power points left');
  });
});

describe('what a conversation keeps of a run', () => {
  // The category is attached to the answer itself, next to a message that gives only the HTTP
  // status.
  const noPower = () => {
    const ambrelFailure = { category: 'quota_exhausted' };
    return { ...answer([], { stopReason: 'error', errorMessage: 'HTTP 402' }), ambrelFailure };
  };

  /** Opens a workspace with activities that are stored, as the running application has them. */
  function openStored() {
    const runs = openPiRuns();
    const { services, sessionId } = runs;
    const publishLifecycleActivity = (activity: DurableActivityInput) =>
      void services.agentActivityEvents.record(activity);
    return {
      ...runs,
      createContext: (changes: Partial<PiRunContext> = {}) =>
        runs.createContext({ publishLifecycleActivity, ...changes }),
      // Reduces each activity to its status and the category of its error or, without an error,
      // the kind of its lifecycle.
      kept: () =>
        services.agentActivityEvents
          .projectSession(sessionId)
          .activities.map(({ status, error, lifecycle }) => [status, error?.category ?? lifecycle?.kind]),
    };
  }
  // Reports a second attempt just as the stream of an open session does, through
  // publishGatewayTransition.
  const askAgain = (context: PiRunContext) =>
    publishGatewayTransition(context, { kind: 'retry', attempt: 2, delayMs: 1, failure: {} as GatewayFailure });

  it('is why it has failed', async () => {
    const { createContext, answering, kept } = openStored();
    await expect(runAgent(createContext(), answering(noPower))).rejects.toThrow('HTTP 402');
    // Fails while the session is being opened, so there is no answer that could carry a category.
    const signedOut = async () => Promise.reject(new Error('Authentication required'));
    await expect(runAgent(createContext(), signedOut)).rejects.toThrow('Authentication required');
    expect(kept()).toEqual([
      ['failed', 'quota_exhausted'],
      ['failed', 'auth_required'],
    ]);
  });

  it('is never that the model is being asked again', async () => {
    const { createContext, answering, kept, services } = openStored();
    // Three runs are told that the model is asked again, and each ends in its own way: answered,
    // stopped by the user, and killed.
    const answered = createContext();
    askAgain(answered);
    await runAgent(answered, answering(words('A cat')));
    const stopped = createContext();
    const stop = () => {
      askAgain(stopped);
      services.agentRunUpdates.update(stopped.runId, { status: 'cancelled' });
      return '';
    };
    await runAgent(stopped, answering(stop));
    // Never started, so nothing closes its retry, which still counts as running until the recovery
    // below.
    const killed = createContext();
    askAgain(killed);
    expect(kept().at(-1)).toEqual(['running', 'gateway.retry']);
    const detail = services.conversationCopy('recovery.piWaitingAfterRestart');
    services.agentRunUpdates.update(killed.runId, { status: 'queued', detail });
    services.agentActivityEvents.recordStartupRecoveryActivities();
    // One row for each retry, none of them still running: completed by the answer, cancelled by
    // the user, and failed through the restart. The fourth was not there before the recovery and
    // has neither an error nor a lifecycle.
    expect(kept()).toEqual([
      ['completed', 'autoRetry.completed'],
      ['failed', 'cancelled'],
      ['failed', 'network_unavailable'],
      ['completed', undefined],
    ]);
  });
});

it('stops an agent that goes round in circles, and says why', async () => {
  const { createContext, answering, activities, sessions } = openPiRuns();
  // Begins two turns and then never answers, so nothing but the limit can end this run.
  const endless: Reply = (_, session) => {
    for (let turn = 0; turn < 2; turn += 1) session.emit({ type: 'turn_start' });
    return new Promise(() => {});
  };
  const running = runAgent(createContext({ runBudgetLimits: { maxTurns: 2 } }), answering(endless));
  await expect(running).rejects.toThrow('Agent execution exceeded the 2-turn limit');
  const content = expect.stringContaining('2-turn limit');
  expect(activities).toMatchObject([{ status: 'failed', content, error: { detail: { code: 'agent_possible_loop' } } }]);
  // Rejecting is not enough; the session itself must be told to stop, as its reply would go on
  // forever.
  expect(sessions[0]!.abort).toHaveBeenCalled();
});

describe('a conversation', () => {
  it('has one agent at a time, and a stopped one must have let go of it', async () => {
    const { createContext, answering, anotherConversation } = openPiRuns();
    const controller = new AbortController();
    const open = answering(words('one'), words('two'));
    let finish = () => {};
    // Holds the opening back until finish is called, which keeps the conversation occupied even
    // after a stop.
    const slow = async (...opened: Parameters<typeof open>) => {
      await new Promise<void>((resolve) => {
        finish = resolve;
      });
      return open(...opened);
    };
    const first = runAgent(createContext({ signal: controller.signal }), slow);
    await expect(runAgent(createContext(), open)).rejects.toThrow('A task is already running');
    await expect(runAgent(createContext({ sessionId: anotherConversation() }), open)).resolves.toBe('completed');

    controller.abort();
    // The stopped run ends for its caller at once, although its opening still hangs.
    await expect(first).resolves.toBe('cancelled');
    // Refused with another reason than before: no task is running, but the stopped agent has not
    // let go yet.
    await expect(runAgent(createContext(), open)).rejects.toThrow('still cleaning up resources');
    finish();
    // Letting go takes a few more steps after finish, so new runs are tried until one is accepted.
    await vi.waitFor(async () => expect(await runAgent(createContext(), open)).toBe('completed'));
  });

  it('is isolated when an agent does not let go of it', async () => {
    const { createContext, answering, sessions, run, anotherConversation } = openPiRuns();
    const open = answering(words('one'), words('two'));
    const stuck = async (...opened: Parameters<typeof open>) => {
      const pi = await open(...opened);
      // Set after the opening, since the session does not exist before. From here on, it cannot be
      // disposed of.
      sessions[0]!.dispose.mockRejectedValue(new Error('stuck'));
      return pi;
    };
    const [first, second] = [createContext(), createContext()];
    await expect(runAgent(first, stuck)).rejects.toThrow(PiSessionCleanupError);
    await expect(runAgent(second, open)).rejects.toThrow('Restart Ambrel before continuing');
    expect(run(first.runId)).toMatchObject({ status: 'failed' });
    // The second run never gets an agent, and it is still marked as failed with a reason instead
    // of being left open.
    expect(run(second.runId)).toMatchObject({ status: 'failed', detail: expect.stringContaining('was rejected') });
    // The block holds for the one conversation; others go on in the same process.
    await expect(runAgent(createContext({ sessionId: anotherConversation() }), open)).resolves.toBe('completed');
  });
});
