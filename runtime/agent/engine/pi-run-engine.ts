import { existsSync } from 'node:fs';
import type { SessionMusicPackage } from '../../components/session-music-package.js';
import type { AgentRunCoordinator } from '../../modules/agent-execution/application/agent-run-coordinator.js';
import { isActiveAgentStatus } from '../../modules/agent-execution/domain/agent-run.js';
import { hideTranscriptTokens } from '../../modules/conversation/reconcile-project-transcripts.js';
import {
  reconcileSessionTranscriptFile,
  resolvePiSessionTranscript,
} from '../../modules/conversation/session-storage.js';
import { isRuntimeStopped } from '../../modules/durable-task/runtime-stopped.js';
import { KnownCards } from '../tools/known-cards.js';
import type { PiRun, PiRunContext, PiRunServices } from '../tools/pi-run-context.js';
import type { ModelOffer } from './choose-model.js';
import { inTurn } from './conversation-turns.js';
import type { PiRunOutcome } from './pi-run-segment.js';
import { noteOwnTranscript } from './tell-brought-conversation.js';

/** Runs an operation as the one live execution of a run, with a signal that stops it. */
export type WithRunController = AgentRunCoordinator['run'];

/** What it takes to let agents work, the same for every run. */
export interface PiRunEngine {
  run: PiRunServices;
  offer: ModelOffer;
  withRunController: WithRunController;
  publishState(sessionId: string): void;
  musicPackageForSession(sessionId: string): SessionMusicPackage;
}

export function createRunContext(
  { run: services, offer, publishState, musicPackageForSession }: PiRunEngine,
  run: Omit<PiRun, 'notifySnapshot' | 'musicPackage' | 'models' | 'knownCards'>,
): PiRunContext {
  const { sessionId } = run;
  return {
    ...services,
    ...run,
    begunAt: new Date().toISOString(),
    models: offer.providers.tovin.models,
    musicPackage: musicPackageForSession(sessionId),
    knownCards: new KnownCards(services.services, run.vevaviId),
    notifySnapshot: () => publishState(sessionId),
  };
}

/** Lets the agent work, and afterwards brings in line what is stored of the run. */
export async function letAgentWork(
  context: PiRunContext,
  work: (context: PiRunContext) => Promise<PiRunOutcome>,
): Promise<PiRunOutcome> {
  const { runId, services } = context;
  try {
    const outcome = (await inTurn(context, () => work(context))) ?? 'cancelled';
    // Its time was up. Nobody works on it any more, and the user can let it go on.
    if (outcome === 'cancelled' && !isLeftToNextStart(context) && services.agentRuns.getStatus(runId) === 'running') {
      services.agentRunUpdates.update(runId, { status: 'queued' });
    }
    return outcome;
  } finally {
    if (!isLeftToNextStart(context)) recordTranscript(context);
  }
}

/** The runtime stops: what the record says of the run is true, and the next start takes it up. */
export function isLeftToNextStart({ signal }: Pick<PiRunContext, 'signal'>): boolean {
  return isRuntimeStopped(signal?.reason);
}

/** What the agent has done counts, even if the package of its project is behind for a while. */
function recordTranscript({ runId, sessionId, services, agentDataRoot, knownCards }: PiRunContext): void {
  try {
    knownCards.keep();
    const { transcriptPath } = resolvePiSessionTranscript(services.sessionTranscripts, agentDataRoot, sessionId);
    const status = services.agentRuns.getStatus(runId);
    const hasEnded = status !== undefined && !isActiveAgentStatus(status);
    if (hasEnded && existsSync(transcriptPath)) hideTranscriptTokens(transcriptPath);
    const { contentHash } = reconcileSessionTranscriptFile(services.sessionTranscripts, agentDataRoot, sessionId);
    noteOwnTranscript({ sessionId, services }, contentHash);
    services.projectPackageSchedule.persistProjectPackage(services.projectWorkspaceQueries.get(sessionId).id);
  } catch (error) {
    console.error('[Agent Runtime] The transcript of a run is not recorded with its project yet', error);
  }
}
