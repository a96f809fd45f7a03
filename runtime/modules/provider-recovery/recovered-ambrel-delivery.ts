/*
 * Finishes an interrupted picture order from what is already stored: it reads the order afresh,
 * checks that the pinned routes and their approvals still hold, has the stored pictures verified,
 * renews the lease, moves the order to finalizing and puts the pictures on the canvas. The check
 * comes first because the verification is handed the approval that it returns. Failures are of two
 * kinds: an AmbrelProviderRecoveryAttentionError asks for a person, while a plain Error counts as
 * one to try again. The run is marked completed and the conversation told once the delivery has
 * gone through.
 */
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import {
  type AmbrelProviderExecutionInput,
  AmbrelProviderRecoveryAttentionError,
  parseAmbrelProviderExecutionInput,
} from '../../providers/parse-ambrel-provider-execution-input.js';
import type { ProviderExecution } from '../../providers/provider-execution.js';
import type { ProviderExecutionJournal } from '../../providers/provider-execution-journal.js';
import type { AgentApprovalGates } from '../agent-execution/application/agent-approval-gates.js';
import type { PiArtifactCollectionDeliveryService } from '../artifact-delivery/pi-artifact-collection-delivery-service.js';
import type { ArtifactObjectManifestService } from '../artifact-store/artifact-object-manifest-service.js';
import type { ExternalMultimodalApproval } from '../artifact-verification/artifact-verification.js';
import type { ArtifactVerificationLedger } from '../artifact-verification/artifact-verification-ledger.js';
import type { ArtifactVerificationService } from '../artifact-verification/artifact-verification-service.js';
import type { ArtifactVersionReadRepository } from '../assets/artifact-version-repositories.js';
import type { ConversationTimelineService } from '../conversation/conversation-timeline-service.js';
import type { ProviderRecoveryServices } from './project-provider-executions.js';
import { stagedProviderArtifacts } from './staged-provider-artifacts.js';

export const providerRecoveryLeaseMs = 90_000;

export interface RecoveredDeliveryParts extends ProviderRecoveryServices {
  journal: ProviderExecutionJournal;
  /**
   * Both are expected to throw when there is no usable approval; the route check turns that into a
   * failure for a person.
   */
  approvals: Pick<AgentApprovalGates, 'requireExternalDataApproval' | 'requireExternalMultimodalApproval'>;
  /** The model that judges images now. */
  verifierModel(): string;
  verification: Pick<ArtifactVerificationService, 'verifyArtifacts'>;
  verifications: Pick<ArtifactVerificationLedger, 'assertDeliveryReady'>;
  artifactManifests: Pick<ArtifactObjectManifestService, 'commit'>;
  versions: Pick<ArtifactVersionReadRepository, 'get'>;
  deliveries: Pick<PiArtifactCollectionDeliveryService, 'deliver'>;
  timeline: Pick<ConversationTimelineService, 'addMessage'>;
  conversationCopy: ConversationCopy;
  workspaceCopy: WorkspaceCopy;
}

export interface RecoveredAmbrelDelivery {
  /**
   * Returns the approval for judging the pictures, or throws an attention error if the model or
   * one of the two approvals is no longer the one pinned in the input.
   */
  requirePinnedAmbrelRecoveryRoutes(
    record: ProviderExecution,
    input: AmbrelProviderExecutionInput,
  ): ExternalMultimodalApproval;
  /**
   * Takes only the ID from the record. The lease is claimed again, and the order committed, under
   * the name given as leaseOwner.
   */
  materializeRecoveredAmbrelExecution(
    record: ProviderExecution,
    leaseOwner: string,
    signal: AbortSignal,
  ): Promise<void>;
}

/**
 * Brings pictures home that were paid for and stored before the application ended. Nothing is ordered or downloaded, and no
 * picture is shown to anybody whom the user has not allowed it.
 */
export function createRecoveredAmbrelDelivery(parts: RecoveredDeliveryParts): RecoveredAmbrelDelivery {
  const { journal, toolCalls, toolCallReads, verification, conversationCopy } = parts;
  const requirePinnedAmbrelRecoveryRoutes = createRouteCheck(parts);
  return {
    requirePinnedAmbrelRecoveryRoutes,
    async materializeRecoveredAmbrelExecution({ id }, leaseOwner, signal) {
      signal.throwIfAborted();
      // The caller's record may be out of date, so phase, input and result come from the journal.
      const record = journal.requireRecord(id);
      const input = parseAmbrelProviderExecutionInput(record.input);
      const { agentToolCallId, sessionId, runId: agentRunId } = record;
      // The delivery ends by completing this call, so without it there is nothing to deliver to,
      // and another try would not bring it back.
      if (!toolCallReads.get(agentToolCallId)) {
        throw new AmbrelProviderRecoveryAttentionError('Agent Tool Call for the Provider execution does not exist');
      }
      const externalMultimodalApproval = requirePinnedAmbrelRecoveryRoutes(record, input);
      const items = requireStagedItems(record);
      const report = (progress: number, notice: 'recovery.remoteVerification' | 'recovery.remoteDelivery') =>
        toolCalls.markAgentToolCallProviderRecovery(agentToolCallId, progress, conversationCopy(notice));

      report(94, 'recovery.remoteVerification');
      const gate = await verification.verifyArtifacts({
        sessionId,
        agentRunId,
        agentToolCallId,
        items,
        requirement: requirementOf(input),
        externalMultimodalApproval,
        signal,
      });
      // The last look at the signal: from here on an abort no longer stops the delivery.
      signal.throwIfAborted();
      // The model may have taken longer to look than the lease lasts.
      journal.claimLease(id, leaseOwner, providerRecoveryLeaseMs);
      // An order already in finalizing was interrupted during an earlier delivery and goes on from
      // there. Any other phase, such as polling, is refused even if its result lists pictures.
      const { phase } = record.phase === 'staged' ? journal.beginFinalizing(id, leaseOwner) : record;
      if (phase !== 'finalizing')
        throw new Error(`Provider execution delivery cannot be recovered from phase ${phase}`);
      report(95, 'recovery.remoteDelivery');
      await putOnVevavi(parts, { record, input, items, gate, leaseOwner });
      // Reached only if the delivery did not throw, so a failed one is not announced as a success.
      tellOfSuccess(parts, record, gate.status === 'verified');
    },
  };
}

/** The user has allowed these routes when the picture was ordered, and no others. */
function createRouteCheck({ approvals, verifierModel }: RecoveredDeliveryParts) {
  return (
    { runId: agentRunId, agentToolCallId }: ProviderExecution,
    { generatorRoute, verifierRoute }: AmbrelProviderExecutionInput,
  ): ExternalMultimodalApproval => {
    const model = verifierModel();
    // Compared before the approvals are read: an approval given for one model must not be used for
    // another.
    if (verifierRoute.model !== model) {
      throw new AmbrelProviderRecoveryAttentionError(
        'The pinned external verification route for the Provider execution is unavailable; model switching is refused',
      );
    }
    const step = { agentRunId, agentToolCallId };
    const { destination } = generatorRoute;
    const [generate, verify] = readApprovals(() => [
      approvals.requireExternalDataApproval({ ...step, purpose: 'generate', destination }),
      approvals.requireExternalMultimodalApproval({ ...step, provider: 'tovin', model }),
    ]);
    // Being valid is not enough. If the order was pinned to approval A and the same step now
    // yields approval B, the order is refused.
    if (generate.approvalId !== generatorRoute.approvalId || verify.approvalId !== verifierRoute.approvalId) {
      throw new AmbrelProviderRecoveryAttentionError('The Provider execution external-data approval identity changed');
    }
    return verify;
  };
}

/**
 * Whatever goes wrong while reading becomes an attention error, since under its own name it could
 * be taken for a failure worth another try. The cause keeps the original.
 */
function readApprovals<T>(read: () => T): T {
  try {
    return read();
  } catch (cause) {
    throw new AmbrelProviderRecoveryAttentionError(
      'The Provider execution external-data approval is corrupted or no longer applicable',
      { cause },
    );
  }
}

function requireStagedItems(record: ProviderExecution) {
  const { phase, externalExecutionId } = record;
  // These two phases end here whatever the result holds. Without a remote ID the failure is a
  // plain Error; with one it goes to a person.
  if (phase === 'remote_succeeded' || phase === 'staging') {
    if (!externalExecutionId) throw new Error('Provider execution is missing its remote ID');
    throw new AmbrelProviderRecoveryAttentionError(
      'Legacy OpenAPI Provider execution cannot be recovered automatically with a user API key',
    );
  }
  const items = stagedProviderArtifacts(record);
  // Also the case when the result has entries but none of them is a usable picture.
  if (items.length === 0) {
    throw new AmbrelProviderRecoveryAttentionError('Provider execution has no recoverable staged manifest');
  }
  return items;
}

/**
 * States in words what the pictures are judged by: a ratio of 16:9 and a batch of 4 give "The
 * image aspect ratio is 16:9" and "The batch contains 4 results".
 */
function requirementOf({ prompt, aspectRatio, batchCount, sourceItemIds }: AmbrelProviderExecutionInput) {
  return {
    capability: 'image.generate',
    provider: 'ambrel.image.generate',
    goal: prompt,
    criteria: [
      `The image aspect ratio is ${aspectRatio}`,
      `The batch contains ${batchCount} results`,
      'The image is complete, recognizable, and free of obvious generation corruption',
    ],
    sourceItemIds,
  };
}

interface Delivery {
  record: ProviderExecution;
  input: AmbrelProviderExecutionInput;
  items: ReturnType<typeof stagedProviderArtifacts>;
  gate: Awaited<ReturnType<ArtifactVerificationService['verifyArtifacts']>>;
  leaseOwner: string;
}

/** The cards, the end of the tool call and that of the order are one change, so nothing is delivered twice. */
async function putOnVevavi(parts: RecoveredDeliveryParts, delivery: Delivery): Promise<void> {
  const { record, input, items, gate, leaseOwner } = delivery;
  const { id, sessionId, runId, agentToolCallId, externalExecutionId: executionId } = record;
  const { prompt, sourceNodeIds, sourceItemIds, targetNodeId } = input;
  // Takes the routes, and with them the approval IDs, out of the parameters that are stored with
  // the pictures.
  const { generatorRoute: _generator, verifierRoute: _verifier, ...parameters } = input;
  const owner = { sessionId, agentToolCallId, items };
  // What was paid for arrives although a picture that it was made from is gone.
  const parentItemIds = sourceItemIds.filter((itemId) => parts.versions.get(itemId));
  await parts.deliveries.deliver(
    sessionId,
    {
      title: parts.workspaceCopy('artifact.ambrelGeneratedTitle'),
      description: prompt,
      prompt,
      items,
      provider: 'ambrel.image.generate',
      parameters,
      agentRunId: runId,
      orderedAt: record.createdAt,
      externalExecutionId: executionId,
      sourceNodeIds,
      leavesOutLostSources: true,
      targetNodeId,
      verificationIds: gate.verificationIds,
      origin: { agentToolCallId, parentItemIds, relation: 'informed_by' },
      event: parts.conversationCopy('ambrel.recoveredDelivery', { count: items.length }),
    },
    ({ nodeIds }) => {
      // Comes first in the callback, so that a gate that does not allow delivery throws before
      // manifests, order and call are marked as done.
      parts.verifications.assertDeliveryReady({ ...owner, gate });
      const consumer = { consumerKind: 'artifact_delivery', consumerId: agentToolCallId } as const;
      // The key joins session and order: session s1 and order p1 give "s1:p1". It has to match the
      // key under which the manifests were staged.
      parts.artifactManifests.commit(`${sessionId}:${id}`, { ...owner, ...consumer });
      const output = {
        executionId,
        artifactCount: items.length,
        collectionNodeId: nodeIds[0]!,
        agentToolCallId,
        verificationStatus: gate.status,
        status: 'delivered',
      };
      // Order and call receive the same output, so a later projection of the committed order
      // agrees with what the call already says.
      parts.journal.markCommitted(id, leaseOwner, output);
      parts.toolCalls.completeAgentToolCall(agentToolCallId, output);
    },
  );
}

function tellOfSuccess(
  { runUpdates, timeline, conversationCopy }: RecoveredDeliveryParts,
  { sessionId, runId }: ProviderExecution,
  isVerified: boolean,
): void {
  // Pictures that were not verified are delivered too; the run still completes, but its detail and
  // the message say so.
  const detail = conversationCopy(isVerified ? 'recovery.remoteDelivered' : 'recovery.remoteDeliveredUnverified');
  runUpdates.update(runId, { status: 'completed', progress: 100, detail, approval: null });
  const content = conversationCopy(isVerified ? 'ambrel.recovered' : 'ambrel.recoveredUnverified');
  timeline.addMessage({ sessionId, role: 'assistant', kind: 'message', content });
}
