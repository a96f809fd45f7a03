import { completeAnsweredRun } from './complete-answered-run.js';
import type { EnsureSessionModel } from './ensure-session-model.js';
import { resumeQueuedAgent } from './execute-pi-prompt.js';
import { createRunContext, letAgentWork, type PiRunEngine } from './pi-run-engine.js';
import type { PiRunOutcome } from './pi-run-segment.js';

export type ResumePiRun = (sessionId: string, runId: string, signal: AbortSignal) => Promise<PiRunOutcome>;

/** Lets the agent go on with a run that waits, with what the conversation is set to now. */
export function createResumePiRun(engine: PiRunEngine, ensureSessionModel: EnsureSessionModel): ResumePiRun {
  const { services } = engine.run;
  return async (sessionId, runId, signal) => {
    const modelId = ensureSessionModel(sessionId);
    const thinkingLevel = services.sessions.findNavigationRecord(sessionId)?.thinkingLevel;
    const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
    const context = createRunContext(engine, { runId, sessionId, vevaviId, modelId, thinkingLevel, signal });
    return letAgentWork(context, async () => (completeAnsweredRun(context) ? 'completed' : resumeQueuedAgent(context)));
  };
}
