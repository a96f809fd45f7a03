/*
 * Routes what a user sends to an agent into a new run, a repeat of a failed run, a session
 * command, extra input for a known run, or a change of approval mode. Extra input takes the
 * longest path: it is put into the words the agent will read, queued in the store, then offered to
 * the agent, and is marked as injected through a callback. If the addressed run has already
 * completed, the same input becomes the prompt of a new run instead. Handlers that publish state
 * do so last, so a failure on the way publishes nothing from here.
 */
import type { RuntimeCommandOf } from '../../shared/contracts/runtime-commands.js';
import type { MessageReference } from '../../shared/contracts/workspace.js';
import type { ExecutePiRun } from '../agent/engine/execute-pi-run.js';
import type { HandlePiSessionCommand } from '../agent/engine/handle-pi-session-command.js';
import { messageReferences, selectedVevaviReferences } from '../agent/engine/selected-references.js';
import type { steerPiAgent } from '../agent/engine/steer-pi-agent.js';
import { findRequest } from '../agent/engine/unheard-task.js';
import {
  promptForVevaviSelectionUpdate,
  promptForWorkspaceContextUpdate,
  withAutomaticMode,
} from '../agent/prompt/run-prompt.js';
import { maxAgentTextLength } from '../modules/agent-execution/application/agent-input-service.js';
import type { Services } from '../store/store-services.js';
import { createCommandHandler } from './command-handler.js';

export interface AgentCommandDependencies {
  services: Services<
    | 'sessions'
    | 'sessionActivation'
    | 'sessionSettings'
    | 'agentRuns'
    | 'agentRunReads'
    | 'agentRunUpdates'
    | 'agentInputs'
    | 'vevaviAgentContext'
  >;
  executePiRun: ExecutePiRun;
  handleSessionCommand: HandlePiSessionCommand;
  steerInput: typeof steerPiAgent;
  /**
   * Stands in only when `agent.run` names no model; retries and follow-up tasks pass on the model
   * from the session's record.
   */
  defaultModelId: string;
  publishState(sessionId: string): void;
}

/** What users say to agents. A command that starts a run is answered when the agent has ended its work. */
export function createAgentCommandHandler(dependencies: AgentCommandDependencies) {
  const { services, executePiRun, handleSessionCommand, defaultModelId, publishState } = dependencies;
  return createCommandHandler({
    'agent.run': async ({ type: _, model, ...request }) => {
      // A model of blanks counts as none: "  " trims to "" and gives way to the default.
      await executePiRun({ ...request, modelId: model?.trim() || defaultModelId });
    },
    'agent.retry': async ({ sessionId, runId }) => {
      const run = services.agentRunReads.get(runId);
      const isOwn = run?.kernel === 'pi' && run.sessionId === sessionId && run.vevaviNodeId === undefined;
      // An unknown run fails here with the same error, since `isOwn` is then false.
      if (!isOwn || run.status !== 'failed') throw new Error('Only a failed Agent Run can be tried again');
      const modelId = services.sessions.findNavigationRecord(sessionId)?.modelId;
      // `sessionId` and `modelId` come after the spread, so they win over fields of the same name
      // in the request that was found.
      await executePiRun({ ...findRequest(runId, services), sessionId, modelId, isRepeated: true });
    },
    'agent.command': async (command) => {
      await handleSessionCommand(command);
      publishState(command.sessionId);
    },
    'agent.input': async (command) => {
      await tellAgent(dependencies, command);
      // When the input became a new run, this waits until that run is over.
      publishState(command.sessionId);
    },
    'session.approvalMode.set': ({ sessionId, mode }) => {
      services.sessionActivation.activateSession(sessionId);
      services.sessionSettings.setApprovalMode(sessionId, mode);
      publishState(sessionId);
    },
  });
}

/** Stored first: an agent that cannot listen now finds the text later. */
async function tellAgent(
  dependencies: AgentCommandDependencies,
  command: RuntimeCommandOf<'agent.input'>,
): Promise<void> {
  const { services, steerInput, executePiRun } = dependencies;
  const { sessionId, runId, content: userText, selectedNodeIds, workspaceContext, generationMode } = command;
  services.sessionActivation.activateSession(sessionId);
  const run = services.agentRunReads.get(runId);
  if (run?.kernel !== 'pi') throw new Error('Follow-up instructions can only be sent to an Agent Run');
  // A completed run with a `vevaviNodeId` does not start a new task; its input is queued below.
  if (run.sessionId === sessionId && run.status === 'completed' && run.vevaviNodeId === undefined) {
    // The agent was done before the page knew, so this is the next task.
    const modelId = services.sessions.findNavigationRecord(sessionId)?.modelId;
    await executePiRun({ sessionId, prompt: userText, modelId, selectedNodeIds, workspaceContext, generationMode });
    return;
  }
  // `asAgentReads` gives no `agentText` if there is neither context nor selection, and the agent
  // then reads the user's own words.
  const { agentText = userText, ...shown } = asAgentReads(services, command);
  // The mode is added last, to a text already kept short for it. If the mode alone took 500
  // characters, the prompt builders would be given a limit 500 below the maximum.
  const input = services.agentInputs.queue({
    sessionId,
    runId,
    userText,
    agentText: generationMode ? withAutomaticMode(agentText, selectedNodeIds) : agentText,
    ...shown,
  });
  // The input is already stored, so an error here does not lose it.
  await steerInput(runId, input.content, () => services.agentInputs.markInjected(runId, input.id));
}

/** The text with what the user has selected, or sees, by now. */
function asAgentReads(
  { vevaviAgentContext, sessionSettings }: AgentCommandDependencies['services'],
  { sessionId, content, selectedNodeIds, workspaceContext }: RuntimeCommandOf<'agent.input'>,
): { agentText?: string; references?: MessageReference[] } {
  // Leaves room for the mode.
  const longestText = maxAgentTextLength - withAutomaticMode('', selectedNodeIds).length;
  // An empty selection is still a selection: `[]` is truthy and gets resolved, while `undefined`
  // skips this and leaves `references` undefined.
  const references =
    selectedNodeIds && vevaviAgentContext.resolveReferences(sessionId, selectedVevaviReferences(selectedNodeIds));
  const shown = references && { references: messageReferences(references) };
  if (workspaceContext) {
    const definition =
      workspaceContext.type === 'material_library'
        ? sessionSettings.migrateLegacyMaterialLibraryAgentDefinition(sessionId)
        : sessionSettings.getAgentDefinition(sessionId);
    // Context goes before selection: the prompt is built from the context, and the references only
    // travel beside it.
    return {
      agentText: promptForWorkspaceContextUpdate(content, workspaceContext, definition, longestText),
      ...shown,
    };
  }
  if (!references) return {};
  const nodeIds = references.map(({ nodeId }) => nodeId);
  // Asks only about nodes that were resolved, not about the ids as they were sent.
  const pending = vevaviAgentContext.resolvePendingExecutions(sessionId, nodeIds);
  return { agentText: promptForVevaviSelectionUpdate(content, references, pending, longestText), ...shown };
}
