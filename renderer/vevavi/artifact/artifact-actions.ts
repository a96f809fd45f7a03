import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { VevaviHistoryEntry, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { isAgentsEntry, madeAt } from '../../../shared/vevavi/history-entries.js';
import { inChunks } from '../../app/bridge/in-chunks.js';
import type { ArtifactPreview } from '../context/artifact-preview.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { nodeOpenMode, pickArtifactItem } from '../rules/node-content.js';
import { copyItem, saveItem, tellUnseenWork } from './item-files.js';

/** What the viewer's buttons do. False: it failed or was given up; a failure has been shown. */
export type ArtifactActions = ReturnType<typeof artifactActions>;

/**
 * Opens a card in the viewer, with its versions or without, and a collapsed group in its place: its arrow may lie under other
 * cards. Most drafts have nothing to show.
 */
export function openNode(
  { view, conversation, invoke }: VevaviContext,
  node: VevaviNode,
  how: Pick<ArtifactPreview, 'historyOnly' | 'choices' | 'plays'> = {},
): void {
  if (node.kind === 'group' && node.data.collapsed && conversation) {
    const { id: sessionId } = conversation;
    void invoke({ type: 'vevavi.group.setCollapsed', sessionId, groupId: node.id, collapsed: false });
  }
  if (!how.historyOnly && nodeOpenMode(node) !== 'preview') return;
  const item = pickArtifactItem(node.data.items);
  // The editor of a text takes the place of the prompt, which would lie there again after it.
  view.update({ preview: { node, item, ...how }, ...(!item && { promptCalledAt: undefined }) });
}

const isUndo = ({ direction }: VevaviHistoryEntry) => direction === 'undo';

/** What the viewer can do with files. The actions read the context when they are called. */
export function artifactActions(context: VevaviContext) {
  const showPresent = (nodeId: string, choice?: string) => {
    const { preview } = context.view.getState();
    const node = context.conversation?.nodes.find(({ id }) => id === nodeId);
    if (!node || preview?.node?.id !== nodeId) return;
    const { historyOnly, choices = [] } = preview;
    openNode(context, node, { historyOnly, choices: choice ? [...choices, choice] : choices });
  };
  const nextStep = (direction: VevaviHistoryEntry['direction']) =>
    context.conversation?.vevaviHistory.entries.find((entry) => entry.direction === direction);
  const stepVersion = async (direction: VevaviHistoryEntry['direction']) => {
    const { activeSessionId, invoke, view } = context;
    const { current: sessionId } = activeSessionId;
    const { node, choices } = view.getState().preview ?? {};
    const step = nextStep(direction);
    if (!sessionId || !node || !step || !choices?.includes(madeAt(step))) return;
    const answer = await invoke({ type: 'vevavi.history.restore', sessionId, revisionId: step.id, direction });
    if (answer) showPresent(node.id);
  };
  let lastStep = Promise.resolve();
  let lastSaved: { nodeId: string; before: string; stepId: string } | undefined;
  return {
    /** Shows the version that the card has now, in the viewer that is open for it. */
    showPresent,
    save: (item: ArtifactItem, suggestedTitle?: string) => saveItem(context, item, suggestedTitle),
    copyToClipboard: (item: ArtifactItem) => copyItem(context, item),
    tellKeptText: () => tellUnseenWork(context, context.t('artifact.textKept')),

    async setCurrentRevision(nodeId: string, revisionId: string) {
      const { activeSessionId, invoke } = context;
      const { current: sessionId } = activeSessionId;
      if (!sessionId) return false;
      const before = nextStep('undo')?.id;
      const answer = await invoke({ type: 'vevavi.node.revision.setCurrent', sessionId, nodeId, revisionId });
      const made = nextStep('undo');
      const isOwn = made !== undefined && made.id !== before && !isAgentsEntry(made.id);
      if (answer) showPresent(nodeId, isOwn ? madeAt(made) : undefined);
      return Boolean(answer);
    },

    /** Takes back that a version was chosen in the open viewer, or redoes it, if that is the next step. */
    stepVersion(direction: VevaviHistoryEntry['direction']) {
      // A quick second press must not mean the same step again.
      lastStep = lastStep.then(() => stepVersion(direction));
    },

    async writeText(nodeId: string, text: string) {
      const { conversation, invoke } = context;
      if (!conversation) return false;
      const sources = conversation.edges.filter(({ target }) => target === nodeId).map(({ source }) => source);
      // The host refuses the text when it comes with more.
      const [sourceNodeIds = []] = inChunks(sources, commandLimits.selectedNodes);
      const shown = () => context.conversation?.nodes.find(({ id }) => id === nodeId);
      const fill = async () => {
        const overRevisionId = shown()?.file?.currentRevisionId;
        const command = {
          type: 'vevavi.node.fillText',
          sessionId: conversation.id,
          nodeId,
          text,
          sourceNodeIds,
        } as const;
        const answer = await invoke({ ...command, ...(overRevisionId && { overRevisionId }) });
        return answer?.nodeIds?.includes(nodeId);
      };
      const before = shown()?.data.description;
      // It would be a step that undo takes back without a change, and nothing could be redone any longer.
      if (before?.trim() === text) return true;
      const { id: stepId } = nextStep('undo') ?? {};
      if (lastSaved?.nodeId === nodeId && lastSaved.before === text && lastSaved.stepId === stepId) {
        // Undo in the editor has led back there. As a new step, undo on the canvas would bring back what was taken away.
        const step = { sessionId: conversation.id, revisionId: stepId, direction: 'undo' } as const;
        return Boolean(await invoke({ type: 'vevavi.history.restore', ...step }));
      }
      let isFilled = await fill();
      // Another program has written the file in the meantime, but nothing that the user would have to see first.
      if (isFilled === false && shown()?.data.description === before) isFilled = await fill();
      const [made, earlier] = context.conversation?.vevaviHistory.entries.filter(isUndo) ?? [];
      const isOwnStep = isFilled && made && made.id !== stepId && earlier?.id === stepId;
      lastSaved = isOwnStep && before ? { nodeId, before: before.trim(), stepId: made.id } : undefined;
      return isFilled ?? false;
    },
  };
}
