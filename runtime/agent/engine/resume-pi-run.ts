/*
 * Picks up a waiting run again: it settles the session's model, gathers ids, model, thinking level
 * and signal into a run context, and hands that to the engine. A run whose answer already
 * completes it ends there; otherwise the queued agent goes on. Card work is looked up from the
 * store on each resume, so relations changed while the run waited are taken into account.
 */
import { vevaviSelectionFootnoteToken } from '../../../shared/vevavi/vevavi-reference.js';
import type { Services } from '../../store/store-services.js';
import type { PiRun } from '../tools/pi-run-context.js';
import { completeAnsweredRun } from './complete-answered-run.js';
import type { EnsureSessionModel } from './ensure-session-model.js';
import { resumeQueuedAgent } from './execute-pi-prompt.js';
import { createRunContext, letAgentWork, type PiRunEngine } from './pi-run-engine.js';
import type { PiRunOutcome } from './pi-run-segment.js';
import { tellOfSubstitute } from './substitute-model.js';

export type ResumePiRun = (sessionId: string, runId: string, signal: AbortSignal) => Promise<PiRunOutcome>;

/** Lets the agent go on with a run that waits, with what the conversation is set to now. */
export function createResumePiRun(engine: PiRunEngine, ensureSessionModel: EnsureSessionModel): ResumePiRun {
  const { services } = engine.run;
  return async (sessionId, runId, signal) => {
    const { modelId, thinkingLevel } = ensureSessionModel(sessionId);
    // The stored choice may differ from the model just ensured. The run uses the ensured one, and
    // the conversation is told of the difference.
    const wanted = services.sessions.findNavigationRecord(sessionId)?.modelId;
    if (wanted && wanted !== modelId) {
      tellOfSubstitute({ services, offer: engine.offer }, sessionId, { wanted, used: modelId });
    }
    const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
    const nodeWork = findNodeWork(services, vevaviId, runId);
    const run = { runId, sessionId, vevaviId, modelId, thinkingLevel, signal };
    // Without card work the key is left out altogether.
    const context = createRunContext(engine, { ...run, ...(nodeWork && { nodeWork }) });
    // The order matters: the agent is resumed only when completeAnsweredRun reports that nothing
    // was completed.
    return letAgentWork(context, async () => (completeAnsweredRun(context) ? 'completed' : resumeQueuedAgent(context)));
  };
}

/** The card for which the run works, if any, with all that leads to it. */
function findNodeWork(
  { agentRunReads, vevaviDocuments }: Services<'agentRunReads' | 'vevaviDocuments'>,
  vevaviId: string,
  runId: string,
): PiRun['nodeWork'] {
  const targetNodeId = agentRunReads.get(runId)?.vevaviNodeId;
  if (targetNodeId === undefined) return undefined;
  // Relations that leave the card are dropped, so the sources that remain are what leads to it.
  const incoming = vevaviDocuments
    .listNodeRelations(vevaviId, targetNodeId)
    .filter(({ target }) => target === targetNodeId);
  return {
    targetNodeId,
    references: incoming.map(({ source: nodeId }, index) => ({ token: vevaviSelectionFootnoteToken(index), nodeId })),
  };
}
