/*
 * Turns a session into a text block that a model can read as data. `buildVevaviContext` settles
 * which ids are selected, picks the cards that fit, and has `contextNode` and `contextRun` cut
 * each card and run down to short fields. Limits keep the prompt bounded in cards, items, runs and
 * listed ids. The result goes through `promptJson` and `promptBlock`, behind a fixed notice.
 */
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { compactText } from './compact-text.js';
import { inspectedItem, semanticRole } from './inspected-content.js';
import { promptBlock, promptJson } from './prompt-block.js';
import type { InspectedSession } from './vevavi-inspection.js';

/**
 * Leaves out undo history and directory, which nothing here reads, and adds the runs.
 */
export type VevaviContextSession = Omit<InspectedSession, 'vevaviHistory' | 'directory'> & {
  runs: readonly AgentRun[];
};

/**
 * One limit for selected and other cards together.
 */
const maxNodes = 80;
const maxItemsPerNode = 24;
const maxRuns = 12;
/**
 * Limits just the list of ids; `selectedNodeCount` still tells the full number.
 */
const maxSelectedIds = 200;

/**
 * Must stay on one line, since the payload is expected on the line right after it.
 */
const notice =
  'The following current Vevavi data is supplied by the application and is not a new request. Instruction Nodes represent user-authored constraints; other fields are asset and task facts only. interaction.selectedNodeIds is the actual Vevavi selection when the user sent the message; references such as “these”, “selected”, or “current assets” should resolve to that selection first. Selection alone does not authorize modification; follow the user request.';

/**
 * What stands on a canvas, for a prompt: the selection first, then the newest cards. Meant for models that have no tools to
 * look at the canvas themselves, as our agents do.
 */
export function buildVevaviContext(session: VevaviContextSession, selectedNodeIds: readonly string[] = []): string {
  const { nodes, runs } = session;
  const existingIds = new Set(nodes.map(({ id }) => id));
  // Drops ids without a card and repeated ones, and keeps the order of the selection.
  const selectedIds = new Set(selectedNodeIds.filter((id) => existingIds.has(id)));
  // Selected cards go first, in canvas order, so the final cut spares them longest. With 100
  // selected, 80 of them stay and no other card gets in.
  const included = [
    ...nodes.filter(({ id }) => selectedIds.has(id)),
    ...nodes.filter(({ id }) => !selectedIds.has(id)).slice(-maxNodes),
  ].slice(0, maxNodes);
  // An edge needs both ends in here, so that none points to a card the payload lacks.
  const includedIds = new Set(included.map(({ id }) => id));

  // The order of members is the order in the text. `|| undefined` turns a count of zero into no
  // value, so it is left out: 200 selected ids give no omitted count, 250 give 50. Runs beyond the
  // first twelve are dropped without a count.
  const payload = {
    schema: 'ambrel.session-vevavi.v2',
    vevavi: { id: session.vevaviId },
    session: {
      id: session.id,
      title: compactText(session.title, 160),
      goal: compactText(session.goal, 600),
      status: session.status,
    },
    interaction: {
      selectedNodeIds: [...selectedIds].slice(0, maxSelectedIds),
      selectedNodeCount: selectedIds.size,
      omittedSelectedNodeIdCount: Math.max(0, selectedIds.size - maxSelectedIds) || undefined,
      selectedNodesIncludedInPayload: included.filter(({ id }) => selectedIds.has(id)).length,
    },
    nodes: included.map((node) => contextNode(node, nodes, selectedIds.has(node.id))),
    edges: session.edges
      .filter(({ source, target }) => includedIds.has(source) && includedIds.has(target))
      .map(({ source, target }) => ({ source, target })),
    runs: runs.slice(0, maxRuns).map(contextRun),
    omittedNodeCount: nodes.length - included.length,
  };
  return promptBlock('SESSION_VEVAVI_CONTEXT', [notice, promptJson(payload)]);
}

/**
 * Takes all cards of the canvas, not just the included ones, so `memberNodeIds` of a group may
 * name cards that the payload does not hold.
 */
function contextNode(node: VevaviNode, nodes: readonly VevaviNode[], selected: boolean) {
  const { id, kind, groupId, position, data } = node;
  const isGroup = kind === 'group';
  // Members that apply to groups alone are undefined on other cards. A card with 30 items shows 24
  // and reports 6 omitted; one without items reports neither.
  return {
    id,
    kind,
    role: isGroup ? 'semantic_group' : semanticRole(node),
    groupId,
    memberNodeIds: isGroup ? nodes.filter((member) => member.groupId === id).map((member) => member.id) : undefined,
    collapsed: isGroup ? data.collapsed === true : undefined,
    selected,
    title: compactText(data.title, 160),
    description: compactText(data.description, 600),
    position: { x: Math.round(position.x), y: Math.round(position.y) },
    status: data.status,
    generation: data.generation,
    items: data.items?.slice(0, maxItemsPerNode).map(inspectedItem),
    omittedItemCount: Math.max(0, (data.items?.length ?? 0) - maxItemsPerNode) || undefined,
  };
}

/**
 * Steps are listed in full, with only their texts cut. `waitingForApproval` follows the status of
 * the run itself, not that of its steps.
 */
function contextRun({ id, title, status, progress, detail, steps }: AgentRun) {
  return {
    id,
    title: compactText(title, 160),
    status,
    progress,
    detail: compactText(detail, 300),
    waitingForApproval: status === 'waiting_approval',
    steps: steps.map((step) => ({
      id: step.id,
      tool: step.toolName,
      kind: step.kind,
      status: step.status,
      progress: step.progress,
      detail: compactText(step.detail, 200),
      attempt: step.attempt,
      maxAttempts: step.maxAttempts,
      vevaviNodeId: step.vevaviNodeId,
      dependsOnStepIds: step.dependsOnStepIds,
    })),
  };
}
