/*
 * Turns two paid image commands, one that removes a background and one that expands a picture,
 * into a call with tool arguments and a question for the user. Both builders read the nodes once
 * and hold the target card, the source picture and any mask against that same reading. A failed
 * check throws a DomainError with its own code before paidInput is reached, so nothing half built
 * is returned. The placeholders in the arguments count through assetVersionIds, so the order of
 * the two has to match.
 */
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { RuntimeCommandOf } from '../../shared/contracts/runtime-commands.js';
import { wholeNumber } from '../../shared/contracts/value-tests.js';
import type { DraftApiTool } from '../../shared/contracts/vevavi.js';
import type { WorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import { withoutFileEnding } from '../../shared/files/without-file-ending.js';
import { assetPlaceholder } from '../../shared/generation/generation-arguments.js';
import { DomainError } from '../kernel/domain-error.js';
import { draftOf } from '../modules/vevavi-agent/inspected-content.js';
import { type DirectGenerationCall, paidInput, type ReadNodes } from './direct-generation-call.js';

type Nodes = ReturnType<ReadNodes>;
type ToolCommand<Type extends 'vevavi.directRemoveBackground' | 'vevavi.directExpandImage'> = Omit<
  RuntimeCommandOf<Type>,
  'type'
>;

const removeBackgroundLabel = 'Ambrel Remove BG';
const expandImageLabel = 'Ambrel Expand Image';
/**
 * The error text in checkDimensions spells this limit out as 4096 by 4096, so the two have to
 * change together.
 */
const maxEdge = 4_096;

export function removeBackgroundCall(
  command: ToolCommand<'vevavi.directRemoveBackground'>,
  readNodes: ReadNodes,
  copy: WorkspaceCopy,
): DirectGenerationCall {
  const { targetNodeId, sourceNodeId, sourceVersionId, maskType, batch } = command;
  const nodes = readNodes();
  // The card comes before the picture: if it now holds another tool or source version, the error
  // says so even when the image is gone as well.
  if (!isToolCard(nodes, command, 'remove-background')) {
    throw new DomainError(
      'direct_remove_background_target_changed',
      'The background-removal target or source revision changed',
    );
  }
  const image = findImage(nodes, sourceNodeId, sourceVersionId);
  if (!image) {
    throw new DomainError(
      'direct_remove_background_source_unavailable',
      'The source image for background removal is unavailable',
    );
  }
  checkBatch(batch);
  // The one answer decides three lists below: the mask flag, the second asset version and the
  // second source node. With a mask, placeholder 1 stands for assetVersionIds[1]; without one, all
  // three leave it out.
  const mask = findMask(nodes, command);
  return {
    kind: 'directRemoveBackground',
    targetNodeId,
    input: paidInput({
      args: [
        ...['removebg', '--image', assetPlaceholder(0), '--mask-type', maskType],
        ...(mask ? ['--custom-mask', assetPlaceholder(1)] : []),
        ...backgroundArgs(command.background),
        ...['--batch', String(batch)],
      ],
      assetVersionIds: [sourceVersionId, ...(mask ? [mask.versionId] : [])],
      title: copy('artifact.removeBackgroundTitle', { title: withoutFileEnding(image.name) }),
      description: copy('artifact.removeBackgroundDescription'),
      sourceNodeIds: [sourceNodeId, ...(mask ? [mask.nodeId] : [])],
      targetNodeId,
    }),
    question: {
      title: `Use ${removeBackgroundLabel}?`,
      summary: `Generate ${batch} background-removal results with the current settings and use account power points.`,
      modelLabel: removeBackgroundLabel,
      batch,
    },
  };
}

export function expandImageCall(
  command: ToolCommand<'vevavi.directExpandImage'>,
  readNodes: ReadNodes,
  copy: WorkspaceCopy,
): DirectGenerationCall {
  const { targetNodeId, sourceNodeId, sourceVersionId, width, height, batch } = command;
  const nodes = readNodes();
  const image = findImage(nodes, sourceNodeId, sourceVersionId);
  if (!isToolCard(nodes, command, 'expand-image')) {
    throw new DomainError('direct_expand_target_changed', 'The image-expansion target or source revision changed');
  }
  if (!image) {
    throw new DomainError('direct_expand_source_unavailable', 'The source image for expansion is unavailable');
  }
  checkDimensions(command, image);
  // Has to follow checkDimensions, because the room for the offsets is worked out by taking the
  // picture's size from width and height.
  const placementArgs = placeImage(command, image);
  checkBatch(batch);
  return {
    kind: 'directExpandImage',
    targetNodeId,
    input: paidInput({
      args: [
        ...['expandimage', '--image', assetPlaceholder(0), '--width', String(width), '--height', String(height)],
        ...placementArgs,
        ...['--batch', String(batch)],
      ],
      assetVersionIds: [sourceVersionId],
      title: copy('artifact.expandImageTitle', { title: withoutFileEnding(image.name) }),
      description: copy('artifact.expandImageDescription', { width, height }),
      sourceNodeIds: [sourceNodeId],
      targetNodeId,
    }),
    question: {
      title: `Use ${expandImageLabel}?`,
      summary: `Expand the source image to ${width} × ${height}, generate ${batch} results, and use account power points.`,
      modelLabel: expandImageLabel,
      batch,
    },
  };
}

/** The card was made for this tool and this picture. Nobody pays for another one without knowing. */
function isToolCard(
  nodes: Nodes,
  { targetNodeId, sourceVersionId }: Record<'targetNodeId' | 'sourceVersionId', string>,
  kind: DraftApiTool['kind'],
): boolean {
  // A missing node, one without a draft and a draft without a tool all end as undefined, which
  // matches no kind, so the answer is false and the callers throw their own error.
  const target = nodes.find(({ id }) => id === targetNodeId);
  const tool = target && draftOf(target)?.apiTool;
  return tool?.kind === kind && tool.sourceVersionId === sourceVersionId;
}

/**
 * Node, kind and exact version must all agree. A node that has since received another version of
 * the picture gives undefined, just like one without items, and the caller picks the error.
 */
function findImage(nodes: Nodes, nodeId: string, versionId: string): ArtifactItem | undefined {
  const items = nodes.find(({ id }) => id === nodeId)?.data.items;
  return items?.find(({ kind, assetRef }) => kind === 'image' && assetRef?.versionId === versionId);
}

/**
 * Both ids or neither: a custom mask needs the two of them and an image with that version on the
 * node, and the other mask types need both to be absent. A stray version ID in automatic mode is
 * therefore refused, not silently dropped.
 */
function findMask(
  nodes: Nodes,
  { maskType, customMaskNodeId: nodeId, customMaskVersionId: versionId }: ToolCommand<'vevavi.directRemoveBackground'>,
): { nodeId: string; versionId: string } | undefined {
  if (maskType === 'custom') {
    if (nodeId && versionId && findImage(nodes, nodeId, versionId)) return { nodeId, versionId };
    throw new DomainError('direct_remove_background_mask_unavailable', 'The custom mask image is unavailable');
  }
  if (!nodeId && !versionId) return undefined;
  throw new DomainError(
    'direct_remove_background_unexpected_mask',
    'Automatic subject mode does not accept a custom mask',
  );
}

function backgroundArgs(background: ToolCommand<'vevavi.directRemoveBackground'>['background']): string[] {
  if (background.type === 'hex') {
    // Needs the hash sign and exactly six digits, so #fa0 is refused. #FFAA00 goes on as #ffaa00,
    // which gives one spelling for one color.
    if (/^#[\da-f]{6}$/i.test(background.value)) return ['--bg-hex', background.value.toLowerCase()];
    throw new DomainError(
      'direct_remove_background_invalid_color',
      'The background color must be a six-digit hexadecimal value',
    );
  }
  if (wholeNumber(1)(background.id)) return ['--bg-id', String(background.id)];
  throw new DomainError('direct_remove_background_invalid_preset', 'The background preset ID is invalid');
}

/** Checks the dimensions; for pictures without known ones only the limits. */
function checkDimensions({ width, height }: ToolCommand<'vevavi.directExpandImage'>, image: ArtifactItem): void {
  // An unknown side counts as 1. With a source of 1000 × 800, 1000 × 1200 passes and 900 × 1200
  // fails on the width; a source wider than 4096 leaves no width that would do.
  const fits = wholeNumber(image.width ?? 1, maxEdge)(width) && wholeNumber(image.height ?? 1, maxEdge)(height);
  // One side may stay as it is, but not both, as nothing would be expanded then. An unknown side
  // is undefined and equals no number, so this part cannot refuse such a picture.
  if (fits && !(width === image.width && height === image.height)) return;
  throw new DomainError(
    'direct_expand_invalid_dimensions',
    'Expansion dimensions must contain the source image, expand at least one direction, and not exceed 4096 by 4096 pixels',
  );
}

function placeImage(
  { width, height, fillLeft, fillTop }: ToolCommand<'vevavi.directExpandImage'>,
  image: ArtifactItem,
): string[] {
  // With neither offset the flags are left out altogether. One offset without the other goes on to
  // the test below, where undefined is no whole number.
  if (fillLeft === undefined && fillTop === undefined) return [];
  // An offset can be at most the room that is left: a width of 1200 around a picture of 1000
  // allows 0 to 200 on the left. An unknown side counts as 0 here, so the offset may then reach
  // the full new size.
  const fits =
    wholeNumber(0, width - (image.width ?? 0))(fillLeft) && wholeNumber(0, height - (image.height ?? 0))(fillTop);
  if (fits) return ['--fill-left', String(fillLeft), '--fill-top', String(fillTop)];
  throw new DomainError('direct_expand_invalid_placement', 'The source-image placement for expansion is invalid');
}

function checkBatch(batch: number): void {
  if (wholeNumber(1, 16)(batch)) return;
  throw new DomainError('direct_generation_invalid_batch', 'The generation batch must be between 1 and 16');
}
