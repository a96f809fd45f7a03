/*
 * Delivers a transformed image as a card on the canvas and settles the tool effect within that
 * same delivery. The size is checked first; then title, place and source cards are worked out from
 * the agent run and the canvas, and handed to the collection delivery. Its callback checks the
 * verification once more and settles the effect with the card and item that the delivery has made.
 * The helpers share one way of finding things: from the run to its card, and from there to the
 * cards that hold the source version.
 */
import type { AgentRun } from '../../shared/contracts/agent-execution.js';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import { imageTransformLimits } from '../../shared/contracts/image-transform.js';
import { withoutFileEnding } from '../../shared/files/without-file-ending.js';
import type { ArtifactTool, MadeArtifact } from '../modules/tool-effects/artifact-effect-service.js';
import type { PicturePiece } from '../modules/vevavi/layout/picture-pieces.js';
import { draftOf } from '../modules/vevavi-agent/inspected-content.js';
import type { LocalImageArtifact } from '../providers/transform-local-images.js';
import type { Services } from '../store/store-services.js';
import type { ToolOutcome } from '../tool-runtime/tool-effects.js';
import {
  IMAGE_TRANSFORM_ADAPTER_ID,
  IMAGE_TRANSFORM_AGENT_TOOL_NAME,
  type ImageTransformInput,
  isPieceCall,
  normalizeImageTransformPublication,
} from './image-transform-contract.js';

export type ImagePublicationServices = Services<
  | 'agentRunReads'
  | 'artifactEffects'
  | 'artifactVerifications'
  | 'assetFabric'
  | 'safeAssetLabel'
  | 'conversationCopy'
  | 'piArtifactCollectionDelivery'
  | 'vevaviDocuments'
  | 'vevaviDocumentIdentity'
  | 'vevaviNodePlacement'
  | 'vevaviProvenance'
  | 'workspaceCopy'
>;

export type TransformedImage = MadeArtifact<ImageTransformInput, LocalImageArtifact>;

const subject = 'image.transform';

export const imageTransformTool: ArtifactTool = {
  subject,
  modelToolName: IMAGE_TRANSFORM_AGENT_TOOL_NAME,
  kind: 'image',
};

/**
 * Puts the image on the canvas beside its source, or into the card that asked for it. Card, version, the proof of the effect
 * and the end of its task are one change, so a crash leaves all of them or nothing.
 */
export async function applyImageTransformEffect(
  services: ImagePublicationServices,
  transformed: TransformedImage,
): Promise<ToolOutcome> {
  const { execution, input, artifact: image, agentRunId, agentToolCallId, verification } = transformed;
  // Stands before any lookup or delivery, so an image of the wrong size leaves nothing on the
  // canvas.
  assertAsOrdered(input, image);
  // Filled by the callback of the delivery below, which is why the return at the end relies on
  // that callback having run.
  let outcome: ToolOutcome | undefined;
  const description = services.workspaceCopy('asset.imageTransformDescription');
  const run = services.agentRunReads.get(agentRunId);
  const piece = findPiece(run, transformed);
  await services.piArtifactCollectionDelivery.deliver(
    execution.sessionId,
    {
      title: titleFor(services, transformed),
      description,
      prompt: description,
      items: [image],
      verificationIds: verification.verificationIds,
      provider: IMAGE_TRANSFORM_ADAPTER_ID,
      parameters: input,
      agentRunId,
      isStepOfUser: true,
      orderedAt: run?.createdAt,
      origin: { agentToolCallId },
      leavesOutLostSources: true,
      ...(piece && {
        // Given as a function, so the place is worked out when the delivery calls it and not while
        // these parameters are put together. Only pieces of a split picture get this.
        choosePlace: () => services.vevaviNodePlacement.nextForPiece(execution.sessionId, piece),
        undoneWith: agentRunId,
      }),
      ...placeOnCanvas(services, { sessionId: execution.sessionId, agentRunId, versionId: input.versionId }),
    },
    ({ nodeIds, items }) => {
      // Exactly one image was handed in, so the first item and the first node id belong to it.
      const [item] = items;
      services.artifactVerifications.assertDeliveryReady({
        ...transformed,
        sessionId: execution.sessionId,
        items: [image],
        gate: verification,
      });
      // Reached only when the check above has not thrown, so an effect is not settled for a
      // delivery that is not ready.
      outcome = settle(services, transformed, { nodeId: nodeIds[0]!, item: item! });
    },
  );
  return outcome!;
}

/** Names of files are cut, and lack some signs that titles have. */
const longestSourceTitle = 200;

/** The card is called like its source. */
function titleFor(services: ImagePublicationServices, transformed: TransformedImage): string {
  // Takes the title of the first source card, without a file ending, and adds what was done to the
  // picture. The label of the file serves instead when no change can be named, or when the source
  // card is not found, has no title, has one of more than 200 characters, or does not hold exactly
  // one item.
  const { execution, input, artifact, agentRunId } = transformed;
  const { sessionId } = execution;
  const [sourceId] = findSourceCards(services, { sessionId, agentRunId, versionId: input.versionId });
  const source = sourceId === undefined ? undefined : findCard(services, sessionId, sourceId)?.data;
  const end = findNameEnd(services, transformed);
  if (!end || source?.items?.length !== 1 || !source.title || source.title.length > longestSourceTitle) {
    return withoutFileEnding(services.safeAssetLabel(artifact.name));
  }
  return withoutFileEnding(source.title) + end;
}

/** What the name of the new picture says beside that of its source. */
export function findNameEnd(
  { agentRunReads, workspaceCopy }: Pick<ImagePublicationServices, 'agentRunReads' | 'workspaceCopy'>,
  call: Pick<TransformedImage, 'agentRunId' | 'agentToolCallId' | 'input'>,
): string | undefined {
  // The order decides when several changes come together: a crop that is also resized is called
  // cropped. Pieces are asked for first, since they are crops too and would otherwise all get the
  // same ending. Each ending starts with a space, as it is appended directly to a title.
  const { crop, width, height, rotate, flipHorizontal, flipVertical } = call.input;
  const piece = findPiece(agentRunReads.get(call.agentRunId), call);
  if (piece) {
    const { index, pieces } = piece;
    // The index counts from zero and the name from one: index 2 of four pieces gives number 3 and
    // count 4.
    return ` ${workspaceCopy('asset.pieceNameEnd', { number: index + 1, count: pieces.length })}`;
  }
  if (crop) return ` ${workspaceCopy('asset.croppedNameEnd')}`;
  // One given side is enough, since the other may be left out of the order.
  if (width ?? height) return ` ${workspaceCopy('asset.resizedNameEnd')}`;
  if (rotate) return ` ${workspaceCopy('asset.turnedNameEnd')}`;
  // With no change to name, as when only the format differs, the answer is undefined and the title
  // falls back to the file's label.
  return flipHorizontal || flipVertical ? ` ${workspaceCopy('asset.flippedNameEnd')}` : undefined;
}

/** The piece of a split picture that it is, if it is one. */
function findPiece(
  run: AgentRun | undefined,
  { agentToolCallId }: Pick<TransformedImage, 'agentToolCallId'>,
): PicturePiece | undefined {
  // The position counts among the piece calls alone. With the steps other, piece A, piece B, the
  // call of piece B has index 1, not 2.
  const calls = run?.steps.filter(({ toolCallId }) => isPieceCall(toolCallId)) ?? [];
  const index = calls.findIndex(({ id }) => id === agentToolCallId);
  // A call that is no piece gives -1 here. Without a card of the run there is no first node to
  // place the pieces by, so that counts as no piece either.
  if (index < 0 || !run?.vevaviNodeId) return undefined;
  // Relies on each step that isPieceCall accepts having a crop in its input.
  const pieces = calls.map(({ input }) => (input as ImageTransformInput).crop!);
  return { pieces, index, firstNodeId: run.vevaviNodeId };
}

function assertAsOrdered({ width, height, fit }: ImageTransformInput, image: LocalImageArtifact): void {
  const { maxEdge, maxPixels } = imageTransformLimits;
  // Both limits count: an image whose sides are each short enough can still have too many pixels
  // in all.
  if (Math.max(image.width, image.height) > maxEdge || image.width * image.height > maxPixels) {
    throw new Error(
      `The new image would have ${image.width}×${image.height} pixels; possible are at most ${maxEdge} on each side, and ${maxPixels} in all`,
    );
  }
  // Despite its name, true means that the exact size is not checked. With one side given, the
  // other follows from the picture, and "inside" may stay below the box: 400×300 is fine for an
  // order of 400×400. Under another fit, the same image would throw.
  const isExact = width === undefined || height === undefined || fit === 'inside';
  if (!isExact && (image.width !== width || image.height !== height)) {
    throw new Error(
      `${subject} exact dimensions do not match: expected ${width}×${height}, received ${image.width}×${image.height}`,
    );
  }
}

/**
 * In the calls made here, the version is that of the source picture, not of the new one.
 */
interface ChangedPicture {
  sessionId: string;
  agentRunId: string;
  versionId: string;
}

/** The run belongs to a card that is joined to the source. A draft gets the image; a card of agent work leads beside it. */
function placeOnCanvas(
  services: ImagePublicationServices,
  picture: ChangedPicture,
): { sourceNodeIds: string[]; targetNodeId?: string } {
  // The target is set only when the card of the run exists and its draft holds an image transform.
  // Otherwise it stays undefined, and only the source cards are passed on.
  const node = findRunCard(services, picture);
  return {
    sourceNodeIds: findSourceCards(services, picture),
    targetNodeId: node && draftOf(node)?.imageTransform ? node.id : undefined,
  };
}

/** What the card calls the picture that is changed. The same file may have come under other names before. */
export function findNameOnCanvas(services: ImagePublicationServices, picture: ChangedPicture): string | undefined {
  const [nodeId] = findSourceCards(services, picture);
  return nodeId === undefined ? undefined : findItem(services, picture, nodeId)?.name;
}

function findSourceCards(services: ImagePublicationServices, picture: ChangedPicture): string[] {
  const { vevaviDocumentIdentity, vevaviDocuments, vevaviProvenance } = services;
  const vevaviId = vevaviDocumentIdentity.resolveVevaviId(picture.sessionId);
  const node = findRunCard(services, picture);
  // Keeps the relations that lead into the card of the run, and of these only the ones whose
  // source card holds the changed version. A card joined for another reason drops out.
  const joined = node
    ? vevaviDocuments
        .listNodeRelations(vevaviId, node.id)
        .filter(({ source, target }) => target === node.id && findItem(services, picture, source))
        .map(({ source }) => source)
    : [];
  // Others may show the same picture; they have nothing to do with this one.
  if (joined.length > 0) return joined;
  // Reached when the run has no card, or when no joined card holds the version any more; then the
  // cards are looked up by the version itself.
  return vevaviProvenance.findVevaviNodesForAssetVersions(vevaviId, [picture.versionId], node?.id);
}

function findRunCard(services: ImagePublicationServices, { sessionId, agentRunId }: ChangedPicture) {
  // Undefined when the run is not found or has no card, and callers then go on without one.
  const nodeId = services.agentRunReads.get(agentRunId)?.vevaviNodeId;
  return nodeId === undefined ? undefined : findCard(services, sessionId, nodeId);
}

function findItem(services: ImagePublicationServices, { sessionId, versionId }: ChangedPicture, nodeId: string) {
  const items = findCard(services, sessionId, nodeId)?.data.items;
  // Compares versions, so another version of the same asset does not match; items without a
  // reference are passed over.
  return items?.find(({ assetRef }) => assetRef?.versionId === versionId);
}

function findCard(services: ImagePublicationServices, sessionId: string, nodeId: string) {
  const { vevaviDocumentIdentity, vevaviDocuments } = services;
  // Node ids are looked up in the document that belongs to the session, so the session has to be
  // resolved first.
  return vevaviDocuments.findActiveDocumentNode(vevaviDocumentIdentity.resolveVevaviId(sessionId), nodeId);
}

/** Runs in the change that puts the image on the canvas. */
function settle(
  { artifactEffects, assetFabric, safeAssetLabel, conversationCopy }: ImagePublicationServices,
  made: TransformedImage,
  { nodeId, item }: { nodeId: string; item: ArtifactItem },
): ToolOutcome {
  const { assetId, versionId } = item.assetRef!;
  const { size, width, height } = made.artifact;
  // Asks for the gate of the new version, which the delivery has made by now; the source version
  // plays no part here.
  const { gateId, verificationStatus } = assetFabric.requireProjectableVersionForUse(
    made.execution.sessionId,
    versionId,
  );
  // The status stored with the version must be the one this call was verified with. A mismatch
  // throws before the effect is settled, so the result cannot report a status that differs from
  // the receipt.
  if (verificationStatus !== made.verification.status) {
    throw new Error('image.transform delivery verification status does not match the Verification Receipt');
  }
  // Width and height are those of the finished image, not those ordered, which may be missing or
  // larger under "inside". The format is taken from the order.
  return artifactEffects.settle(imageTransformTool, made, {
    result: normalizeImageTransformPublication({
      schema: 'ambrel.image.transform.publish.v1',
      assetRef: { assetId, versionId, shape: 'file' },
      name: safeAssetLabel(item.name),
      kind: 'image',
      size,
      width,
      height,
      format: made.input.format,
      status: 'published',
      verificationStatus,
      collectionNodeId: nodeId,
    }),
    verificationGateId: gateId,
    itemDetail: conversationCopy('durable.effect.imagePublishedAtomic'),
    toolCallDetail: conversationCopy('durable.effect.imagePublished'),
  });
}
