import { agentMessagingBlocked } from '../../../shared/agents/account-capabilities.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { ProviderStatus } from '../../../shared/contracts/application.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { ApprovalMode, SessionSummary } from '../../../shared/contracts/workspace.js';
import type { ApprovalAnswer } from '../../vevavi/context/agent-commands.js';
import type { ShownConversation } from '../../vevavi/context/shown-conversation.js';
import type { VevaviReference, VevaviSelection } from '../references/vevavi-references.js';

export interface PanelMessage {
  text: string;
  model: string;
  thinkingLevel?: ThinkingLevel;
  nodeIds: string[];
  /** Begin a conversation with it. */
  newSession: boolean;
}

export interface AgentWorkspaceProps {
  session: ShownConversation;
  /** Those that can be switched to. */
  sessions: SessionSummary[];
  providers: ProviderStatus;
  /** A command for the shown conversation is under way. */
  busy: boolean;
  busySessionIds: ReadonlySet<string>;
  unreadSessionIds: ReadonlySet<string>;
  vevaviReferences?: VevaviSelection;
  /** All cards that a message can name. */
  vevaviMentions: VevaviReference[];
  agentDefinitionId: 'vevavi-agent' | 'material-library-agent';
  workspaceContextReady?: boolean;
  powerBalanceAmount?: number;
  /** The command of this conversation that failed last. */
  transientActivity?: AgentActivity;
  initialPrompt?: string;
  /** Answers whether it was sent; if not, the composer gets its text back. */
  onSend(message: PanelMessage): Promise<boolean>;
  onResume(runId: string): Promise<void>;
  onCancel(runId: string): Promise<void>;
  onApprovalRespond(answer: ApprovalAnswer): Promise<void>;
  onApprovalModeChange?(mode: ApprovalMode): void;
  onModelChange(model: string, thinkingLevel?: ThinkingLevel): void;
  onOpenMembership?(): void;
  onCreateSession(): void;
  onSelectSession(sessionId: string): void;
}

/** Why nothing can be sent at all. */
export function messagingBlock({
  powerBalanceAmount,
  workspaceContextReady = true,
}: Pick<AgentWorkspaceProps, 'powerBalanceAmount' | 'workspaceContextReady'>): 'balance' | 'context' | undefined {
  if (agentMessagingBlocked({ powerBalanceAmount })) return 'balance';
  return workspaceContextReady ? undefined : 'context';
}
