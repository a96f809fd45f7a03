/*
 * Connects the agent panel to the window: state comes in through hooks, and what the user does
 * goes out to the agent, the navigation or the replica. The same panel serves two agents, and
 * libraryOpen decides between them. It picks the agent's definition, what a message can mention,
 * which sessions are listed and what goes along with a prompt. The hooks read that flag while
 * drawing, whereas sendMessage reads it again from the store at the moment of sending.
 */
import { type ReactNode, useMemo } from 'react';
import { AgentWorkspace } from '../../agent/panel/agent-workspace.js';
import type { PanelMessage, PanelSurface } from '../../agent/panel/agent-workspace-props.js';
import { vevaviNodeReferences } from '../../agent/references/vevavi-references.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { fetchPaidResult } from '../../app/replica/fetch-paid-result.js';
import { useNamedNodes } from '../../app/replica/use-named-nodes.js';
import { useActiveSession, useWorkspace } from '../../app/replica/use-workspace.js';
import { RenderProfileBoundary } from '../../app/ui/render-profile-boundary.js';
import type { AgentCommands, VevaviInitialPrompt } from '../context/agent-commands.js';
import { giveUpPaidResult } from '../context/paid-results.js';
import { vevaviSessionsByMembership } from '../context/shown-conversation.js';
import { useMaterialLibraryState, useWindowParts, type WindowParts } from '../context/window-parts.js';

/** The agent of the canvas or, while the material library is open, that of the library. */
export function AgentColumn({
  initialPrompt,
  onApprovalRespond,
}: {
  initialPrompt?: VevaviInitialPrompt;
  onApprovalRespond: AgentCommands['respondApproval'];
}): ReactNode {
  const parts = useWindowParts();
  const { agent, navigation, actions } = parts;
  // The initial prompt is meant for one session. It reaches the panel only while that session is
  // the active one, so that after a switch it does not turn up in another conversation.
  const sessionId = useActiveSession(({ id }) => id);
  const surface = useSurface();
  return (
    <RenderProfileBoundary id="AgentWorkspace:main-agent">
      <AgentWorkspace
        {...surface}
        sessions={useListedSessions()}
        initialPrompt={initialPrompt?.sessionId === sessionId ? initialPrompt : undefined}
        onSend={(message) => sendMessage(parts, message)}
        onResume={agent.resumeRun}
        onRetry={agent.retryRun}
        onCancel={agent.cancelRun}
        onApprovalRespond={onApprovalRespond}
        onApprovalModeChange={(mode) => void agent.setSessionApprovalMode(mode)}
        onModelChange={(model, thinkingLevel) => void agent.setSessionModel(model, thinkingLevel)}
        onOpenMembership={actions.openMembership}
        onFetchPaid={(order) => fetchPaidResult(parts.replica, order)}
        onGiveUpPaid={(order) => giveUpPaidResult(parts.replica, order)}
        // The conversation is created with its first message.
        onCreateSession={() => {}}
        onSelectSession={(selectedId) => void navigation.selectAgentSession(selectedId)}
      />
    </RenderProfileBoundary>
  );
}

/**
 * Hands the sessions of the snapshot to the membership rule, together with the active session's
 * canvas and the library's own session ids. Before the first snapshot it works on an empty list.
 */
function useListedSessions() {
  const vevaviId = useActiveSession((session) => session.vevaviId);
  const { libraryOpen, agentSessionIds: librarySessionIds } = useMaterialLibraryState((state) => state);
  return useWorkspace(({ snapshot }) =>
    vevaviSessionsByMembership({ sessions: snapshot?.sessions ?? [], vevaviId, libraryOpen, librarySessionIds }),
  );
}

/**
 * One array for all draws: a literal in useSurface would be a new value each time, and the panel
 * would see changed mentions where nothing has changed.
 */
const noMentions: PanelSurface['vevaviMentions'] = [];

/** Which agent it is, and what a message to it can name. */
function useSurface(): PanelSurface {
  const { t } = useLocale();
  const { libraryOpen, workspaceContext } = useMaterialLibraryState((state) => state);
  const nodes = useNamedNodes();
  // The references keep their identity until the nodes or the language function change.
  const vevaviMentions = useMemo(() => vevaviNodeReferences({ nodes }, t), [nodes, t]);
  return libraryOpen
    ? {
        agentDefinitionId: 'material-library-agent',
        workspaceContextReady: workspaceContext !== undefined,
        vevaviMentions: noMentions,
      }
    : { agentDefinitionId: 'vevavi-agent', vevaviMentions };
}

/** Answers whether it was sent; if not, the panel keeps the text. */
async function sendMessage({ agent, library, view }: WindowParts, message: PanelMessage): Promise<boolean> {
  // Read from the store and not from a draw, so that the check and the prompt below use the same,
  // current state. A refused message returns before the view is touched, so selectionOrigin stays
  // as it was.
  const { libraryOpen, workspaceContext } = library.getState();
  // Without knowing what the user looks at, the library's agent would answer about something else.
  if (libraryOpen && !workspaceContext) return false;
  // Files that arrive from now on are for the next message.
  if (view.getState().selectionOrigin === 'files') view.update({ selectionOrigin: undefined });
  // With the library open the context goes along and the node ids are left out; otherwise it is
  // the reverse. A card mentioned twice is sent once: ['a', 'b', 'a'] becomes ['a', 'b'].
  return agent.sendPrompt({
    prompt: message.text,
    model: message.model,
    thinkingLevel: message.thinkingLevel,
    ...(libraryOpen ? { workspaceContext } : { selectedNodeIds: [...new Set(message.nodeIds)] }),
    ...(message.newSession && { newSession: libraryOpen ? 'material-library' : 'vevavi' }),
  });
}
