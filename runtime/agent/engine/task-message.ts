/*
 * Builds the text that a model gets for a task. The task stores card ids, so the cards are read
 * here, at the moment of telling, and the same cards are noted in knownCards before the prompt is
 * composed. Callers may pass longer words than the task's own message, as tellMissedTasks does
 * with later additions.
 */
import type { VevaviTargetContext } from '../../modules/vevavi-agent/vevavi-agent-context.js';
import { composePromptForRun } from '../prompt/run-prompt.js';
import type { KnownCards } from '../tools/known-cards.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { selectedVevaviReferences } from './selected-references.js';
import type { RunTask } from './unheard-task.js';

type TaskContext = Pick<PiRunContext, 'sessionId' | 'knownCards'> & {
  services: Pick<PiRunContext['services'], 'sessionSettings' | 'vevaviAgentContext'>;
};

/** The words of the user are the prompt of a draft. */
function noteTarget(knownCards: KnownCards, { nodeId, state, description }: VevaviTargetContext): void {
  if (state === 'draft') knownCards.noteRead(nodeId);
  else knownCards.noteReferences([{ nodeId, description }]);
}

/** What the model is told of a task: the words of the user, and the cards that it is about as they are by now. */
export function taskMessage(
  { sessionId, services, knownCards }: TaskContext,
  { message, about }: RunTask,
  words = message,
): string {
  if (!about) return words;
  const { sessionSettings, vevaviAgentContext } = services;
  const { selectedNodeIds = [], workspaceContext } = about;
  const agentDefinition = sessionSettings.getAgentDefinition(sessionId);
  const nodeWork = about.nodeWork && vevaviAgentContext.readNodeWork(sessionId, about.nodeWork);
  // Marks are given by position before missing cards are dropped, so the user's text still fits:
  // with the first of two cards deleted, the second remains [^2].
  const references = vevaviAgentContext.resolvePresent(sessionId, selectedVevaviReferences(selectedNodeIds));
  // Work on a card brings its own reference assets and pending executions; the selection fills in
  // only where these are absent.
  const referenceAssets = nodeWork?.referenceAssets ?? references;
  const presentIds = references.map(({ nodeId }) => nodeId);
  const pendingExecutions =
    nodeWork?.pendingExecutions ?? vevaviAgentContext.resolvePendingExecutions(sessionId, presentIds);
  knownCards.noteReferences(referenceAssets);
  if (nodeWork) noteTarget(knownCards, nodeWork.targetContext);
  return composePromptForRun(
    { selectedNodeIds: presentIds, nodeWork, referenceAssets, pendingExecutions, workspaceContext, agentDefinition },
    words,
  );
}
