import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { inChunks } from '../../app/bridge/in-chunks.js';
import { type ArtifactPreview, nodeRelations } from '../context/artifact-preview.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { nodeOpenMode, pickArtifactItem } from '../rules/node-content.js';
import { copyItem, reloadLibraryPage, saveItem } from './item-files.js';

/** What the viewer's buttons do. False: it failed or was given up; a failure has been shown. */
export interface ArtifactActions {
  save(item: ArtifactItem, suggestedTitle?: string): Promise<boolean>;
  copyToClipboard(item: ArtifactItem): Promise<boolean>;
  restoreVersion(familyId: string, version: number, itemId: string): Promise<boolean>;
  setCurrentRevision(nodeId: string, revisionId: string): Promise<boolean>;
  writeText(nodeId: string, text: string): Promise<boolean>;
}

/** Opens a card in the viewer, with its versions or without. Groups and most drafts have nothing to show there. */
export async function openNode(
  context: VevaviContext,
  node: VevaviNode,
  { historyOnly = false, plays }: { historyOnly?: boolean; plays?: boolean } = {},
): Promise<void> {
  const { conversation, view } = context;
  if (!conversation || (!historyOnly && nodeOpenMode(node) !== 'preview')) return;
  view.update({ historyOnlyNodeId: historyOnly ? node.id : undefined });
  const item = pickArtifactItem(node.data.items);
  const relations = nodeRelations(node, conversation.nodes, conversation.edges);
  if (item?.versionFamilyId) {
    await openFamily(context, { familyId: item.versionFamilyId, itemId: item.id, relations, plays });
  } else {
    newestOpening = undefined;
    view.update({ preview: { item, onVevaviItemIds: item ? [item.id] : [], context: relations, plays } });
  }
}

/** Tells whether the user has opened something else while the versions of a file were read. */
let newestOpening: symbol | undefined;

async function openFamily(
  context: VevaviContext,
  wanted: { familyId: string; itemId: string; relations?: ArtifactPreview['context']; plays?: boolean },
): Promise<void> {
  const { activeSessionId, conversation, view, setError, errorMessage } = context;
  const sessionId = conversation?.id;
  const opening = Symbol(wanted.familyId);
  newestOpening = opening;
  const isWanted = () => newestOpening === opening && activeSessionId.current === sessionId;
  setError(null);
  try {
    const detail = await ambrelDesktop()?.getArtifactFamily(sessionId ?? '', wanted.familyId);
    if (!isWanted()) return;
    const versions = detail?.versions ?? [];
    const shown =
      versions.find(({ itemId, item }) => item && itemId === wanted.itemId) ?? versions.find(({ item }) => item);
    if (!detail || !shown?.item) throw new Error('Artifact family has no previewable content snapshot');
    const item = versions.length > 1 ? { ...shown.item, versionHistory: versions } : shown.item;
    const { relations, plays } = wanted;
    view.update({ preview: { item, onVevaviItemIds: detail.family.vevaviItemIds, context: relations, plays } });
  } catch (error) {
    if (isWanted()) setError(errorMessage(error, 'app.error.artifactVersions'));
  }
}

/** What the viewer can do with files. The actions read the context when they are called. */
export function artifactActions(context: VevaviContext): ArtifactActions {
  return {
    save: (item, suggestedTitle) => saveItem(context, item, suggestedTitle),
    copyToClipboard: (item) => copyItem(context, item),

    async restoreVersion(familyId, version, itemId) {
      const { activeSessionId, invoke, view } = context;
      const { current: sessionId } = activeSessionId;
      if (!sessionId) return false;
      view.update(({ preview }) => ({ preview: preview && showingVersion(preview, itemId) }));
      const restored = await invoke({ type: 'artifact.version.restore', sessionId, familyId, version });
      if (!restored) return false;
      if (activeSessionId.current !== sessionId) return true;
      const { preview } = view.getState();
      await Promise.all([
        // Whoever has closed the viewer meanwhile does not want it back.
        preview && openFamily(context, { familyId, itemId, relations: preview.context }),
        reloadLibraryPage(context),
      ]);
      return true;
    },

    async setCurrentRevision(nodeId, revisionId) {
      const { activeSessionId, invoke } = context;
      const { current: sessionId } = activeSessionId;
      if (!sessionId) return false;
      return Boolean(await invoke({ type: 'vevavi.node.revision.setCurrent', sessionId, nodeId, revisionId }));
    },

    async writeText(nodeId, text) {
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
      let isFilled = await fill();
      // Another program has written the file in the meantime, but nothing that the user would have to see first.
      if (isFilled === false && shown()?.data.description === before) isFilled = await fill();
      return isFilled ?? false;
    },
  };
}

function showingVersion(preview: ArtifactPreview, itemId: string): ArtifactPreview {
  const versionHistory = preview.item?.versionHistory;
  const version = versionHistory?.find((entry) => entry.itemId === itemId);
  return version?.item ? { ...preview, item: { ...version.item, versionHistory } } : preview;
}
