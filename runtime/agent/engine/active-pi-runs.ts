import type { AgentSession } from '../../../packages/agent-loop/index.js';
import { DomainError } from '../../kernel/domain-error.js';

// Which agents are at work in this process. None of it is stored: after a restart nobody is.

export interface ActivePiRun {
  runId: string;
  sessionId: string;
  vevaviId: string;
  session: AgentSession;
  /** The user can only reach an agent that is `prompting`. */
  phase: 'prompting' | 'cleanup';
  /** The cards of the calls that are under way. */
  readonly nodeIds: Set<string>;
}

export interface SettlingPiSession {
  runId: string;
  phase: 'creating' | 'prompting';
  released: Promise<void>;
}

/** The runs by their ids, while a session of the run is open. */
export const activePiRuns = new Map<string, ActivePiRun>();

/** Conversation to run. Two agents would write into one transcript. */
export const activeRunBySession = new Map<string, string>();

/** Conversations in which an agent held what could not be released, so no other may begin until the next start. */
export const quarantinedPiSessions = new Map<string, { runId: string; reason: string }>();

/** Conversations in which a run that was stopped has not let go of everything yet. */
export const settlingPiSessions = new Map<string, SettlingPiSession>();

/** The cards on which agents of this process work now, or those of some runs. */
export function activePiRunNodeIds(vevaviId: string, runIds?: ReadonlySet<string>): string[] {
  const isMeant = (run: ActivePiRun) => run.vevaviId === vevaviId && (runIds?.has(run.runId) ?? true);
  const runs = [...activePiRuns.values()].filter(isMeant);
  return [...new Set(runs.flatMap(({ nodeIds }) => [...nodeIds]))].sort();
}

/** Resolves when another run can begin in the conversation, as far as a run that was stopped is in its way. */
export async function piSessionReleased(sessionId: string): Promise<void> {
  await settlingPiSessions.get(sessionId)?.released;
}

/** Pages tell the user by this code what to do. */
export const conversationTaskActive = () =>
  new DomainError('conversation_task_active', 'A task is already running in the current conversation');
