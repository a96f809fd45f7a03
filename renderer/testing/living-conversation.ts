/*
 * Plays the part of an agent behind the fake desktop. A run puts the prompt into the timeline,
 * announces itself, sends its thoughts and then its answer as growing activities, and finally
 * leaves the answer in the timeline and closes the run. `session` holds the two revision counters,
 * one for the timeline and one for the runs, which every delta continues. `stopped` is the link
 * between a cancel command and the run in progress.
 */
import type { AgentActivity, AgentRun } from '../../shared/contracts/agent-execution.js';
import type { ActiveSession, AppSnapshot } from '../../shared/contracts/application.js';
import type { RuntimeCommandOf } from '../../shared/contracts/runtime-commands.js';
import { type RuntimeFailure, runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import type { TimelineMessage } from '../../shared/contracts/workspace.js';
import type { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';

/** How often the runtime tells of a growing answer, and how much of it comes at a time. */
const beatMs = 33;
/**
 * Nine letters every 33 ms are about 270 a second, so an answer of 900 letters takes a little over
 * three seconds.
 */
const lettersPerBeat = 9;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export const refusal: RuntimeFailure = {
  diagnostic: 'The model service does not answer',
  error: { category: 'network_unavailable', source: 'system' },
};

/** An agent that thinks, answers word by word, can be stopped, and fails when told to: for trying the panel by hand. */
export class LivingConversation {
  private readonly desktop: FakeAmbrelDesktop;
  private readonly answer: (prompt: string) => string;
  /**
   * Replaced as a whole at every step. Of the timeline only the revision is kept up to date here;
   * the messages themselves go out with the deltas.
   */
  private session: ActiveSession;
  private stopped = false;

  constructor(desktop: FakeAmbrelDesktop, snapshot: AppSnapshot, answer: (prompt: string) => string) {
    this.desktop = desktop;
    this.answer = answer;
    // The snapshot must have an active session, since every message and run is told under its ids.
    this.session = snapshot.activeSession!;
    desktop.answerCommand('agent.run', (command) => this.run(command as RuntimeCommandOf<'agent.run'>));
    // Words sent during a run are added to the timeline, but the answer under way does not change.
    desktop.answerCommand('agent.input', (command) => {
      this.say('user', (command as RuntimeCommandOf<'agent.input'>).content);
      return runtimeCommandCompleted('agent.input');
    });
    // Raises the flag and returns at once. The run looks at it after its current pause, so it ends
    // up to one beat later.
    desktop.answerCommand('agent.cancel', () => {
      this.stopped = true;
      return runtimeCommandCompleted('agent.cancel');
    });
  }

  private async run({ prompt }: RuntimeCommandOf<'agent.run'>) {
    await pause(120);
    // Any prompt with 'fail' in it, in capitals or not, is refused. This happens before the first
    // push, so neither the timeline nor the runs change.
    if (/fail/i.test(prompt)) throw refusal;
    // A stop left over from an earlier run must not end this one.
    this.stopped = false;
    this.say('user', prompt);
    const run = this.begin(prompt);
    // 164 letters in all, which take 19 beats or a little over 0.6 seconds.
    const thinking = 'First I look at what lies on the canvas. '.repeat(4);
    const content = this.answer(prompt);
    // Taken once, so that the live activities and the message that stays carry the same time.
    const createdAt = new Date().toISOString();
    // The id is the same at every beat, so each activity is a longer form of one entry and not a
    // new one.
    const tell = (activity: Partial<AgentActivity>) =>
      this.tell({ id: `assistant:${run.id}`, kind: 'assistant', status: 'running', createdAt, ...activity }, run.id);
    for (let length = 0; length < thinking.length && !this.stopped; length += lettersPerBeat) {
      tell({ thinking: thinking.slice(0, length), thinkingStatus: 'running' });
      await pause(beatMs);
    }
    // Declared outside the loop, because what was told is cut at this length. With 20 letters it
    // ends at 27, and the slice gives all 20. A stop during the pause after nine letters ends it
    // at 18, one step further than was last shown. A stop while thinking leaves it at 0 and the
    // answer empty.
    let length = 0;
    for (; length < content.length && !this.stopped; length += lettersPerBeat) {
      tell({ thinking, thinkingStatus: 'completed', content: content.slice(0, length) });
      await pause(beatMs);
    }
    const told = content.slice(0, length);
    // The last activity is completed even after a stop; only the run in `end` is marked as
    // cancelled.
    tell({ status: 'completed', thinking, thinkingStatus: 'completed', content: told });
    this.say('assistant', told, createdAt);
    this.end(run);
    return runtimeCommandCompleted('agent.run');
  }

  /** `activity` goes out as the runtime sends a live one. */
  tell(activity: Omit<AgentActivity, 'updatedAt'>, runId: string): void {
    const updatedAt = new Date().toISOString();
    const sessionId = this.session.id;
    this.desktop.push({ type: 'agent.activity', sessionId, runId, activity: { ...activity, runId, updatedAt } });
  }

  say(role: TimelineMessage['role'], content: string, createdAt = new Date().toISOString()): void {
    // The revision before the change also numbers the message: at revision 7 it is
    // 'message-new-7', and the delta leads from 7 to 8. Every `say` must raise the revision, or
    // two messages would share an id.
    const { id: streamId, timelineRevision: fromRevision } = this.session;
    const message = { id: `message-new-${fromRevision}`, role, kind: 'message' as const, content, createdAt };
    const toRevision = fromRevision + 1;
    this.session = { ...this.session, timelineRevision: toRevision };
    this.desktop.push({
      type: 'snapshot.delta',
      delta: {
        domain: 'conversation.timeline.delta',
        value: { streamId, fromRevision, toRevision, changes: [{ type: 'append', message }] },
      },
    });
  }

  begin(title: string): AgentRun {
    const now = new Date().toISOString();
    const run: AgentRun = {
      id: `run-new-${this.session.agentRunRevision}`,
      sessionId: this.session.id,
      kernel: 'pi',
      title,
      status: 'running',
      progress: 0,
      createdAt: now,
      updatedAt: now,
      steps: [],
    };
    // Earlier runs stay in the list, and the new one comes last.
    this.replaceRuns([...this.session.runs, run]);
    return run;
  }

  end({ id }: AgentRun): void {
    const status = this.stopped ? 'cancelled' : 'completed';
    this.replaceRuns(this.session.runs.map((run) => (run.id === id ? { ...run, status } : run)));
  }

  replaceRuns(runs: AgentRun[]): void {
    // Runs have a stream and a revision of their own, apart from the timeline. The delta carries
    // the whole list, so adding a run and ending one take the same way.
    const { id: sessionId, agentRunStreamId: streamId, agentRunRevision: fromRevision } = this.session;
    const toRevision = fromRevision + 1;
    this.session = { ...this.session, runs, agentRunRevision: toRevision };
    this.desktop.push({
      type: 'snapshot.delta',
      delta: {
        domain: 'agent.runs.delta',
        value: { sessionId, streamId, fromRevision, toRevision, changes: [{ type: 'replace', runs }] },
      },
    });
  }
}
