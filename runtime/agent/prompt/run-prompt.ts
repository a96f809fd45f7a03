import type { AgentDefinition } from '../../../shared/agents/agent-definition-registry.js';
import { materialLibraryAgentDefinition } from '../../../shared/agents/agent-definitions.js';
import type { MaterialLibraryWorkspaceContext } from '../../../shared/contracts/agent-execution.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import type { PendingVevaviExecution } from '../../modules/vevavi-agent/pending-vevavi-execution.js';
import { promptBlock, promptJson } from '../../modules/vevavi-agent/prompt-block.js';
import type {
  PreparedVevaviNodeWork,
  VevaviReferenceContext,
  VevaviTargetContext,
} from '../../modules/vevavi-agent/vevavi-agent-context.js';
import { vevaviAgentAssetLimit } from '../../modules/vevavi-agent/vevavi-agent-projection.js';
import {
  applyVevaviSemanticTextBudget,
  type VevaviRequest,
  vevaviAgentSemanticContextCharacterBudget,
} from './vevavi-semantic-text-budget.js';

/** What a page sends along when the work is not about a canvas. */
export type AgentWorkspaceContext =
  MaterialLibraryWorkspaceContext | { type: `business:${string}`; [member: string]: unknown };

export interface RunPromptContext {
  nodeWork?: PreparedVevaviNodeWork;
  selectedNodeIds?: readonly string[];
  /** The references, which like the next two hold over those of the node work. */
  referenceAssets?: VevaviReferenceContext[];
  targetContext?: VevaviTargetContext;
  pendingExecutions?: PendingVevaviExecution[];
  workspaceContext?: AgentWorkspaceContext;
  agentDefinition: AgentDefinition;
}

export interface RunPromptNotes {
  refineSessionTitle?: boolean;
  /** How the user wants paid generation to run, as it was understood. */
  generationMode?: keyof typeof generationModes;
}

const generationModes = {
  automatic: 'automatic. Generate without asking for a mode.',
  manual: 'manual. Prepare the drafts and stop.',
  none: 'none. Ask with the form before any paid generation.',
};

/** The first message of a run: what the user wrote, and blocks of data that say what it is about. */
export function composePromptForRun(
  context: RunPromptContext,
  userPrompt: string,
  { refineSessionTitle = false, generationMode }: RunPromptNotes = {},
): string {
  const { workspaceContext, agentDefinition } = context;
  return [
    userPrompt,
    ...(workspaceContext ? [workspaceBlock(workspaceContext, agentDefinition)] : []),
    ...(hasVevaviRequest(context, userPrompt) ? [vevaviBlock('AMBREL_VEVAVI_REQUEST', vevaviRequest(context))] : []),
    ...(generationMode ? [generationModeBlock(generationMode)] : []),
    ...(refineSessionTitle ? [promptBlock('AMBREL_SESSION_TITLE_REQUEST', ['refine=true'])] : []),
  ].join('\n\n');
}

const generationModeBlock = (mode: keyof typeof generationModes, nodeIds: readonly string[] = []) =>
  promptBlock('AMBREL_GENERATION_MODE', [
    ...(nodeIds.length ? [`${onlyForCards}${promptJson(nodeIds)}`] : []),
    `Execution mode stated by the user: ${generationModes[mode]}`,
  ]);
const onlyForCards = 'Only for what is made from these cards: ';

/**
 * A message to an agent at work, with which the user has chosen that it generates by itself: from the cards of this
 * message, whatever holds for the rest of the task.
 */
export const withAutomaticMode = (message: string, nodeIds?: readonly string[]): string =>
  `${message}\n\n${generationModeBlock('automatic', nodeIds)}`;

/** The cards for which such a message has chosen the mode; none for the whole task. Nothing for any other message. */
export function automaticModeOf(message: string): { nodeIds: string[] } | undefined {
  if (message.endsWith(generationModeBlock('automatic'))) return { nodeIds: [] };
  const line = message.split('\n').at(-3) ?? '';
  if (!line.startsWith(onlyForCards)) return undefined;
  const nodeIds = parseJson(line.slice(onlyForCards.length)) as string[];
  return Array.isArray(nodeIds) && message.endsWith(generationModeBlock('automatic', nodeIds))
    ? { nodeIds }
    : undefined;
}

/**
 * Words a message to an agent at work, sent with another selection. Where that would be longer than such a message may
 * be, it tells less of each card: the agent can look at the rest, but must hear what the user says.
 */
export function promptForVevaviSelectionUpdate(
  userPrompt: string,
  referenceAssets: readonly VevaviReferenceContext[],
  pendingExecutions: readonly PendingVevaviExecution[] = [],
  maxLength = Number.POSITIVE_INFINITY,
): string {
  for (let share = 1; ; share /= 2) {
    const assetLimit = Math.floor(vevaviAgentAssetLimit * share);
    const request: VevaviRequest = {
      contextVersion: 'ambrel.vevavi-request.v2',
      request: { scope: 'main', action: 'selection_update', description: descriptions.selectionUpdate },
      ...selectedInputs(
        referenceAssets.map((reference) => withAssets(reference, assetLimit)),
        pendingExecutions,
      ),
    };
    const textLimit = Math.floor(vevaviAgentSemanticContextCharacterBudget * share);
    const prompt = `${userPrompt}\n\n${vevaviBlock('AMBREL_VEVAVI_SELECTION_UPDATE', request, textLimit)}`;
    if (prompt.length <= maxLength || textLimit === 0) return prompt;
  }
}

function withAssets(reference: VevaviReferenceContext, limit: number): VevaviReferenceContext {
  const { assets, omittedAssetCount } = reference;
  const kept = assets.slice(0, limit);
  return { ...reference, omittedAssetCount: omittedAssetCount + assets.length - kept.length, assets: kept };
}

/** Tells the agent what the user sees now. Where it would be too long, it tells of fewer things. */
export function promptForWorkspaceContextUpdate(
  userPrompt: string,
  workspaceContext: AgentWorkspaceContext,
  definition: AgentDefinition = materialLibraryAgentDefinition,
  maxLength = Number.POSITIVE_INFINITY,
): string {
  const prompt = `${userPrompt}\n\n${workspaceBlock(workspaceContext, definition)}`;
  if (prompt.length <= maxLength || workspaceContext.type !== 'material_library') return prompt;
  const { collections, visibleItems, selectedItems = [], selectedCount = selectedItems.length } = workspaceContext;
  const others = collections.length + visibleItems.length;
  if (others + selectedItems.length === 0) return prompt;
  const fewer = {
    ...workspaceContext,
    collections: firstHalf(collections),
    visibleItems: firstHalf(visibleItems),
    // What the user has selected matters most.
    ...(others === 0 && { selectedItems: firstHalf(selectedItems), selectedCount }),
    hasMore: true,
  };
  return promptForWorkspaceContextUpdate(userPrompt, fewer, definition, maxLength);
}

const firstHalf = <T>(list: readonly T[]): T[] => list.slice(0, Math.floor(list.length / 2));

const descriptions = {
  node: 'The target is the default edit destination and the inputs are its direct references. Other nodes may be created or changed when the user asks to split, derive or connect.',
  main: 'The inputs are the nodes that were selected when the message was sent, without what is connected to them. What the message itself names counts more.',
  selectionUpdate:
    'The inputs are the nodes that were selected when this message was sent, and replace earlier main-scope inputs. What the message itself names counts more.',
};

/** Messages that waited for the run may carry a selection already, which is newer than the one it began with. */
function hasVevaviRequest({ nodeWork, selectedNodeIds = [] }: RunPromptContext, userPrompt: string): boolean {
  if (nodeWork) return true;
  return selectedNodeIds.length > 0 && !userPrompt.includes('[AMBREL_VEVAVI_SELECTION_UPDATE]');
}

function vevaviRequest({ nodeWork, ...context }: RunPromptContext): VevaviRequest {
  const references = context.referenceAssets ?? nodeWork?.referenceAssets ?? [];
  const pendingExecutions = context.pendingExecutions ?? nodeWork?.pendingExecutions ?? [];
  if (!nodeWork) {
    return {
      contextVersion: 'ambrel.vevavi-request.v2',
      request: { scope: 'main', action: 'use_selection', description: descriptions.main },
      ...selectedInputs(references, pendingExecutions),
    };
  }
  const { action, requestedKind, generation } = nodeWork;
  return {
    contextVersion: 'ambrel.vevavi-request.v2',
    request: { scope: 'node', action, description: descriptions.node, requestedKind, generation },
    target: context.targetContext ?? nodeWork.targetContext,
    inputs: references.map((reference) => ({ role: 'direct_reference', ...reference })),
    ...pendingMember(pendingExecutions),
  };
}

function selectedInputs(
  references: readonly VevaviReferenceContext[],
  pendingExecutions: readonly PendingVevaviExecution[],
): Pick<VevaviRequest, 'inputs' | 'pendingExecutions'> {
  return {
    inputs: references.map((reference) => ({ role: 'user_selected', ...reference })),
    ...pendingMember(pendingExecutions),
  };
}

function pendingMember(pending: readonly PendingVevaviExecution[]): Pick<VevaviRequest, 'pendingExecutions'> {
  return pending.length > 0 ? { pendingExecutions: [...pending] } : {};
}

function vevaviBlock(name: string, request: VevaviRequest, textLimit?: number): string {
  return promptBlock(name, [promptJson(applyVevaviSemanticTextBudget(request, textLimit))]);
}

function workspaceBlock(context: AgentWorkspaceContext, definition: AgentDefinition): string {
  const { kind: type, description } = definition.context;
  const request = { contextVersion: 'ambrel.workspace-context.v1', workspace: { type, description }, context };
  return promptBlock('AMBREL_WORKSPACE_CONTEXT', [promptJson(request)]);
}
