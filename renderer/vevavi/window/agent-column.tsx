import { type ReactNode, useMemo } from 'react';
import { AgentWorkspace } from '../../agent/panel/agent-workspace.js';
import type { AgentWorkspaceProps, PanelMessage } from '../../agent/panel/agent-workspace-props.js';
import { vevaviNodeReferences, vevaviSelectionReferences } from '../../agent/references/vevavi-references.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { RenderProfileBoundary } from '../../app/ui/render-profile-boundary.js';
import type { AgentCommands, VevaviInitialPrompt } from '../context/agent-commands.js';
import { type ShownConversation, vevaviSessionsByMembership } from '../context/shown-conversation.js';
import type { WindowParts } from '../context/window-parts.js';
import { AgentPanelResizeHandle } from './agent-panel-resize-handle.js';
import type { AgentPanelWidth } from './use-agent-panel-width.js';

/** The agent of the canvas or, while the material library is open, that of the library. */
export function AgentColumn({
  parts,
  conversation,
  initialPrompt,
  width,
  onApprovalRespond,
}: {
  parts: WindowParts;
  conversation: ShownConversation;
  initialPrompt?: VevaviInitialPrompt;
  width: AgentPanelWidth;
  onApprovalRespond: AgentCommands['respondApproval'];
}): ReactNode {
  const { state, library, agent, navigation, actions } = parts;
  const { snapshot, busySessionIds } = state;
  const canvasAgent = useCanvasAgent(parts, conversation);
  if (!snapshot) return null;
  return (
    <div className="agent-column">
      <AgentPanelResizeHandle width={width} />
      <RenderProfileBoundary id="AgentWorkspace:main-agent">
        <AgentWorkspace
          session={conversation}
          sessions={vevaviSessionsByMembership({
            sessions: snapshot.sessions,
            vevaviId: conversation.vevaviId,
            libraryOpen: library.libraryOpen,
            librarySessionIds: library.agentSessionIds,
          })}
          providers={snapshot.providers}
          busy={busySessionIds.has(conversation.id)}
          busySessionIds={busySessionIds}
          unreadSessionIds={state.unreadCompletedSessionIds}
          {...(library.libraryOpen ? libraryAgent(parts) : canvasAgent)}
          powerBalanceAmount={state.authSnapshot.account?.powerBalanceAmount ?? undefined}
          transientActivity={state.transientAgentFailures.get(conversation.id)}
          initialPrompt={initialPrompt?.sessionId === conversation.id ? initialPrompt.value : undefined}
          onSend={(message) => sendMessage(parts, message)}
          onResume={agent.resumeRun}
          onCancel={agent.cancelRun}
          onApprovalRespond={onApprovalRespond}
          onApprovalModeChange={(mode) => void agent.setSessionApprovalMode(mode)}
          onModelChange={(model, thinkingLevel) => void agent.setSessionModel(model, thinkingLevel)}
          onOpenMembership={actions.openMembership}
          // The conversation is created with its first message.
          onCreateSession={() => {}}
          onSelectSession={(sessionId) => void navigation.selectAgentSession(sessionId)}
        />
      </RenderProfileBoundary>
    </div>
  );
}

type Surface = Pick<
  AgentWorkspaceProps,
  'agentDefinitionId' | 'workspaceContextReady' | 'vevaviReferences' | 'vevaviMentions'
>;

/** Read anew only when the canvas has changed: the conversation changes with every word of an answer. */
function useCanvasAgent({ view }: WindowParts, { nodes }: ShownConversation): Surface {
  const { selectedNodeIds } = view.state;
  const { t } = useLocale();
  const vevaviMentions = useMemo(() => vevaviNodeReferences({ nodes }, t), [nodes, t]);
  const vevaviReferences = useMemo(
    () => vevaviSelectionReferences({ nodes }, selectedNodeIds, t),
    [nodes, selectedNodeIds, t],
  );
  return { agentDefinitionId: 'vevavi-agent', vevaviReferences, vevaviMentions };
}

const noMentions: Surface['vevaviMentions'] = [];

function libraryAgent({ library }: WindowParts): Surface {
  return {
    agentDefinitionId: 'material-library-agent',
    workspaceContextReady: library.workspaceContext !== undefined,
    vevaviMentions: noMentions,
  };
}

/** Answers whether it was sent; if not, the panel keeps the text. */
async function sendMessage({ agent, library }: WindowParts, message: PanelMessage): Promise<boolean> {
  const { libraryOpen, workspaceContext } = library;
  // Without knowing what the user looks at, the library's agent would answer about something else.
  if (libraryOpen && !workspaceContext) return false;
  return agent.sendPrompt({
    prompt: message.text,
    model: message.model,
    thinkingLevel: message.thinkingLevel,
    ...(libraryOpen ? { workspaceContext } : { selectedNodeIds: [...new Set(message.nodeIds)] }),
    ...(message.newSession && { newSession: libraryOpen ? 'material-library' : 'vevavi' }),
  });
}
