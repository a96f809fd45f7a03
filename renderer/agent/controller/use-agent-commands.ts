import { agentMessagingBlocked } from '../../../shared/agents/account-capabilities.js';
import { parsePiSessionSlashCommand } from '../../../shared/agents/session-slash-commands.js';
import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { AgentRun, NodeWork } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { type ErrorMessage, useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { Translate } from '../../app/locale/translate.js';
import { toggleSetMember } from '../../app/replica/session-sets.js';
import type { InvokeCommand, Update } from '../../app/replica/workspace-state.js';
import type { AgentCommands, AgentPrompt, WorkspaceNavigation } from '../../vevavi/context/agent-commands.js';
import type { ReferenceGeneration, VevaviMaskRequest } from '../../vevavi/context/dialog-requests.js';
import type { ShownConversation } from '../../vevavi/context/shown-conversation.js';
import { isDirectGenerationRun } from '../../vevavi/rules/direct-generation-runs.js';
import { maskEditPrompt, referenceGenerationPrompt } from './agent-prompts.js';
import { useNewestInput } from './use-newest-input.js';

export interface AgentCommandsInput {
  snapshot?: AppSnapshot;
  authSnapshot: AuthSnapshot;
  session?: ShownConversation;
  selectedNodeIds: string[];
  setSelectedNodeIds(nodeIds: string[]): void;
  setBusySessionIds: Update<ReadonlySet<string>>;
  setError(message: string | null): void;
  invoke: InvokeCommand;
  createAgentSession: WorkspaceNavigation['createAgentSession'];
  referenceGeneration: ReferenceGeneration | null;
  setReferenceGeneration(value: ReferenceGeneration | null): void;
  vevaviMask: VevaviMaskRequest | null;
  setVevaviMask(value: VevaviMaskRequest | null): void;
}

/** Turns what the user asks of the agent into commands for the runtime. */
export function useAgentCommands(input: AgentCommandsInput): AgentCommands {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  return useNewestInput({ ...input, t, errorMessage }, agentCommands);
}

type ReadInput = () => AgentCommandsInput & { t: Translate; errorMessage: ErrorMessage };

function agentCommands(read: ReadInput): AgentCommands {
  /** For commands about the open conversation; without one there is nothing to ask. */
  const inSession = async (make: (sessionId: string) => RuntimeCommand): Promise<void> => {
    const { session, invoke } = read();
    if (session) await invoke(make(session.id));
  };
  const inTranscript = async (make: (sessionId: string) => RuntimeCommand): Promise<void> => {
    const { session } = read();
    if (session) await sendToAgent(read, session.id, make(session.id));
  };

  const commands: AgentCommands = {
    sendPrompt: (prompt) => sendPrompt(read, prompt),

    async runReferenceGeneration(request) {
      const { referenceGeneration, setReferenceGeneration, setSelectedNodeIds, setError, t } = read();
      if (!referenceGeneration) return false;
      const { sourceNodeIds } = referenceGeneration;
      if (sourceNodeIds.length > commandLimits.selectedNodes) {
        setError(t('agent.error.referenceLimit'));
        return false;
      }
      setReferenceGeneration(null);
      setSelectedNodeIds(sourceNodeIds);
      const sent = await commands.sendPrompt({
        prompt: referenceGenerationPrompt(request),
        selectedNodeIds: sourceNodeIds,
      });
      // Nobody should have to write it again.
      if (!sent && !read().referenceGeneration) {
        read().setReferenceGeneration({ sourceNodeIds, initialPrompt: request.prompt });
      }
      return sent;
    },

    resumeRun: async (runId) => {
      const { session } = read();
      if (session) await whileBusy(read, session.id, () => resume(read, session.id, runId));
    },
    cancelRun: (runId) => inTranscript((sessionId) => ({ type: 'agent.cancel', sessionId, runId })),
    respondApproval: (answer) => inTranscript((sessionId) => ({ type: 'approval.respond', sessionId, ...answer })),
    setSessionApprovalMode: (mode) => inSession((sessionId) => ({ type: 'session.approvalMode.set', sessionId, mode })),
    setSessionModel: (model, thinkingLevel) =>
      inSession((sessionId) => ({ type: 'session.model.set', sessionId, model, thinkingLevel })),
    runDirectGeneration: (nodeId, referenceNodeIds, request) =>
      inSession((sessionId) => ({
        type: 'vevavi.directGenerateImage',
        sessionId,
        sourceNodeIds: [nodeId],
        ...(referenceNodeIds.length > 0 && { referenceNodeIds }),
        ...request,
      })),

    async runMaskEdit({ prompt, maskDataUrl }) {
      const { session, vevaviMask, setError, errorMessage } = read();
      if (!session || !vevaviMask) return;
      setError(null);
      const { sourceNodeId, title } = vevaviMask;
      try {
        const name = `${title.replace(/\.[^.]+$/, '')}-mask.png`;
        const answer = await ambrelDesktop()?.importGeneratedImage(session.id, name, maskDataUrl, [sourceNodeId]);
        const maskNodeId = answer?.nodeIds?.[0];
        if (!maskNodeId) throw new Error('Mask asset imported but the new node was not found');
        const sourceNodeIds = [sourceNodeId, maskNodeId];
        const { setVevaviMask, setSelectedNodeIds, setReferenceGeneration } = read();
        setVevaviMask(null);
        setSelectedNodeIds(sourceNodeIds);
        setReferenceGeneration({ sourceNodeIds, initialPrompt: maskEditPrompt(prompt) });
      } catch (error) {
        setError(errorMessage(error, 'agent.error.maskImport'));
      }
    },
  };
  return commands;
}

async function sendPrompt(read: ReadInput, prompt: AgentPrompt): Promise<boolean> {
  const { session, snapshot, authSnapshot, setError, t, createAgentSession } = read();
  if (!session || !snapshot) return false;
  if (agentMessagingBlocked(authSnapshot.account)) {
    setError(t('agent.error.powerExhausted'));
    return false;
  }
  if (prompt.prompt.length > commandLimits.messageLength) {
    // The host would refuse it without a word about its length.
    setError(`${t('agentError.input_too_long.message')} ${t('agentError.input_too_long.guidance')}`);
    return false;
  }
  const selectedNodeIds = prompt.workspaceContext ? undefined : (prompt.selectedNodeIds ?? read().selectedNodeIds);
  const sessionId = prompt.newSession ? await createAgentSession(prompt.newSession) : session.id;
  if (!sessionId) return false;

  if (parsePiSessionSlashCommand(prompt.prompt)) {
    const created = prompt.newSession && read().snapshot?.activeSession?.modelId;
    return sendWhileBusy(read, sessionId, {
      type: 'agent.command',
      sessionId,
      command: prompt.prompt,
      model: agentModel(snapshot, prompt.model ?? (created || session.modelId)),
      thinkingLevel: prompt.thinkingLevel,
      selectedNodeIds,
      nodeWork: prompt.nodeWork,
    });
  }

  const run = prompt.newSession ? undefined : runThatTakesInput(session.runs, prompt.nodeWork);
  if (run) return addToRun(read, sessionId, run, { ...prompt, selectedNodeIds });

  return sendWhileBusy(read, sessionId, {
    type: 'agent.run',
    sessionId,
    prompt: prompt.prompt,
    model: agentModel(snapshot, prompt.model),
    thinkingLevel: prompt.thinkingLevel,
    selectedNodeIds,
    nodeWork: prompt.nodeWork,
    workspaceContext: prompt.workspaceContext,
  });
}

async function addToRun(read: ReadInput, sessionId: string, run: AgentRun, prompt: AgentPrompt): Promise<boolean> {
  const sent = await sendToAgent(read, sessionId, {
    type: 'agent.input',
    sessionId,
    runId: run.id,
    content: prompt.prompt,
    selectedNodeIds: prompt.nodeWork ? undefined : prompt.selectedNodeIds,
    workspaceContext: prompt.workspaceContext,
  });
  // A queued run has to be woken, also when it did not take the message.
  if (run.status === 'queued') await whileBusy(read, sessionId, () => resume(read, sessionId, run.id));
  return sent;
}

const openStatuses: ReadonlySet<AgentRun['status']> = new Set(['queued', 'running', 'waiting_approval']);

/** The agent's open run about the same thing: one card, or the canvas as a whole. */
function runThatTakesInput(runs: AgentRun[], nodeWork?: NodeWork): AgentRun | undefined {
  return runs.find(
    (run) =>
      run.kernel === 'pi' &&
      openStatuses.has(run.status) &&
      run.vevaviNodeId === nodeWork?.targetNodeId &&
      !isDirectGenerationRun(run),
  );
}

function agentModel({ providers }: AppSnapshot, wanted?: string): string {
  return resolveTovinAgentModel(wanted, providers.tovin.model, providers.tovin.models);
}

function resume(read: ReadInput, sessionId: string, runId: string): Promise<boolean> {
  return sendToAgent(read, sessionId, { type: 'agent.resume', sessionId, runId });
}

/** A failure shows in the conversation, not as the window's error. Answers whether it went well. */
async function sendToAgent(read: ReadInput, sessionId: string, command: RuntimeCommand): Promise<boolean> {
  const failureTarget = { kind: 'agent-transcript', sessionId } as const;
  return (await read().invoke(command, { failureTarget })) !== undefined;
}

function sendWhileBusy(read: ReadInput, sessionId: string, command: RuntimeCommand): Promise<boolean> {
  return whileBusy(read, sessionId, () => sendToAgent(read, sessionId, command));
}

async function whileBusy<Answer>(read: ReadInput, sessionId: string, work: () => Promise<Answer>): Promise<Answer> {
  const { setBusySessionIds } = read();
  setBusySessionIds((busy) => toggleSetMember(busy, sessionId, true));
  try {
    return await work();
  } finally {
    setBusySessionIds((busy) => toggleSetMember(busy, sessionId, false));
  }
}
