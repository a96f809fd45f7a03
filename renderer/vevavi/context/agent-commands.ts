import type { VevaviNodeWork } from '../../../shared/contracts/agent-commands.js';
import type { MaterialLibraryWorkspaceContext } from '../../../shared/contracts/agent-execution.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { RuntimeCommandOf } from '../../../shared/contracts/runtime-commands.js';
import type { ApprovalMode } from '../../../shared/contracts/workspace.js';
import type { MaskEdit, ReferenceGenerationRequest } from './dialog-requests.js';
import type { DirectGenerationRequest } from './node-bar-inputs.js';

export type ApprovalAnswer = Omit<RuntimeCommandOf<'approval.respond'>, 'type' | 'sessionId'>;

export type AgentSessionKind = 'vevavi' | 'material-library';

export interface AgentPrompt {
  prompt: string;
  /** The chosen cards; by default the selection of the canvas. */
  selectedNodeIds?: string[];
  nodeWork?: VevaviNodeWork;
  model?: string;
  thinkingLevel?: ThinkingLevel;
  workspaceContext?: MaterialLibraryWorkspaceContext;
  /** Given by a button that says that it uses points: the agent generates without asking again. */
  generationMode?: 'automatic';
  /** Create a conversation first and send the prompt there. */
  newSession?: AgentSessionKind;
}

/** What the window can ask of the agent. Failures have been shown when these settle. */
export interface AgentCommands {
  /** False: not sent, or failed. The caller puts the text back. */
  sendPrompt(prompt: AgentPrompt): Promise<boolean>;
  runReferenceGeneration(request: ReferenceGenerationRequest): Promise<boolean>;
  resumeRun(runId: string): Promise<void>;
  /** Sends the message again with which a run began that has failed. */
  retryRun(runId: string): Promise<void>;
  /** Answers what the user had written to the agent, and it has not heard. */
  cancelRun(runId: string): Promise<readonly string[]>;
  respondApproval(answer: ApprovalAnswer): Promise<void>;
  setSessionApprovalMode(mode: ApprovalMode): Promise<void>;
  setSessionModel(model: string, thinkingLevel?: ThinkingLevel): Promise<void>;
  /** Answers whether the card has its result. */
  runDirectGeneration(nodeId: string, request: DirectGenerationRequest): Promise<boolean>;
  /** Answers whether the mask has become a card, with which the agent works from then on. */
  runMaskEdit(edit: MaskEdit): Promise<boolean>;
}

/** A text that waits in the composer of a conversation that has just been opened. */
export interface VevaviInitialPrompt {
  sessionId: string;
  value: string;
  /** Answers what the user has typed since they asked for the canvas. */
  typed(): Promise<string>;
}

export interface WorkspaceNavigation {
  selectVevavi(vevaviId: string, initialPrompt?: string): Promise<void>;
  createVevavi(projectId: string, title?: string, initialPrompt?: string): Promise<void>;
  /** Answers the id of the new conversation. */
  createAgentSession(kind?: AgentSessionKind): Promise<string | undefined>;
  selectAgentSession(sessionId: string): Promise<void>;
  openProject(projectId: string): Promise<void>;
}
