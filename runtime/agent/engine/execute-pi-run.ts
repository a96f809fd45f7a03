import { cutText } from '../../../platform/file-names.js';
import type { VevaviNodeWork } from '../../../shared/contracts/agent-commands.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import { withoutFileEnding } from '../../../shared/files/without-file-ending.js';
import { messageOf } from '../../../shared/values/message-of.js';
import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';
import { onceThereIsRoom } from '../../kernel/once-there-is-room.js';
import { agentRunProjectsToConversation } from '../../modules/agent-execution/domain/agent-run.js';
import { validateAgentRunContext } from '../prompt/agent-definition-runtime.js';
import type { AgentWorkspaceContext } from '../prompt/run-prompt.js';
import type { PiRun, PiRunContext } from '../tools/pi-run-context.js';
import { chooseModel } from './choose-model.js';
import { requireNoConversationTask } from './conversation-turns.js';
import { runAgent } from './execute-pi-prompt.js';
import { createRunContext, isLeftToNextStart, letAgentWork, type PiRunEngine } from './pi-run-engine.js';
import { PiSessionCleanupError } from './pi-session-cleanup.js';
import { messageReferences, selectedVevaviReferences } from './selected-references.js';
import { isSubstitute, tellOfSubstitute } from './substitute-model.js';
import { keepUnheardTask, type RunTask } from './unheard-task.js';

export type { WithRunController } from './pi-run-engine.js';
export { selectedVevaviReferences } from './selected-references.js';

export interface PiRunRequest {
  sessionId: string;
  prompt: string;
  modelId?: string;
  thinkingLevel?: ThinkingLevel;
  selectedNodeIds?: readonly string[];
  /** The card on which the run works. Such a run does not speak in the conversation. */
  nodeWork?: VevaviNodeWork;
  workspaceContext?: AgentWorkspaceContext;
  generationMode?: RunTask['generationMode'];
  /** True when the content of a card is made anew. */
  allowExistingOutputTarget?: boolean;
  /** True when the message was sent before: cards may have gone since. */
  isRepeated?: boolean;
}

/** Starts a run and gives its id, once the agent has ended its work or was stopped. */
export type ExecutePiRun = (request: PiRunRequest) => Promise<string>;

export function createExecutePiRun(engine: PiRunEngine): ExecutePiRun {
  return async (request) => {
    const { sessionId } = request;
    const prompt = request.prompt.trim();
    if (!prompt) throw new Error('Task goal is required');
    // Whoever writes at a card need not have the conversation before them.
    if (!request.nodeWork) engine.run.services.seenMemories.acceptShown(sessionId);
    // At once: after a wait, the user may look at another canvas already.
    engine.run.services.sessionActivation.activateSession(sessionId);
    // Before anything is written: a run that cannot begin would end the conversation's status under the one at work.
    if (!request.nodeWork) await requireNoConversationTask(sessionId);
    const run = createRun(engine, { ...request, prompt });
    engine.publishState(sessionId);
    await engine.withRunController(run.runId, (signal) => work(engine, createRunContext(engine, { ...run, signal })));
    // Here, because a command such as `/new` lets the agent work in another conversation than its own.
    engine.publishState(sessionId);
    return run.runId;
  };
}

type NewRun = Omit<PiRun, 'notifySnapshot' | 'musicPackage' | 'models' | 'knownCards' | 'signal'>;

/** Checks the request, and writes down what the user wants before anybody works on it. */
function createRun({ run: { services }, offer }: PiRunEngine, request: PiRunRequest): NewRun {
  const { sessionId, prompt, workspaceContext, generationMode, allowExistingOutputTarget: allowExistingNode } = request;
  const { sessionSettings, vevaviAgentContext } = services;
  const stored = services.sessions.findNavigationRecord(sessionId);
  if (!stored) throw new Error('Conversation does not exist');
  const choice = chooseModel(offer, request, stored);
  const { modelId, thinkingLevel } = choice;
  const missingModel = isSubstitute(offer, stored, choice) ? stored.modelId : undefined;
  const workspaceType = workspaceContext?.type === 'material_library' ? workspaceContext.type : 'vevavi';
  const agentDefinition = sessionSettings.ensureAgentDefinitionForWorkspace(sessionId, workspaceType);
  validateAgentRunContext(agentDefinition, request);
  const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
  if (missingModel === undefined) sessionSettings.setModel(sessionId, modelId, thinkingLevel);

  const selection = selectedVevaviReferences(request.selectedNodeIds ?? []);
  const selectedNodeIds = selection.map(({ nodeId }) => nodeId);
  const nodeWork =
    request.nodeWork &&
    vevaviAgentContext.prepareNodeWork({ sessionId, request: request.nodeWork, prompt, allowExistingNode });
  const resolved = request.isRepeated
    ? vevaviAgentContext.resolvePresent(sessionId, selection)
    : vevaviAgentContext.resolveReferences(sessionId, selection);
  const referenceAssets = nodeWork?.referenceAssets ?? resolved;
  const about = { selectedNodeIds, nodeWork: request.nodeWork, workspaceContext };

  const runId = services.unitOfWork.run(() => {
    const vevaviNodeId = nodeWork?.targetNodeId;
    if (agentRunProjectsToConversation(vevaviNodeId)) {
      const references = messageReferences(referenceAssets);
      const named = references.reduce(
        (text, { marker, title }) => text.replaceAll(marker, withoutFileEnding(title)),
        prompt,
      );
      sessionSettings.prepareTitle(sessionId, named);
      services.conversationTimeline.addMessage({
        sessionId,
        role: 'user',
        kind: 'message',
        content: prompt,
        references,
      });
      if (missingModel) tellOfSubstitute({ services, offer }, sessionId, { wanted: missingModel, used: modelId });
    }
    const title = cutText(nodeWork?.displayPrompt ?? prompt, 80);
    const id = services.agentRunCreation.create({ sessionId, title, kernel: 'pi', vevaviNodeId });
    keepUnheardTask(id, { userText: prompt, generationMode, message: prompt, about }, services);
    return id;
  });
  return { runId, sessionId, vevaviId, modelId, thinkingLevel, selectedNodeIds, nodeWork, referenceAssets };
}

async function work({ publishState }: PiRunEngine, context: PiRunContext): Promise<void> {
  const { runId, sessionId, services } = context;
  try {
    await letAgentWork(context, runAgent);
  } catch (error) {
    if (isLeftToNextStart(context)) return;
    if (error instanceof PiSessionCleanupError) {
      publishState(sessionId);
      throw error;
    }
    // Whoever stops a run is not told that it has failed because of that.
    if (services.agentRuns.getStatus(runId) === 'cancelled') return;
    const message = messageOf(error, 'Agent execution failed');
    const detail = normalizeAgentToolBatchError(message);
    onceThereIsRoom(() => {
      // The user may have stopped it while the disk was full.
      if (services.agentRuns.getStatus(runId) === 'cancelled') return;
      services.agentRunUpdates.update(runId, { status: 'failed', progress: 100, detail, approval: null });
      publishState(sessionId);
    });
    throw new Error(detail, { cause: error });
  }
}
