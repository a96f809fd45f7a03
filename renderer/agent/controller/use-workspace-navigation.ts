/*
 * Opens canvases, projects and conversations by host command, and lets the window follow once the
 * host has answered with a session id. `openProject` chooses between selecting and creating a
 * canvas, and both go through `openVevavi`, which hides the library, hands over the initial prompt
 * and switches the view. The guards against doubled requests live in the closure, so they work
 * because the navigation object is made once and kept.
 */
import { useState } from 'react';
import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import { useWording } from '../../app/errors/use-wording.js';
import type { Translate } from '../../app/locale/translate.js';
import { removeSetMember } from '../../app/replica/session-sets.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import { writeAhead } from '../../app/ui/write-ahead.js';
import type {
  AgentSessionKind,
  VevaviInitialPrompt,
  WorkspaceNavigation,
} from '../../vevavi/context/agent-commands.js';
import type { MaterialLibrary } from '../../vevavi/context/material-library.js';
import type { AppView } from '../../vevavi/context/window-parts.js';

export interface WorkspaceNavigationInput {
  replica: WorkspaceReplica;
  library: Pick<MaterialLibrary, 'rememberLibraryAgentSession' | 'hideMaterialLibrary'>;
  setAppView(view: AppView): void;
  setVevaviInitialPrompt(prompt?: VevaviInitialPrompt): void;
}

/** The ways between projects, canvases and conversations. The same ones for good. */
export function useWorkspaceNavigation(input: WorkspaceNavigationInput): WorkspaceNavigation {
  const { t } = useWording();
  const [navigation] = useState(() => workspaceNavigation({ ...input, t }));
  return navigation;
}

function workspaceNavigation({
  replica,
  library,
  setAppView,
  setVevaviInitialPrompt,
  t,
}: WorkspaceNavigationInput & { t: Translate }): WorkspaceNavigation {
  const { invoke } = replica;
  // Kept per project, so opening one project does not hold up another. `isCreatingVevavi` below
  // covers every project at once.
  const openingProjectIds = new Set<string>();
  let isCreatingVevavi = false;

  const markRead = (sessionId: string) =>
    replica.setUnreadCompletedSessionIds((unread) => removeSetMember(unread, sessionId));

  const openVevavi = async (command: PageCommand & { type: 'vevavi.setActive' | 'vevavi.create' }, value?: string) => {
    // Begun before the command goes out. If that fails it is ended here; if not, its `end` travels
    // with the prompt as `typed`, and ending it is up to the receiver.
    const ahead = value ? writeAhead(t('agent.composer.inputLabel')) : undefined;
    const sessionId = (await invoke(command))?.sessionId;
    if (!sessionId) {
      await ahead?.end();
      return;
    }
    // It is the canvas that they ask for now.
    library.hideMaterialLibrary();
    // Also set when there is no prompt, so that one left from an earlier canvas is cleared. The
    // session id ties the text to the conversation it was meant for.
    setVevaviInitialPrompt(value && ahead ? { sessionId, value, typed: ahead.end } : undefined);
    setAppView('workspace');
    markRead(sessionId);
  };

  const navigation: WorkspaceNavigation = {
    selectVevavi: (vevaviId, initialPrompt) => openVevavi({ type: 'vevavi.setActive', vevaviId }, initialPrompt),

    async createVevavi(projectId, title, initialPrompt) {
      // A double click is meant as one, and would leave an empty canvas behind.
      if (isCreatingVevavi) return;
      // No await lies between the check and this line, so a second click cannot slip in between
      // them.
      isCreatingVevavi = true;
      // A title of spaces counts as none: "  " trims to "" and becomes the untitled name.
      const named = title?.trim() || t('vevavi.untitled');
      await openVevavi({ type: 'vevavi.create', projectId, title: named }, initialPrompt);
      isCreatingVevavi = false;
    },

    async createAgentSession(kind = 'vevavi') {
      const { snapshot } = replica.getState();
      const vevaviId = snapshot?.activeVevaviId;
      // The conversation of a card stands for that card alone.
      if (!vevaviId || !snapshot.activeSession || snapshot.activeSession.boundNodeId) return undefined;
      const { model, models } = snapshot.providers.tovin;
      // The new conversation starts from the model of the open one, resolved against the
      // provider's current models. Only a library conversation is sent a title.
      const answer = await invoke({
        type: 'session.create',
        vevaviId,
        agentDefinitionId: agentDefinitionIds[kind],
        model: resolveTovinAgentModel(snapshot.activeSession.modelId, model, models),
        ...(kind === 'material-library' && { title: t('material.agentTitle') }),
      });
      // Callers take undefined as "no session was made" and stop there, as `sendPrompt` does.
      if (!answer?.sessionId) return undefined;
      if (kind === 'material-library') library.rememberLibraryAgentSession(vevaviId, answer.sessionId);
      markRead(answer.sessionId);
      return answer.sessionId;
    },

    async selectAgentSession(sessionId) {
      const { snapshot } = replica.getState();
      const session = snapshot?.sessions.find(({ id }) => id === sessionId);
      // Conversations of a card, of another canvas or unknown to the snapshot are passed over
      // without an error.
      if (!session || session.boundNodeId || session.vevaviId !== snapshot?.activeVevaviId) return;
      if (sessionId === snapshot.activeSessionId) return;
      const answer = await invoke({ type: 'session.setActive', sessionId });
      // The unread mark goes only if the host confirms this very session; a failed switch leaves
      // it standing.
      if (answer?.sessionId === sessionId) markRead(sessionId);
    },

    async openProject(projectId) {
      if (openingProjectIds.has(projectId)) return;
      openingProjectIds.add(projectId);
      try {
        const vevavi = vevaviToReturnTo(replica.getState().snapshot, projectId);
        if (vevavi) await navigation.selectVevavi(vevavi.id);
        else await navigation.createVevavi(projectId);
      } finally {
        // Released after a failure too, or the project could not be opened again from this window.
        openingProjectIds.delete(projectId);
      }
    },
  };
  return navigation;
}

const agentDefinitionIds: Readonly<Record<AgentSessionKind, string>> = {
  vevavi: 'vevavi-agent',
  'material-library': 'material-library-agent',
};

/** The canvas that was open last. Without one a pinned canvas before all others, then the one that changed last. */
function vevaviToReturnTo(
  snapshot: AppSnapshot | null | undefined,
  projectId: string,
): AppSnapshot['canvases'][number] | undefined {
  const openVevaviId = snapshot?.projects.find(({ id }) => id === projectId)?.openVevaviId;
  // `filter` makes a new array, so sorting leaves the snapshot's own list as it is. With A pinned
  // and B open last, comparing A with B gives 1 - 0 = 1 and B comes first; the pin is not looked
  // at. A project without canvases gives undefined, and `openProject` then creates one.
  return snapshot?.canvases
    .filter((vevavi) => vevavi.projectId === projectId)
    .sort(
      (left, right) =>
        Number(right.id === openVevaviId) - Number(left.id === openVevaviId) ||
        Number(right.pinned) - Number(left.pinned) ||
        Date.parse(right.updatedAt) - Date.parse(left.updatedAt),
    )[0];
}
