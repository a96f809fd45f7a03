import type { MaterialLibraryCollection } from './assets.js';
export interface InteractionResponse {
  source: 'form' | 'message';
  values: Record<string, string | number | boolean>;
  message?: string;
  executionMode?: 'manual' | 'automatic';
}

export interface MaterialLibraryWorkspaceContext {
  type: 'material_library';
  activeScope?: { id: string; kind: string; name: string };
  activeCollection?: { id: string; scopeId: string; name: string };
  view: { query?: string; kind?: string; orientation?: string; usage?: string; favoriteOnly?: true; sort: string };
  collections: Pick<
    MaterialLibraryCollection,
    'id' | 'scopeId' | 'name' | 'memberCount' | 'manageable' | 'projectName'
  >[];
  /** What the user has selected, and means by "these". */
  selectedItems?: ToldMaterial[];
  /** How many are selected, where not all of them are told. */
  selectedCount?: number;
  /** The others that the user sees. */
  visibleItems: ToldMaterial[];
  hasMore: boolean;
}

export interface ToldMaterial {
  assetId: string;
  versionId: string;
  scopeId: string;
  name: string;
  fileName: string;
  kind: string;
  totalBytes: number;
  favorite: boolean;
  collectionIds: string[];
  /** Where it comes from another project. */
  projectName?: string;
}

export interface AgentFailureRef {
  category: AgentErrorCategory;
  source: 'assistant' | 'tool' | 'system';
  detail?: { code: string; values?: { count?: number; models?: string; projects?: string; path?: string } };
}

export interface AgentRun {
  id: string;
  sessionId: string;
  kernel: 'pi' | 'tool_runtime';
  vevaviNodeId?: string;
  title: string;
  status: 'queued' | 'running' | 'waiting_approval' | 'completed' | 'failed' | 'cancelled';
  progress: number;
  toolName?: string;
  detail?: string;
  approval?: ApprovalRequest;
  createdAt: string;
  updatedAt: string;
  steps: AgentToolCall[];
  /** What has become of that for which it pays, at the latest run of each card. */
  order?: OrderState;
}

/**
 * What has become of a paid order. `unsent` has cost nothing; `uncertain` may have arrived at the service or not, and while it
 * is `outOfReach` it is tried again; `fetchable` and `expired` were made, and did not arrive here.
 */
export type OrderState =
  | {
      is:
        | 'unsent'
        | 'outOfReach'
        | 'uncertain'
        | 'ordered'
        | 'atWork'
        | 'arrived'
        | 'expired'
        | 'givenUp'
        | 'ofOtherAccount';
    }
  /** The answer is what the service says in place of the result. */
  | { is: 'fetchable'; answer?: string }
  /** The reasons are the words of the service, if it has given any. */
  | { is: 'refused'; reasons: string[] };

export interface AgentToolCall {
  id: string;
  runId: string;
  sessionId: string;
  toolCallId: string;
  toolName: string;
  kind: 'read' | 'vevavi_mutation' | 'creative';
  executionOwner: 'tool_loop' | 'durable_task';
  durableTaskId?: string;
  durableTaskItemId?: string;
  status: AgentRun['status'];
  progress: number;
  detail?: string;
  attempt: number;
  maxAttempts: number;
  input?: unknown;
  output?: unknown;
  error?: string;
  vevaviNodeId?: string;
  externalExecutionId?: string;
  approvalScope?: 'once' | 'session';
  /** What has become of that for which the call pays, unless it went well. */
  order?: OrderState;
  dependsOnStepIds: [];
  createdAt: string;
  updatedAt: string;
}

export interface ApprovalRequest {
  id: string;
  runId: string;
  toolName: string;
  toolCallId: string;
  capability: string;
  executionOwner: 'tool_loop' | 'durable_task';
  riskClass: 'R0' | 'R1' | 'R2' | 'R3' | 'R4' | 'R5';
  allowedDecisions: ('deny' | 'allow_once' | 'allow_session')[];
  notice?: ApprovalNotice;
  completion?: 'in_process';
  sessionGrant?: { key: string; label: string };
  externalDataUse?: {
    purpose: 'generate' | 'verify' | 'analyze';
    destination: string;
    dataClass: 'internal' | 'confidential';
    model?: string;
    policyVersion: 'ambrel.external-data-use.v1';
  }[];
  title: string;
  summary: string;
  input: unknown;
  revision: number;
}

export type ApprovalNotice =
  | {
      kind: 'browser.interaction';
      origin: string;
      action: 'click' | 'fill' | 'select' | 'press';
      /** What can be read on the element, or beside it. */
      target?: string;
      /** The role of the element, such as `button`. */
      role?: string;
      key?: string;
      sessionGrant?: 'formInput' | 'linkNavigation' | 'keyboardInput';
    }
  | { kind: 'filesystem.external'; access: 'read' | 'write'; path: string }
  | {
      kind: 'shell.elevated';
      reason: string;
      localNetwork: boolean;
      readPaths: string[];
      writePaths: string[];
      automationBundleIds: string[];
      commandPrefix?: string;
    }
  | { kind: 'skillScript.prepare'; skillName: string; language: 'javascript' | 'python'; dependencyDigest: string }
  | {
      kind: 'skillScript.access';
      skillName: string;
      localNetwork: boolean;
      filesystem: { access: 'read' | 'read_write'; directory: string }[];
    }
  | {
      kind: 'ambrelCli.generate';
      modelRoute: string;
      /** The kind for which the user may agree for good. Questions of earlier versions mean both. */
      mediaType?: 'image' | 'video';
      /** What is to be made; questions of earlier versions do not say it. */
      title?: string;
      /** The chosen options: "9:16", "4K". */
      settings?: string[];
      /** What the same has taken last time. The service tells no price before. */
      lastPoints?: number;
      /** Nobody knows whether an earlier order like it has arrived. */
      mayCostTwice?: true;
      /** How many more questions like this one the plan of the task will bring. */
      remaining?: number;
      /** Ordered before, and only to be fetched now. */
      isPaid?: true;
    }
  /** What the words in the question are to be remembered as, or where they are to be looked for. */
  | { kind: 'memory'; about: 'user' | 'procedure' | 'skill' | 'otherProjects' }
  /** Questions of earlier versions name nothing. */
  | { kind: 'assetCatalog.collect'; name?: string }
  | {
      kind: 'vevaviDirect.generate';
      mediaType: 'image' | 'video';
      modelLabel: string;
      batch: number;
      /** What the same has taken last time. */
      lastPoints?: number;
      /** Ordered before, and only to be fetched now. */
      isPaid?: true;
    };

export interface AgentActivity {
  id: string;
  runId?: string;
  kind: 'assistant' | 'tool' | 'system';
  status: 'running' | 'completed' | 'failed' | 'denied';
  phase?: string;
  toolName?: string;
  content?: string;
  thinking?: string;
  thinkingStatus?: 'running' | 'completed';
  input?: string;
  output?: string;
  powerConsumption?: number;
  error?: AgentFailureRef;
  lifecycle?: {
    kind:
      | 'compaction.started'
      | 'compaction.completed'
      | 'autoRetry.started'
      | 'autoRetry.completed'
      | 'gateway.retry'
      | 'gateway.credentialRefresh';
    attempt?: number;
    maxAttempts?: number;
    delayMs?: number;
  };
  createdAt: string;
  updatedAt: string;
}

export type AgentErrorCategory =
  | 'auth_required'
  | 'quota_exhausted'
  | 'rate_limited'
  | 'invalid_input'
  | 'input_too_long'
  | 'prerequisite_missing'
  | 'not_found'
  | 'target_not_found'
  | 'result_unavailable'
  | 'runtime_conflict'
  | 'permission_denied'
  | 'network_unavailable'
  | 'timeout'
  | 'provider_unavailable'
  | 'output_limit'
  | 'submission_unknown'
  | 'cancelled'
  | 'unknown';

export type AgentRunStatus = AgentRun['status'];
export type AgentToolCallStatus = AgentToolCall['status'];
export type ToolExecutionOwner = AgentToolCall['executionOwner'];
export type ToolStepKind = AgentToolCall['kind'];
export type ApprovalDecision = ApprovalRequest['allowedDecisions'][number];
export type InteractionValue = string | number | boolean;

export interface InteractionField {
  id: string;
  type: 'select' | 'segmented' | 'toggle' | 'number' | 'text';
  label: string;
  value: InteractionValue;
  description?: string;
  options?: { value: string; label: string }[];
  min?: number;
  max?: number;
  step?: number;
}

export interface InteractionStep {
  id: string;
  title: string;
  description?: string;
  prompt?: string;
  references?: { nodeId: string; label: string }[];
  tool?: string;
  cost?: 'free' | 'paid' | 'unknown';
  dependsOnStepIds?: string[];
  fields?: InteractionField[];
}

export interface InteractionRequest {
  title: string;
  description?: string;
  steps: InteractionStep[];
  confirmLabel?: string;
  cancelLabel?: string;
}
