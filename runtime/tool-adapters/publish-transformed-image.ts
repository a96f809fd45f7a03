/*
 * Publishes a transformed image on the canvas and records that it was done. A caller can first ask
 * findTransformedImage whether the effect already has a stored outcome; if not,
 * publishTransformedImage checks the image against the order, chooses its place and hands it to
 * the delivery. The delivery calls back with the new card and item, and settle then checks the
 * receipt and leases, records the effect and finishes the step. A throw in that callback is meant
 * to undo the card as well, so the checks there belong inside it.
 */
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import { imageTransformLimits } from '../../shared/contracts/image-transform.js';
import { canonicalToolJson, hashToolJson } from '../kernel/tool-json.js';
import type { ArtifactVerificationGate } from '../modules/artifact-verification/artifact-verification.js';
import { draftOf } from '../modules/vevavi-agent/inspected-content.js';
import type { LocalImageArtifact } from '../providers/transform-local-images.js';
import type { Services } from '../store/store-services.js';
import {
  assertStoredToolEffect,
  createToolEffectRecord,
  fenceToolEffect,
  settleToolEffect,
  storedToolEffectOutcome,
} from '../tool-runtime/atomic-tool-effect.js';
import type { ToolEffectExecution, ToolOutcome } from '../tool-runtime/tool-effects.js';
import {
  IMAGE_TRANSFORM_ADAPTER_ID,
  IMAGE_TRANSFORM_AGENT_TOOL_NAME,
  type ImageTransformInput,
  type ImageTransformOutput,
  normalizeImageTransformOutput,
} from './image-transform-contract.js';

export type ImagePublicationServices = Services<
  | 'agentRunReads'
  | 'agentToolCallWrites'
  | 'artifactObjectManifests'
  | 'artifactVerifications'
  | 'assetLabel'
  | 'assetToolEffects'
  | 'conversationCopy'
  | 'durableTaskAtomicEffects'
  | 'durableTaskFences'
  | 'piArtifactCollectionDelivery'
  | 'toolEffectGuards'
  | 'toolEffectLedger'
  | 'vevaviDocuments'
  | 'vevaviDocumentIdentity'
  | 'vevaviProvenance'
  | 'workspaceCopy'
>;

export interface TransformedImage {
  execution: ToolEffectExecution;
  input: ImageTransformInput;
  image: LocalImageArtifact;
  /** Under which the image was written. */
  executionId: string;
  verification: ArtifactVerificationGate;
  agentRunId: string;
  agentToolCallId: string;
}

/**
 * Prefix of the error messages, and the subject under which the effect is settled.
 */
const subject = 'image.transform';

/** What an earlier attempt has put on the canvas. */
export function findTransformedImage(
  { assetToolEffects, toolEffectLedger }: Services<'assetToolEffects' | 'toolEffectLedger'>,
  execution: ToolEffectExecution,
  input: ImageTransformInput,
): ToolOutcome | undefined {
  // Nothing under this effect id means that no publication was recorded, and the caller gets
  // undefined instead of an error.
  const stored = assetToolEffects.find(execution.effectId);
  if (!stored) return undefined;
  // The stored effect must belong to this very execution and request. The input is put into the
  // same canonical JSON that settle stores, so a different order of keys does not look like a
  // different request.
  assertStoredToolEffect(stored, execution, { subject: `${subject} effect`, requestJson: canonicalToolJson(input) });
  return storedToolEffectOutcome(toolEffectLedger, stored, { subject: `${subject} effect`, approvalId: null });
}

/**
 * Puts the image on the canvas beside its source, or into the card that asked for it. Card, version, the proof of the effect
 * and the end of its task are one change, so a crash leaves all of them or nothing.
 */
export async function publishTransformedImage(
  services: ImagePublicationServices,
  transformed: TransformedImage,
): Promise<ToolOutcome> {
  const { execution, input, image, agentRunId, verification } = transformed;
  // This check and the hash check below come before the delivery, so a wrong image or a changed
  // request fails with the canvas untouched.
  assertAsOrdered(input, image);
  // The label is part of the agreement: the hash matches only if inputHash was made with the same
  // label and the same input.
  if (hashToolJson('ambrel.tool-input.v1', input) !== execution.inputHash) {
    throw new Error(`${subject} request does not match the frozen Tool inputHash`);
  }
  // Filled by the callback of the delivery. The assertion at the return relies on the delivery
  // having called it before it resolves.
  let outcome: ToolOutcome | undefined;
  const description = services.workspaceCopy('asset.imageTransformDescription');
  await services.piArtifactCollectionDelivery.deliver(
    execution.sessionId,
    {
      title: services.assetLabel(image.name),
      description,
      prompt: description,
      items: [image],
      provider: IMAGE_TRANSFORM_ADAPTER_ID,
      parameters: input,
      agentRunId,
      leavesOutLostSources: true,
      ...placeOnCanvas(services, execution.sessionId, agentRunId, input.versionId),
    },
    ({ nodeIds, items }) => {
      // One image goes in, so the first item and the first node id are the ones that belong to it.
      const [item] = items;
      // Checked within the change and just before settling, so an image that fails verification is
      // neither recorded as an effect nor reported as published.
      services.artifactVerifications.assertDeliveryReady({
        ...transformed,
        sessionId: execution.sessionId,
        items: [image],
        gate: verification,
      });
      outcome = settle(services, transformed, { nodeId: nodeIds[0]!, item: item! });
    },
  );
  return outcome!;
}

function assertAsOrdered({ width, height, fit }: ImageTransformInput, image: LocalImageArtifact): void {
  // Applies to every fit, and to a side that was not ordered: with only a width given, the height
  // that results can still be too large.
  if (Math.max(image.width, image.height) > imageTransformLimits.maxEdge) {
    throw new Error(
      `The new image would have ${image.width}×${image.height} pixels; at most ${imageTransformLimits.maxEdge} are possible on each side`,
    );
  }
  // True when no exact size is owed: a side was left open, or the image only had to fit inside the
  // box. An order of 800×600 that yields 600×600 passes with 'inside' and throws with another fit.
  // With only a width of 800 ordered, nothing is compared.
  const isExact = width === undefined || height === undefined || fit === 'inside';
  if (!isExact && (image.width !== width || image.height !== height)) {
    throw new Error(
      `${subject} exact dimensions do not match: expected ${width}×${height}, received ${image.width}×${image.height}`,
    );
  }
}

/** The run belongs to a card that is joined to the source. A draft gets the image; a card of agent work leads beside it. */
function placeOnCanvas(
  services: ImagePublicationServices,
  sessionId: string,
  agentRunId: string,
  versionId: string,
): { sourceNodeIds: string[]; targetNodeId?: string } {
  const { agentRunReads, vevaviDocumentIdentity, vevaviDocuments, vevaviProvenance } = services;
  const vevaviId = vevaviDocumentIdentity.resolveVevaviId(sessionId);
  // The run may be unknown, have no card, or have one that is no longer active. In these cases
  // node stays undefined, no joined sources are found and no target is set.
  const nodeId = agentRunReads.get(agentRunId)?.vevaviNodeId;
  const node = nodeId === undefined ? undefined : vevaviDocuments.findActiveDocumentNode(vevaviId, nodeId);
  const hasSource = (id: string) =>
    vevaviDocuments
      .findActiveDocumentNode(vevaviId, id)
      ?.data.items?.some(({ assetRef }) => assetRef?.versionId === versionId);
  // Only relations that lead into the card of the run count, and only from cards that show the
  // ordered version. Of two incoming cards where one holds that version, only that one is kept.
  const joined = node
    ? vevaviDocuments
        .listNodeRelations(vevaviId, node.id)
        .filter(({ source, target }) => target === node.id && hasSource(source))
        .map(({ source }) => source)
    : [];
  // The search by provenance is the fallback for when no joined card holds the version. The target
  // is set only for a draft that asks for an image transform; otherwise it is undefined and the
  // delivery gets no card to fill.
  return {
    // Others may show the same picture; they have nothing to do with this one.
    sourceNodeIds: joined.length
      ? joined
      : vevaviProvenance.findVevaviNodesForAssetVersions(vevaviId, [versionId], node?.id),
    targetNodeId: node && draftOf(node)?.imageTransform ? node.id : undefined,
  };
}

/** Runs in the change that puts the image on the canvas. */
function settle(
  services: ImagePublicationServices,
  { execution, input, image, executionId, verification, agentRunId, agentToolCallId }: TransformedImage,
  { nodeId, item }: { nodeId: string; item: ArtifactItem },
): ToolOutcome {
  // Nothing in this function awaits, so its checks and writes run in one go within the callback.
  // The order matters: receipt, fence and topology are checked first, then the files and the
  // effect are recorded, and the step is settled last.
  const { assetToolEffects, durableTaskAtomicEffects: tasks, assetLabel, conversationCopy } = services;
  const parts = {
    effectGuards: services.toolEffectGuards,
    ledger: services.toolEffectLedger,
    fences: services.durableTaskFences,
    toolCallWrites: services.agentToolCallWrites,
  };
  const { durableTaskId, sessionId, effectId } = execution;
  // The resource keys come from the manifest of the running receipt, not from the input, and the
  // same keys are used for the fence and for the settlement.
  const { manifest } = parts.effectGuards.requireRunningReceipt(
    execution,
    `${subject} Receipt identity, manifest, or fence is invalid`,
  );
  const { resourceKeys } = manifest;
  // Taken once, so the fence, the effect record and the settlement carry the same time.
  const timestamp = Date.now();
  // Proves that this execution still holds its task, its leases and its agent run, with a message
  // of its own for the binding and for missing resource leases. The binding it returns is needed
  // by the settlement below.
  const binding = fenceToolEffect(parts, {
    execution,
    resourceKeys,
    timestamp,
    binding: {
      modelToolName: IMAGE_TRANSFORM_AGENT_TOOL_NAME,
      stepKind: 'creative',
      agentRunId,
      projectedAgentToolCallId: agentToolCallId,
    },
    messages: {
      itemLease: `${subject} Durable Task Scheduler lease or Run is invalid`,
      activeTask: `${subject} Durable Task Scheduler lease or Run is invalid`,
      resourceLeases: `${subject} is missing a valid global resource lease`,
      binding: `${subject} parent Agent Run, binding, or projection is invalid`,
    },
  });
  tasks.assertTaskTopology(parts.fences.countItems(durableTaskId));

  const files = { sessionId, agentToolCallId, items: [image] };
  const consumer = { consumerKind: 'tool_asset_effect', consumerId: effectId } as const;
  // Ties the files written under executionId to this effect as their consumer. The execution id
  // must be the one used when the image was written, or the manifest would name other files.
  services.artifactObjectManifests.commit(executionId, { ...files, ...consumer });
  const result = outputOf({ input, image, verification, nodeId, item, name: assetLabel(item.name) });
  const record = createToolEffectRecord(execution, { requestJson: canonicalToolJson(input), result, timestamp });
  // This is the record findTransformedImage looks up by effect id. It is written in the same
  // change as the card, so a later attempt finds the outcome instead of publishing again. At least
  // one verification id must exist, as the first is stored.
  assetToolEffects.insert({ ...record, verificationGateId: verification.verificationIds[0]! });
  return settleToolEffect(parts, {
    subject,
    execution,
    binding,
    agentToolCallId,
    resourceKeys,
    result,
    timestamp,
    itemDetail: conversationCopy('durable.effect.imagePublishedAtomic'),
    toolCallDetail: conversationCopy('durable.effect.imagePublished'),
    eventPayload: { source: 'artifact_publish_broker', kind: 'image' },
    approval: { approvalIdMustBeNull: true },
    // Passed as a callback, so the settlement decides when the run of the task is updated after
    // its step.
    finishTask: (taskId, time) => tasks.updateRunAfterStep(taskId, time),
  });
}

function outputOf({
  input,
  image,
  verification,
  nodeId,
  item,
  name,
}: Pick<TransformedImage, 'input' | 'image' | 'verification'> & {
  nodeId: string;
  item: ArtifactItem;
  name: string;
}): ImageTransformOutput {
  // The delivered item must carry an asset reference; its ids are the published ones, not those of
  // the source. Size and dimensions are taken from the image itself, while the format is the one
  // ordered.
  const { assetId, versionId } = item.assetRef!;
  return normalizeImageTransformOutput({
    schema: 'ambrel.image.transform.publish.v1',
    assetRef: { assetId, versionId, shape: 'file' },
    name,
    kind: 'image',
    size: image.size,
    width: image.width,
    height: image.height,
    format: input.format,
    status: 'published',
    verificationStatus: verification.status,
    collectionNodeId: nodeId,
  });
}
