/*
 * Builds the one object through which the window asks things of the agent, and turns each request
 * into a host command sent with `invoke`. References and mask edits end up in the same
 * `sendPrompt` as typed messages. It settles the session, the references and the model, then
 * chooses between a slash command, input for a run that is under way and a new run. Snapshot and
 * view are read when a command is called, so the object itself need not change between renders. An
 * undefined answer from `invoke` counts as failure, and the senders turn it into false.
 */
import { useState } from 'react';
import { agentMessagingBlocked } from '../../../shared/agents/account-capabilities.js';
import { parsePiSessionSlashCommand } from '../../../shared/agents/session-slash-commands.js';
import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { VevaviNodeWork } from '../../../shared/contracts/agent-commands.js';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import { withoutFileEnding } from '../../../shared/files/without-file-ending.js';
import { askHost } from '../../app/errors/ask-host.js';
import { useWording, type Wording } from '../../app/errors/use-wording.js';
import { toggleSetMember } from '../../app/replica/session-sets.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import type { AgentCommands, AgentPrompt, WorkspaceNavigation } from '../../vevavi/context/agent-commands.js';
import type { ReferenceGeneration } from '../../vevavi/context/dialog-requests.js';
import { moveSent } from '../../vevavi/context/sent-selection.js';
import type { VevaviViewStore } from '../../vevavi/context/vevavi-view.js';
import { isDirectGenerationRun, isUnderWay } from '../../vevavi/rules/direct-generation-runs.js';
import { selectedForMessage } from '../../vevavi/rules/effective-selection.js';
import { composerDrafts } from '../composer/composer-drafts.js';
import { newSessionDraftKey, shownDraftKey } from '../composer/use-composer.js';
import { maskEditPrompt, referenceGenerationPrompt } from './agent-prompts.js';
import { answerApprovals } from './manual-generation.js';

export interface AgentCommandsInput {
  replica: WorkspaceReplica;
  view: VevaviViewStore;
  navigation: Pick<WorkspaceNavigation, 'createAgentSession'>;
}

/** Turns what the user asks of the agent into commands for the runtime. The same ones for good. */
export function useAgentCommands(input: AgentCommandsInput): AgentCommands {
  const wording = useWording();
  // The initializer runs when the component mounts and is ignored on later renders. The commands
  // therefore keep the `replica`, `view` and `navigation` they were first given, and see new state
  // through `getState()` alone.
  const [commands] = useState(() => agentCommands({ ...input, wording }));
  return commands;
}

type MainWindow = AgentCommandsInput & { wording: Wording };

function agentCommands(window: MainWindow): AgentCommands {
  const { replica, view, wording } = window;
  const { invoke, setError } = replica;
  /** The open conversation; without one there is nothing to ask. */
  const openSession = () => replica.getState().snapshot?.activeSession;
  // Without an open session this resolves quietly and `act` is not called. What `act` answers is
  // dropped, so these commands cannot tell their caller whether they worked.
  const inSession = async (act: (sessionId: string) => Promise<unknown>): Promise<void> => {
    const session = openSession();
    if (session) await act(session.id);
  };

  /** What the user has started in a dialog. Where it cannot be sent, the dialog of references has it all again. */
  const generateFrom = async (references: ReferenceGeneration, prompt: string): Promise<boolean> => {
    const { sourceNodeIds: selectedNodeIds } = references;
    const sent = await commands.sendPrompt({ prompt, selectedNodeIds, generationMode: 'automatic' });
    // A dialog opened while the prompt was on its way is left alone; otherwise the newer
    // references would be replaced by the failed ones.
    if (!sent && !view.getState().referenceGeneration) view.update({ referenceGeneration: references });
    return sent;
  };

  const commands: AgentCommands = {
    sendPrompt: (prompt) => sendPrompt(window, prompt),

    async runReferenceGeneration(request) {
      const { referenceGeneration } = view.getState();
      if (!referenceGeneration) return false;
      const { sourceNodeIds } = referenceGeneration;
      // Checked before the dialog is cleared, so one with too many nodes stays open and the user
      // can take some out. A count equal to the limit passes.
      if (sourceNodeIds.length > commandLimits.selectedNodes) {
        setError(wording.t('agent.error.referenceLimit'));
        return false;
      }
      // Has to be cleared before sending: `generateFrom` takes a filled `referenceGeneration` for
      // a newer request and would then not put this one back.
      view.update({ referenceGeneration: null });
      view.selectNodes(sourceNodeIds);
      // Keeps the user's own words, not the composed prompt. Otherwise a second try from the
      // restored dialog would add the settings text on top of itself.
      const references = { sourceNodeIds, initialPrompt: request.prompt };
      return generateFrom(references, referenceGenerationPrompt(request, wording.t));
    },

    resumeRun: (runId) => inSession((sessionId) => resume(replica, sessionId, runId)),
    retryRun: (runId) =>
      inSession((sessionId) => sendWhileBusy(replica, sessionId, { type: 'agent.retry', sessionId, runId })),
    async cancelRun(runId) {
      const session = openSession();
      if (!session) return [];
      const command = { type: 'agent.cancel', sessionId: session.id, runId } as const;
      const answer = await invoke(command, { failureTarget: { kind: 'agent-transcript', sessionId: session.id } });
      // An empty list can mean that no session was open, that the host gave no answer, or that
      // there were no such texts.
      return answer?.unheardTexts ?? [];
    },
    respondApproval: answerApprovals(window, (answer) =>
      inSession((sessionId) => sendToAgent(replica, sessionId, { type: 'approval.respond', sessionId, ...answer })),
    ),
    setSessionApprovalMode: (mode) =>
      inSession((sessionId) => invoke({ type: 'session.approvalMode.set', sessionId, mode })),
    setSessionModel: (model, thinkingLevel) =>
      inSession((sessionId) => invoke({ type: 'session.model.set', sessionId, model, thinkingLevel })),
    async runDirectGeneration(nodeId, request) {
      const session = openSession();
      // What may be paid for without a question was said in another conversation.
      const sessionId =
        session && isNewDrafted(view, session.id) ? await beginDrafted(window, session.id) : session?.id;
      // Reached without an open session, or when the drafted conversation could not be created.
      // Nothing is sent to the old conversation in its place.
      if (!sessionId) return false;
      const command: PageCommand = {
        type: 'vevavi.directGenerateImage',
        sessionId,
        sourceNodeIds: [nodeId],
        ...request,
      };
      return (await invoke(command, { failureTarget: { kind: 'card', nodeId } })) !== undefined;
    },

    async runMaskEdit({ prompt, maskDataUrl }) {
      const session = openSession();
      const { vevaviMask } = view.getState();
      if (!session || !vevaviMask) return false;
      const { sourceNodeId, title } = vevaviMask;
      const { errorMessage, t } = wording;
      // The mask has to become a node first, because the prompt refers to it by node id. If this
      // fails, `vevaviMask` stays set and the edit remains open.
      const maskNodeId = await askHost({ setError, errorMessage }, 'agent.error.maskImport', async (desktop) => {
        const name = `${withoutFileEnding(title)}-mask.png`;
        const { nodeIds } = (await desktop.importGeneratedImage(session.id, name, maskDataUrl, [sourceNodeId])) ?? {};
        // Thrown so that an import without a node takes the same way out of this callback as an
        // import that fails.
        if (!nodeIds?.[0]) throw new Error('Mask asset imported but the new node was not found');
        return nodeIds[0];
      });
      if (!maskNodeId) return false;
      view.update({ vevaviMask: null });
      const initialPrompt = maskEditPrompt(prompt, t);
      view.selectNodes([sourceNodeId]);
      // Not awaited: true means that the mask was imported, not that the prompt was taken. The
      // source comes before the mask because `agent.prompt.maskEdit` calls the first image the
      // original and the second its mask. The whole composed prompt is kept as `initialPrompt`, so
      // the mask instruction survives if the dialog of references has to take over.
      void generateFrom({ sourceNodeIds: [sourceNodeId, maskNodeId], initialPrompt }, initialPrompt);
      return true;
    },
  };
  return commands;
}

async function sendPrompt(window: MainWindow, prompt: AgentPrompt): Promise<boolean> {
  const { replica, view, navigation, wording } = window;
  const { setError } = replica;
  const { t } = wording;
  const { snapshot, authSnapshot } = replica.getState();
  const session = snapshot?.activeSession;
  if (!session || !snapshot) return false;
  if (agentMessagingBlocked(authSnapshot.account)) {
    setError(t('agent.error.powerExhausted'));
    return false;
  }
  // Measures the text as it will be sent, including what `referenceGenerationPrompt` or
  // `maskEditPrompt` put into it. A text of exactly the limit passes.
  if (prompt.prompt.length > commandLimits.messageLength) {
    // The host would refuse it without a word about its length.
    setError(`${t('agentError.input_too_long.message')} ${t('agentError.input_too_long.guidance')}`);
    return false;
  }
  // A workspace context goes without node ids. An explicit list wins over the selection, even when
  // it is empty, since `??` passes over null and undefined but not `[]`. This has to be worked out
  // before a session is created below, because `moveSent` then works on the state under the
  // draft's key.
  const selectedNodeIds = prompt.workspaceContext
    ? undefined
    : (prompt.selectedNodeIds ?? selectedForMessage(view.getState(), shownDraftKey(view.getState(), session.id)));
  let sessionId: string | undefined = session.id;
  // An explicit `newSession` wins. Otherwise a drafted conversation is begun, except for work on a
  // card, which stays in the open session.
  if (prompt.newSession) sessionId = await navigation.createAgentSession(prompt.newSession);
  else if (!prompt.nodeWork && isNewDrafted(view, session.id)) sessionId = await beginDrafted(window, session.id);
  if (!sessionId) return false;
  const isNew = sessionId !== session.id;
  // `beginDrafted` has already done this for its own session, so it is left to do for an explicit
  // `newSession`.
  if (prompt.newSession) moveSent(view, newSessionDraftKey(session.id), sessionId);

  // Tested before looking for an open run, so a slash command goes out as a command of its own and
  // is not added to a run as text.
  if (parsePiSessionSlashCommand(prompt.prompt)) {
    // Read afresh because `snapshot` is from before the session was created. The model is the
    // prompt's if it names one, then the new session's, then that of the session open at the
    // start.
    const created = isNew && replica.getState().snapshot?.activeSession?.modelId;
    return sendWhileBusy(replica, sessionId, {
      type: 'agent.command',
      sessionId,
      command: prompt.prompt,
      model: agentModel(snapshot, prompt.model ?? (created || session.modelId)),
      thinkingLevel: prompt.thinkingLevel,
      selectedNodeIds,
      nodeWork: prompt.nodeWork,
      workspaceContext: prompt.workspaceContext,
    });
  }

  // `session.runs` belongs to the conversation that was open at the start, so its runs must not
  // take a message meant for a new one.
  const run = isNew ? undefined : runThatTakesInput(session.runs, prompt.nodeWork);
  // Input to a run carries no model or thinking level, so those choices in the prompt are not sent
  // on this path.
  if (run) return addToRun(replica, sessionId, run, { ...prompt, selectedNodeIds });

  // What is written for a card keeps nobody from writing in the conversation.
  const send = prompt.nodeWork ? sendToAgent : sendWhileBusy;
  return send(replica, sessionId, {
    type: 'agent.run',
    sessionId,
    prompt: prompt.prompt,
    model: agentModel(snapshot, prompt.model),
    thinkingLevel: prompt.thinkingLevel,
    selectedNodeIds,
    nodeWork: prompt.nodeWork,
    workspaceContext: prompt.workspaceContext,
    generationMode: prompt.generationMode,
  });
}

/** Whether the user is about to write a new conversation beside the open one. */
const isNewDrafted = (view: VevaviViewStore, openId: string) =>
  Object.values(view.getState().newSessionsBeside).includes(openId);

/**
 * What is started at a card is seen there: it begins the new conversation that the user is about to write. What they have written
 * for it waits in it.
 */
async function beginDrafted({ navigation, view }: MainWindow, openId: string): Promise<string | undefined> {
  // Comes before the draft is touched: if no session is created, the written text stays where it
  // was.
  const sessionId = await navigation.createAgentSession('vevavi');
  if (!sessionId) return undefined;
  const from = newSessionDraftKey(openId);
  const draft = composerDrafts.read(from);
  // A draft of nothing but spaces is not carried over, but its entry is still removed below.
  if (draft.text.trim()) composerDrafts.putBack(sessionId, draft);
  composerDrafts.forget(from);
  moveSent(view, from, sessionId);
  return sessionId;
}

/**
 * The answer tells whether the message was taken. Whether waking a queued run worked is not part
 * of it.
 */
async function addToRun(
  replica: WorkspaceReplica,
  sessionId: string,
  run: AgentRun,
  prompt: AgentPrompt,
): Promise<boolean> {
  // A message without references goes on with those that the agent has. An empty list would take them away.
  const hasReferences = !prompt.nodeWork && prompt.selectedNodeIds?.length;
  // Input about a card sends no node ids, even if the prompt names some.
  const sent = await sendToAgent(replica, sessionId, {
    type: 'agent.input',
    sessionId,
    runId: run.id,
    content: prompt.prompt,
    selectedNodeIds: hasReferences ? prompt.selectedNodeIds : undefined,
    workspaceContext: prompt.workspaceContext,
    generationMode: prompt.generationMode,
  });
  // A queued run has to be woken, also when it did not take the message.
  if (run.status === 'queued') await resume(replica, sessionId, run.id);
  return sent;
}

/** The agent's open run about the same thing: one card, or the canvas as a whole. */
function runThatTakesInput(runs: AgentRun[], nodeWork?: VevaviNodeWork): AgentRun | undefined {
  // Without `nodeWork` both sides of the node comparison are undefined, which picks a run of the
  // whole canvas. With several matches the first in the list takes the input.
  return runs.find(
    (run) =>
      run.kernel === 'pi' &&
      isUnderWay(run) &&
      run.vevaviNodeId === nodeWork?.targetNodeId &&
      !isDirectGenerationRun(run),
  );
}

function agentModel({ providers }: AppSnapshot, wanted?: string): string {
  return resolveTovinAgentModel(wanted, providers.tovin.model, providers.tovin.models);
}

function resume(replica: WorkspaceReplica, sessionId: string, runId: string): Promise<boolean> {
  return sendWhileBusy(replica, sessionId, { type: 'agent.resume', sessionId, runId });
}

/** A failure shows in the conversation, not as the window's error. Answers whether it went well. */
async function sendToAgent(replica: WorkspaceReplica, sessionId: string, command: PageCommand): Promise<boolean> {
  const failureTarget = { kind: 'agent-transcript', sessionId } as const;
  return (await replica.invoke(command, { failureTarget })) !== undefined;
}

async function sendWhileBusy(replica: WorkspaceReplica, sessionId: string, command: PageCommand): Promise<boolean> {
  const { setBusySessionIds } = replica;
  setBusySessionIds((busy) => toggleSetMember(busy, sessionId, true));
  try {
    return await sendToAgent(replica, sessionId, command);
  } finally {
    // Runs after a refusal or a throw as well. Otherwise the session would keep showing as in
    // progress in the list of conversations.
    setBusySessionIds((busy) => toggleSetMember(busy, sessionId, false));
  }
}
