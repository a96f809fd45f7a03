/*
 * Assembles the package with which an agent orders paid generation: the tool, its adapter, the
 * effect handler and the policy. One adapter is created and shared by the package, the handler and
 * the policy. The handler receives the workspace services under its own option names, plus two
 * callbacks about the basis of an order. Both callbacks first turn the session id into the id of
 * its document, because the order checks work on documents and not on sessions.
 */
import type { AmbrelCliService } from '../ambrel-cli/ambrel-cli-service.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { Services } from '../store/store-services.js';
import {
  AmbrelCliExecutePolicy,
  ambrelCliExecuteTool,
  createAmbrelCliExecuteAdapter,
} from '../tool-adapters/ambrel-cli-execute-adapter.js';
import {
  type AmbrelCliExecuteOptions,
  createAmbrelCliExecuteEffectHandler,
} from '../tool-adapters/ambrel-cli-execute-effect-handler.js';
import { askedSince, assertOrderBasis } from '../tool-adapters/order-basis.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { DurableToolPackage } from './bind-tool-package.js';

/** What paid generation needs beside the workspace. */
export interface PaidGenerationParts
  extends Pick<AmbrelCliExecuteOptions, 'artifactRoot' | 'mediaNetwork' | 'notifySnapshot' | 'onPowerBalanceObserved'> {
  ambrelCli: AmbrelCliService;
}

export type PaidGenerationServices = Services<
  | 'agentApprovalGates'
  | 'agentRuns'
  | 'agentToolCallLifecycle'
  | 'agentToolCallReads'
  | 'artifactVersionReads'
  | 'conversationCopy'
  | 'durableTaskAtomicEffects'
  | 'materialLibrary'
  | 'piAmbrelExecutionObservations'
  | 'piArtifactCollectionDelivery'
  | 'projectArtifactDeliveryService'
  | 'providerExecutions'
  | 'vevaviDocumentIdentity'
  | 'vevaviDocuments'
  | 'vevaviFileScan'
  | 'workspaceCopy'
>;

export function createPaidGenerationPackage({
  database,
  services,
  receipts,
  generation,
}: {
  database: SQLiteConnection;
  services: PaidGenerationServices;
  receipts: ToolReceiptSQLite;
  generation: PaidGenerationParts;
}): DurableToolPackage {
  const adapter = createAmbrelCliExecuteAdapter(services.conversationCopy);
  // `generation` is spread first, so the database, the receipts and the services named below it
  // win if it should ever carry a field of the same name.
  const charge = createAmbrelCliExecuteEffectHandler(
    {
      ...generation,
      database,
      receipts,
      executions: services.providerExecutions,
      atomicEffects: services.durableTaskAtomicEffects,
      runs: services.agentRuns,
      toolCalls: services.agentToolCallLifecycle,
      toolCallReads: services.agentToolCallReads,
      approvals: services.agentApprovalGates,
      observations: services.piAmbrelExecutionObservations,
      materialLibrary: services.materialLibrary,
      versions: services.artifactVersionReads,
      projectFiles: services.projectArtifactDeliveryService,
      artifactDeliveries: services.piArtifactCollectionDelivery,
      conversationCopy: services.conversationCopy,
      workspaceCopy: services.workspaceCopy,
      // The scan has to come before the check, which would otherwise judge the order by what was
      // recorded before the change. `sessionId` is taken out and replaced by the document id; the
      // other fields of the order pass through as they are. If the lookup or the scan throws, the
      // check is not reached.
      assertBasis({ sessionId, ...order }) {
        const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
        // Another program may have changed a picture just now.
        services.vevaviFileScan.scan(vevaviId);
        assertOrderBasis(services, { vevaviId, ...order });
      },
      // Hands over just the document and the input, and starts no file scan of its own, unlike
      // `assertBasis`.
      askedSince: ({ sessionId, input }) =>
        askedSince(services, { vevaviId: services.vevaviDocumentIdentity.resolveVevaviId(sessionId), input }),
    },
    adapter,
  );
  return {
    id: 'ambrel.cli-execute',
    tools: [ambrelCliExecuteTool],
    adapters: [adapter],
    effectHandlers: [charge],
    policy: new AmbrelCliExecutePolicy(adapter),
  };
}
