import { agentMessagingBlocked } from '../../../shared/agents/account-capabilities.js';
import type { OpenOrder } from '../../../shared/contracts/application.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { ApprovalMode, SessionSummary } from '../../../shared/contracts/workspace.js';
import type { WorkspaceState } from '../../app/replica/workspace-state.js';
import type { ApprovalAnswer, VevaviInitialPrompt } from '../../vevavi/context/agent-commands.js';
import type { VevaviReference } from '../references/vevavi-references.js';

export interface PanelMessage {
  text: string;
  model: string;
  thinkingLevel?: ThinkingLevel;
  nodeIds: string[];
  /** Begin a conversation with it. */
  newSession: boolean;
}

/** What stands beside the panel and goes along with its messages. */
export interface PanelSurface {
  agentDefinitionId: 'vevavi-agent' | 'material-library-agent';
  /** All cards that a message can name. */
  vevaviMentions: VevaviReference[];
  workspaceContextReady?: boolean;
}

/** The conversation itself the panel's parts read from the replica: an answer that grows draws its own entry alone. */
export interface AgentWorkspaceProps extends PanelSurface {
  /** The conversations that can be switched to. */
  sessions: SessionSummary[];
  initialPrompt?: VevaviInitialPrompt;
  /** Answers whether it was sent; if not, the composer gets its text back. */
  onSend(message: PanelMessage): Promise<boolean>;
  onResume(runId: string): Promise<void>;
  /** Sends the message again with which a failed run began. */
  onRetry(runId: string): Promise<void>;
  /** Answers what the user had written to the agent, and it has not heard. */
  onCancel(runId: string): Promise<readonly string[]>;
  onApprovalRespond(answer: ApprovalAnswer): Promise<void>;
  onApprovalModeChange?(mode: ApprovalMode): void;
  onModelChange(model: string, thinkingLevel?: ThinkingLevel): void;
  onOpenMembership?(): void;
  /** Gets what an order has made that was paid for and has not arrived. */
  onFetchPaid?(order: OpenOrder): Promise<void>;
  /** Lets the agent order the same again in its place. */
  onGiveUpPaid?(order: OpenOrder): Promise<void>;
  onCreateSession(): void;
  onSelectSession(sessionId: string): void;
}

/** Why nothing can be sent at all. */
export function messagingBlock(
  { authSnapshot }: Pick<WorkspaceState, 'authSnapshot'>,
  { workspaceContextReady = true }: Pick<PanelSurface, 'workspaceContextReady'>,
): 'balance' | 'context' | undefined {
  if (agentMessagingBlocked(authSnapshot.account)) return 'balance';
  return workspaceContextReady ? undefined : 'context';
}
