import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { Translate } from '../../app/locale/translate.js';
import { removeSetMember } from '../../app/replica/session-sets.js';
import type { InvokeCommand, Update } from '../../app/replica/workspace-state.js';
import type {
  AgentSessionKind,
  VevaviInitialPrompt,
  WorkspaceNavigation,
} from '../../vevavi/context/agent-commands.js';
import type { AppView } from '../../vevavi/context/window-parts.js';
import { useNewestInput } from './use-newest-input.js';

export interface WorkspaceNavigationInput {
  snapshot?: AppSnapshot;
  invoke: InvokeCommand;
  setAppView(view: AppView): void;
  setVevaviInitialPrompt(prompt?: VevaviInitialPrompt): void;
  setUnreadCompletedSessionIds: Update<ReadonlySet<string>>;
  rememberLibraryAgentSession(vevaviId: string, sessionId: string): void;
}

/** The ways between projects, canvases and conversations. */
export function useWorkspaceNavigation(input: WorkspaceNavigationInput): WorkspaceNavigation {
  const { t } = useLocale();
  return useNewestInput({ ...input, t }, workspaceNavigation);
}

function workspaceNavigation(read: () => WorkspaceNavigationInput & { t: Translate }): WorkspaceNavigation {
  const openingProjectIds = new Set<string>();

  const markRead = (sessionId: string) =>
    read().setUnreadCompletedSessionIds((unread) => removeSetMember(unread, sessionId));

  const showVevavi = (sessionId: string, initialPrompt?: string) => {
    const { setVevaviInitialPrompt, setAppView } = read();
    setVevaviInitialPrompt(initialPrompt ? { sessionId, value: initialPrompt } : undefined);
    setAppView('workspace');
  };

  const navigation: WorkspaceNavigation = {
    async selectVevavi(vevaviId, initialPrompt) {
      const answer = await read().invoke({ type: 'vevavi.setActive', vevaviId });
      if (!answer?.sessionId) return;
      showVevavi(answer.sessionId, initialPrompt);
      markRead(answer.sessionId);
    },

    async createVevavi(projectId, title, initialPrompt) {
      const { invoke, t } = read();
      const answer = await invoke({
        type: 'vevavi.create',
        projectId,
        title: title?.trim() || t('vevavi.untitled'),
      });
      if (answer?.sessionId) showVevavi(answer.sessionId, initialPrompt);
    },

    async createAgentSession(kind = 'vevavi') {
      const { snapshot, invoke, t, rememberLibraryAgentSession } = read();
      const vevaviId = snapshot?.activeVevaviId;
      // The conversation of a card stands for that card alone.
      if (!vevaviId || !snapshot.activeSession || snapshot.activeSession.boundNodeId) return undefined;
      const { model, models } = snapshot.providers.tovin;
      const answer = await invoke({
        type: 'session.create',
        vevaviId,
        agentDefinitionId: agentDefinitionIds[kind],
        model: resolveTovinAgentModel(snapshot.activeSession.modelId, model, models),
        ...(kind === 'material-library' && { title: t('material.agentTitle') }),
      });
      if (!answer?.sessionId) return undefined;
      if (kind === 'material-library') rememberLibraryAgentSession(vevaviId, answer.sessionId);
      markRead(answer.sessionId);
      return answer.sessionId;
    },

    async selectAgentSession(sessionId) {
      const { snapshot, invoke } = read();
      const session = snapshot?.sessions.find(({ id }) => id === sessionId);
      if (!session || session.boundNodeId || session.vevaviId !== snapshot?.activeVevaviId) return;
      if (sessionId === snapshot.activeSessionId) return;
      const answer = await invoke({ type: 'session.setActive', sessionId });
      if (answer?.sessionId === sessionId) markRead(sessionId);
    },

    async openProject(projectId) {
      if (openingProjectIds.has(projectId)) return;
      openingProjectIds.add(projectId);
      try {
        const vevavi = latestVevavi(read().snapshot?.canvases ?? [], projectId);
        if (vevavi) await navigation.selectVevavi(vevavi.id);
        else await navigation.createVevavi(projectId);
      } finally {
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

/** A pinned canvas before all others, then the one that changed last. */
function latestVevavi(
  canvases: AppSnapshot['canvases'],
  projectId: string,
): AppSnapshot['canvases'][number] | undefined {
  return canvases
    .filter((vevavi) => vevavi.projectId === projectId)
    .sort(
      (left, right) =>
        Number(right.pinned) - Number(left.pinned) || Date.parse(right.updatedAt) - Date.parse(left.updatedAt),
    )[0];
}
