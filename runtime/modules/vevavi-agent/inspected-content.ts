import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { NodeRevision, VevaviNode, VevaviNodeDraft } from '../../../shared/contracts/vevavi.js';
import { promptForAgent } from '../../../shared/generation/prompt-references.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { compactText, cutWords } from './compact-text.js';
import { normalizedVevaviGenerationProvenance } from './vevavi-agent-projection.js';
import type { VevaviInspectionItem } from './vevavi-inspection-record.js';

// How one card reads to the model.

/** How the recipe of a card says that an agent has put a file of the project on it. */
export const publishedFileProvider = 'pi.project-file';

const maxWords = 4_000;

/** The text of a note, or what is said about a file. */
export const semanticDescription = ({ kind, data }: VevaviNode): string | undefined =>
  kind === 'instruction' ? cutWords(data.description, maxWords) : compactText(data.description, 600);

/** What a card is to others, which its kind alone does not say. */
export function semanticRole({ kind, data }: VevaviNode): string {
  if (data.eyebrow?.startsWith('SOURCE')) return 'source_collection';
  if (data.eyebrow?.startsWith('OUTPUT')) return 'output_collection';
  return kind;
}

export function draftOf({ data }: Pick<VevaviNode, 'data'>): VevaviNodeDraft | undefined {
  return isRecord(data.draft) ? data.draft : undefined;
}

export function currentRevision({ file }: VevaviNode): NodeRevision | undefined {
  return file?.revisions.find(({ id }) => id === file.currentRevisionId);
}

/** What was, or is to be, made from words. A published file was not, whatever the user has said last. */
export function semanticPrompt(node: VevaviNode, sourceIds: readonly string[] = []): string | undefined {
  const recipe = currentRevision(node)?.recipe;
  const isGenerated = isRecord(recipe) && recipe.provider !== publishedFileProvider;
  const recipePrompt = isGenerated && typeof recipe.prompt === 'string' ? recipe.prompt : undefined;
  // Beside it a generated picture keeps what the user had said last, which may be about anything.
  const generationPrompt = normalizedVevaviGenerationProvenance(recipe)?.effectivePrompt;
  // A note says itself what it asks for.
  const note = node.kind === 'instruction' ? node.data.description : undefined;
  const asked = draftOf(node)?.prompt || node.data.prompt;
  if (asked) return cutWords(promptForAgent(asked, sourceIds), maxWords);
  return cutWords(generationPrompt || recipePrompt || note, maxWords);
}

export function nodeModality(node: VevaviNode): string {
  const isMarkdown = node.file?.vevaviRelativePath.toLowerCase().endsWith('.md');
  return (
    node.data.items?.[0]?.kind ??
    node.data.contentKind ??
    currentRevision(node)?.contentKind ??
    (isMarkdown ? 'text' : 'empty')
  );
}

export function nodeFrame({ position, size, data }: VevaviNode): Rectangle {
  return {
    x: Math.round(position.x),
    y: Math.round(position.y),
    width: Math.round(size?.width || data.width || 300),
    height: Math.round(size?.height || data.height || 160),
  };
}

/** An item without its path and its preview, which mean nothing outside of this machine. */
export function inspectedItem(item: ArtifactItem): VevaviInspectionItem {
  const { width, height, assetRef, projectFile } = item;
  return {
    id: item.id,
    name: compactText(item.name, 160),
    kind: item.kind,
    version: item.version,
    dimensions: width || height ? { width, height } : undefined,
    size: item.size,
    assetRef: assetRef && { assetId: assetRef.assetId, versionId: assetRef.versionId, shape: assetRef.shape },
    parentVersionCount: item.parentItemCount,
    availableLocally: projectFile !== undefined,
    projectFile,
    previewable: Boolean(item.previewUrl),
    isDamaged: item.isDamaged,
  };
}
