/*
 * Takes a finished paid order from the service's answer to a completed receipt. The provider
 * journal leads the way: its record moves through remote success, staging, staged, finalizing and
 * committed, and an attempt joins at the phase where the last one stopped. Media are downloaded,
 * handed to artifact delivery, and then journal and receipt are closed in one transaction. When
 * delivery fails, the code first looks for cards that already exist and closes the books for
 * those. Other failures are noted in the journal as recoverable, unless the run was interrupted or
 * the result is gone for good.
 */
import { extname } from 'node:path';
import { cutText } from '../../platform/file-names.js';
import { stateOfPicture } from '../../platform/picture-state.js';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import type { WorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import { presentAgentError } from '../../shared/failures/present-agent-error.js';
import { isRecord } from '../../shared/values/is-record.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { AmbrelCliRunResult } from '../ambrel-cli/ambrel-cli-service.js';
import type { GeneratedMediaNetwork } from '../infrastructure/network/generated-media-network.js';
import { type SQLiteConnection, withSQLiteTransaction } from '../infrastructure/sqlite/connection.js';
import { DomainError } from '../kernel/domain-error.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';
import { maybeBehind, type OutageOptions, outlastOutage } from '../kernel/outlast-outage.js';
import { canonicalToolJson } from '../kernel/tool-json.js';
import type { PiArtifactCollectionDeliveryService } from '../modules/artifact-delivery/pi-artifact-collection-delivery-service.js';
import type { ProjectArtifactDeliveryService } from '../modules/artifact-delivery/project-artifact-delivery-service.js';
import type { CompletedProjectDelivery } from '../modules/artifact-delivery/project-file-delivery.js';
import { ArtifactRefusedError } from '../modules/artifact-store/artifact-writer-error.js';
import {
  isDownloadOutage,
  isOtherContent,
  persistGeneratedMedia,
} from '../modules/artifact-store/persist-generated-media.js';
import { assertWholeMedium } from '../modules/artifact-verification/assert-whole-medium.js';
import type { ArtifactVersionReadRepository } from '../modules/assets/artifact-version-repositories.js';
import type { ProviderExecution } from '../providers/provider-execution.js';
import type { ProviderExecutionJournal } from '../providers/provider-execution-journal.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { ToolEffectExecution, ToolOutcome } from '../tool-runtime/tool-effects.js';
import {
  type AmbrelCliExecuteInput,
  type AmbrelCliExecuteOutput,
  type AmbrelOrderFacts,
  ambrelCliArtifactRecipeParameters,
  normalizeAmbrelCliExecuteOutput,
} from './ambrel-cli-execute-contract.js';
import { ResultGoneError } from './ambrel-cli-execute-result.js';
import type { askedSince } from './order-basis.js';

export interface AmbrelCliDeliveryParts {
  database: SQLiteConnection;
  receipts: Pick<ToolReceiptSQLite, 'get' | 'transition'>;
  executions: ProviderExecutionJournal;
  versions: Pick<ArtifactVersionReadRepository, 'listByExternalExecution'>;
  projectFiles: Pick<ProjectArtifactDeliveryService, 'syncGeneratedArtifactsToProject'>;
  artifactDeliveries: Pick<PiArtifactCollectionDeliveryService, 'deliver'>;
  artifactRoot: string;
  mediaNetwork: GeneratedMediaNetwork;
  /** The pause between questions to a service that is away. */
  pause?: OutageOptions['pause'];
  notifySnapshot(sessionId: string): void;
  /** See `askedSince`. */
  askedSince(order: { sessionId: string; input: AmbrelCliExecuteInput }): ReturnType<typeof askedSince>;
  conversationCopy: ConversationCopy;
  workspaceCopy: WorkspaceCopy;
}

/** One paid execution that this process holds the lease of. */
export interface LeasedExecution {
  execution: ToolEffectExecution;
  /**
   * Names the journal record. Together with `owner` it goes into each journal write here.
   */
  recordId: string;
  owner: string;
  leaseMs: number;
  /** The service has said before that there is nothing to be had for this order. Said again, it is believed. */
  wasLost: boolean;
  /** Tells whether it was interrupted. Then the journal stays as it is, and the next attempt goes on from there. */
  isInterrupted(): boolean;
  /** Tells whether the user has stopped the run, whose calls take no result any more. */
  isStopped(): boolean;
}

const recoverable = 'ambrel_remote_recovery_required';
/**
 * Has to stay well below `leaseMs`, or the lease would run out between two renewals.
 */
const leaseRenewalMs = 60_000;

/** Downloads the media, puts them on the canvas and closes the books. Each step finds what an earlier attempt has done. */
export async function stageAndDeliverMedia(
  parts: AmbrelCliDeliveryParts,
  leased: LeasedExecution,
  {
    agentRunId,
    input,
    result,
    isOfCard,
  }: {
    agentRunId: string;
    input: AmbrelCliExecuteInput;
    result: AmbrelCliRunResult;
    /** Ordered at a card, with which the conversation has nothing to do. */
    isOfCard: boolean;
  },
): Promise<ToolOutcome> {
  const { executions, artifactDeliveries, conversationCopy, workspaceCopy } = parts;
  const { execution, recordId, owner } = leased;
  const { sessionId } = execution;
  const { executionId = '', media } = result;
  const facts = factsOf(result);
  const mediaKinds = media.map(({ kind }) => kind);
  const { phase } = executions.requireRecord(recordId);
  // A resumed attempt may find the record further on, so each move is made only from its own
  // phase. The record is read anew before each one, because the move before has changed it. A
  // record found in `staging`, for example, skips the first two moves and goes on with the
  // download.
  if (phase === 'submitted' || phase === 'polling') {
    const remote = { providerStatus: result.providerStatus, mediaKinds, ...facts };
    executions.recordRemoteSucceeded(recordId, owner, remote);
  }
  if (executions.requireRecord(recordId).phase === 'remote_succeeded') executions.beginStaging(recordId, owner);

  // Runs in every phase, even when the record is already staged, because delivery needs the items
  // it returns.
  const items = await downloadMedia(parts, leased, result);
  if (executions.requireRecord(recordId).phase === 'staging') {
    executions.markStaged(recordId, owner, { itemIds: items.map(({ id }) => id), mediaKinds, ...facts });
  }
  if (executions.requireRecord(recordId).phase === 'staged') executions.beginFinalizing(recordId, owner);
  const record = executions.requireRecord(recordId);
  // Any phase without a move above ends here, among them `committed`, before delivery is asked for
  // anything.
  if (record.phase !== 'finalizing') {
    throw new Error(`Provider execution cannot start Artifact delivery from phase ${record.phase}`);
  }

  try {
    // `items[0]` and `args[0]` serve as fallbacks for title and description. The input normalizer
    // guarantees the argument.
    const delivery = await artifactDeliveries.deliver(sessionId, {
      title: input.title ?? items[0]!.name,
      description:
        input.description ?? workspaceCopy('artifact.agentCliDeliveredDescription', { command: input.args[0]! }),
      items: input.title === undefined ? items : namedAfter(input.title, items),
      provider: record.provider,
      sourceNodeIds: input.sourceNodeIds,
      leavesOutLostSources: true,
      targetNodeId: input.targetNodeId,
      // Passed as a function, so the question is answered when delivery asks it and not when the
      // order is handed over.
      asksNext: () => parts.askedSince({ sessionId, input }),
      agentRunId,
      orderedAt: record.createdAt,
      isOfCard,
      externalExecutionId: executionId,
      parameters: ambrelCliArtifactRecipeParameters(input),
      event: isOfCard ? undefined : conversationCopy('ambrel.savedToVevavi', { count: items.length }),
    });
    const output = terminalResultFromDelivery({ executionId, ...facts, ...delivery });
    // Comes after the cards are made and before the books are closed, so the new cards are
    // announced even if closing fails.
    parts.notifySnapshot(sessionId);
    // Runs inside the `try`, and it is synchronous: an error while closing the books also leads to
    // the replay below, which finds the delivered cards and closes them again.
    return completeProviderAndReceipt(parts, leased, output);
  } catch (error) {
    // The cards may be there although the folder of the project could not take its copies.
    const replayed = await replayDeliveredExecution(parts, leased);
    if (replayed) return replayed;
    throw needsRecovery(parts, leased, 'artifact_delivery_failed', {
      cause: error,
      otherwise: 'Vevavi delivery failed',
      describe: () =>
        `Media from remote execution ${executionId} was saved, but Vevavi delivery failed; recover this execution instead of generating again`,
    });
  }
}

/**
 * The count covers every failure, the reasons only the different texts. Three failures saying
 * `busy`, `busy` and nothing give a count of 3 and the reasons `['busy']`.
 */
function factsOf({ powerConsumption, mediaFailures = [] }: AmbrelCliRunResult): AmbrelOrderFacts {
  const reasons = [...new Set(mediaFailures.flatMap(({ error }) => error ?? []))];
  return {
    ...(powerConsumption !== undefined && { powerConsumption }),
    ...(mediaFailures.length > 0 && { notMade: { count: mediaFailures.length, reasons } }),
  };
}

/** The user looks for these files by what they show. Room is left for the number, the extension and what copies add. */
function namedAfter(title: string, items: readonly ArtifactItem[]): ArtifactItem[] {
  const stem = cutText(title, 120).trim();
  if (!stem) return [...items];
  // Two pictures under the title `Harbour` become `Harbour 1.png` and `Harbour 2.png`; a single
  // one is just `Harbour.png`. The extension comes from the item's own name.
  return items.map((item, index) => ({
    ...item,
    name: `${stem}${items.length > 1 ? ` ${index + 1}` : ''}${extname(item.name)}`,
  }));
}

async function downloadMedia(
  parts: AmbrelCliDeliveryParts,
  leased: LeasedExecution,
  { media, executionId }: AmbrelCliRunResult,
): Promise<ArtifactItem[]> {
  const { recordId, owner, leaseMs, execution } = leased;
  // A long download can outlast the lease, so it is renewed alongside. `unref` keeps the timer
  // from holding the process open.
  const renewal = setInterval(() => {
    // An error thrown out of a timer callback would be uncaught and could end the process, so it
    // is only logged here.
    try {
      parts.executions.renewLease(recordId, owner, leaseMs);
    } catch (error) {
      console.warn('[Ambrel CLI] The lease of a paid execution ended during its download', error);
    }
  }, leaseRenewalMs).unref();
  try {
    const { artifactRoot, mediaNetwork: network, pause } = parts;
    const { sessionId, signal } = execution;
    // Both variables live outside `store` because they carry over from one repetition to the next:
    // after an incomplete result, the next round asks for the files `anew`.
    let wasIncomplete = false;
    let tries = 0;
    const store = async () => {
      // The id is made from the journal record, so repetitions and later attempts store under the
      // same one.
      const items = await persistGeneratedMedia({
        artifactRoot,
        sessionId,
        executionId: `provider-${recordId}`,
        media,
        anew: wasIncomplete,
        network,
        signal,
      });
      // Services name a film before all of it is there. What stays as it is belongs to the user all the same.
      wasIncomplete = !(await Promise.all(items.map(isWhole))).every(Boolean);
      // `tries` grows only on incomplete results, since the right side is not evaluated otherwise.
      // Once `maybeBehind` gives up, the items are returned as they are.
      if (wasIncomplete && maybeBehind(tries++)) throw new IncompleteMediaError();
      return items;
    };
    // Incomplete media and outages of the download count without a limit here; the former have
    // theirs in `store`. Expired addresses and unexpected content are repeated only as long as the
    // service may still be behind.
    const isOutage = (error: unknown, triesBefore: number) =>
      error instanceof IncompleteMediaError ||
      isDownloadOutage(error) ||
      ((isGone(error) || isOtherContent(error)) && maybeBehind(triesBefore));
    // The `await` matters: without it a rejection would pass by the `catch`, and the timer would
    // be cleared while the download still runs.
    return await outlastOutage(store, { isOutage, signal, pause });
  } catch (error) {
    throw needsRecovery(parts, leased, codeOfDownload(error), {
      cause: error,
      otherwise: 'Ambrel media download or validation failed',
      describe: (message) =>
        `Remote execution ${executionId} completed, but local download or media validation failed: ${message}; recover this execution instead of generating again`,
    });
  } finally {
    clearInterval(renewal);
  }
}

class IncompleteMediaError extends Error {
  constructor() {
    super('The service has sent only a part of what it has made');
  }
}

/**
 * Turns both ways of checking into a plain yes or no, so damage leads to another round in `store`
 * instead of an error.
 */
async function isWhole({ kind, name, localPath = '' }: ArtifactItem): Promise<boolean> {
  if (kind === 'image') return !stateOfPicture(kind, localPath).isDamaged;
  return assertWholeMedium(kind, localPath, name).then(
    () => true,
    () => false,
  );
}

function codeOfDownload(error: unknown): RecoverableCode {
  // Only errors of this machine's files have a number of their own.
  if ((error as NodeJS.ErrnoException).errno !== undefined) return 'artifact_delivery_failed';
  // The code for gone media is the only one that `needsRecovery` can turn into a final failure.
  return isGone(error) ? 'artifact_staging_failed' : 'provider_query_failed';
}

/** Addresses that have run out answer with 403. Whoever fetches again gets a fresh one first. */
const isGone = (error: unknown): boolean =>
  error instanceof ArtifactRefusedError && [403, 404, 410].includes(error.httpStatus);

/**
 * These codes go into the journal. The error for the caller carries a code from `codeFor` instead.
 */
type RecoverableCode = 'artifact_staging_failed' | 'artifact_delivery_failed' | 'provider_query_failed';

/** What was paid for stays at the service, and can be asked for by its id. */
function needsRecovery(
  { executions }: AmbrelCliDeliveryParts,
  { recordId: id, owner, wasLost, isInterrupted }: LeasedExecution,
  code: RecoverableCode,
  { cause, otherwise, describe }: { cause: unknown; otherwise: string; describe: (message: string) => string },
): unknown {
  // Hands the error back instead of throwing it, so that callers write `throw needsRecovery(...)`.
  // An interruption passes through unchanged and is not written down as a failure.
  if (isInterrupted()) return cause;
  const message = normalizeAgentToolBatchError(messageOf(cause, otherwise));
  // A 404 that outlasts its repetitions marks the record for attention the first time. If the
  // order was already known as lost, the same answer marks it failed and yields `ResultGoneError`,
  // which ends the recovery.
  if (code === 'artifact_staging_failed' && wasLost) {
    executions.markFailed({ id, owner, code, message });
    return new ResultGoneError(message, cause);
  }
  executions.markNeedsAttention({ id, owner, code, message });
  // The journal keeps the bare message, while the caller gets the longer text that says how to go
  // on.
  return new DomainError(codeFor(cause), describe(message), undefined, { cause });
}

function codeFor(cause: unknown): string {
  const code = presentAgentError(cause).detail?.code;
  // Only the user can do something about these.
  return code === 'storage_full' || code === 'project_folder_unavailable' ? code : recoverable;
}

/** Closes the books for media that an interrupted attempt has put on the canvas. Nothing when there are none. */
export async function replayDeliveredExecution(
  parts: AmbrelCliDeliveryParts,
  leased: LeasedExecution,
): Promise<ToolOutcome | undefined> {
  const { executions, versions, projectFiles } = parts;
  const { execution, recordId, owner } = leased;
  // The record may belong to another session than this call. Both are searched, and the set around
  // them keeps one session from being listed twice, which would repeat version ids that the output
  // check wants distinct.
  const { externalExecutionId, sessionId, result } = executions.requireRecord(recordId);
  // Without an id from the service there is nothing to search by, and the caller goes on with its
  // own error or work.
  if (!externalExecutionId) return undefined;
  // Another conversation of the canvas may have ordered and delivered it.
  const delivered = [...new Set([sessionId, execution.sessionId])].flatMap((id) =>
    versions.listByExternalExecution(id, externalExecutionId),
  );
  if (delivered.length === 0) return undefined;
  const items = delivered.map(({ item }) => {
    if (!item) throw new Error('Delivered Artifact projection is corrupted');
    return item;
  });
  // The copies go to the project of the calling session, even where the record was made in another
  // one.
  const copies = await projectFiles.syncGeneratedArtifactsToProject(execution.sessionId, items, { strict: false });
  // Has to come before completion, which accepts only `finalizing` or `committed`.
  walkToFinalizing(executions, recordId, owner, items);
  // `result` was read before the walk, so what the walk writes does not show here. Anything but a
  // record counts as no facts.
  const { powerConsumption, notMade } = (isRecord(result) ? result : {}) as AmbrelOrderFacts;
  // Several versions can lie on one card, and the output check refuses repeated ids. The list was
  // found not to be empty, so there is a first one.
  const nodeIds = [...new Set(delivered.map(({ vevaviNodeId }) => vevaviNodeId))];
  const delivery = { nodeId: nodeIds[0]!, nodeIds, items, projectFiles: copies };
  const output = terminalResultFromDelivery({
    executionId: externalExecutionId,
    powerConsumption,
    notMade,
    ...delivery,
  });
  parts.notifySnapshot(execution.sessionId);
  return completeProviderAndReceipt(parts, leased, output);
}

/**
 * Catches the journal up with cards that already exist, without downloading anything. From
 * `remote_succeeded` it begins staging, marks it staged, begins finalizing and stops there.
 */
function walkToFinalizing(
  executions: ProviderExecutionJournal,
  recordId: string,
  owner: string,
  items: readonly ArtifactItem[],
): void {
  const steps: Partial<Record<ProviderExecution['phase'], () => void>> = {
    // Wrapped in a function because `recordSuccess` is declared below; naming it directly here
    // would throw before it is initialized.
    submitted: () => recordSuccess(),
    polling: () => recordSuccess(),
    remote_succeeded: () => executions.beginStaging(recordId, owner),
    staging: () => executions.markStaged(recordId, owner),
    staged: () => executions.beginFinalizing(recordId, owner),
  };
  const recordSuccess = () => {
    // The kinds are taken from the delivered items, since the service's answer is not passed in
    // here.
    const mediaKinds = items.map(({ kind }) => kind);
    executions.recordRemoteSucceeded(recordId, owner, { providerStatus: 'succeeded', mediaKinds });
  };
  // Ends at the first phase that has no step, such as `finalizing` or `committed`. Each step must
  // move the record on, or the loop would not end.
  for (;;) {
    const step = steps[executions.requireRecord(recordId).phase];
    if (!step) return;
    step();
  }
}

/**
 * Used after a fresh delivery and after a replay, so both report the same shape. It renames the
 * price and the folder id to the output's names, and the normalizer then checks the whole.
 */
export function terminalResultFromDelivery({
  executionId,
  powerConsumption,
  notMade,
  nodeId,
  nodeIds,
  items,
  projectFiles,
}: AmbrelOrderFacts & {
  executionId: string;
  nodeId: string;
  nodeIds: readonly string[];
  items: readonly ArtifactItem[];
  projectFiles: readonly CompletedProjectDelivery[];
}): AmbrelCliExecuteOutput {
  return normalizeAmbrelCliExecuteOutput({
    status: 'delivered',
    executionId,
    ...(powerConsumption !== undefined && { powerPointsConsumption: powerConsumption }),
    ...(notMade && { notMade }),
    nodeId,
    nodeIds,
    artifactCount: items.length,
    artifactVersionIds: items.map(({ id, assetRef }) => assetRef?.versionId ?? id),
    projectFiles: projectFiles.map(({ folderId: cwdId, relativePath: projectRelativePath }) => ({
      cwdId,
      projectRelativePath,
    })),
  });
}

/**
 * The journal and the receipt say so together, so that no crash can leave one of them behind. When the user has stopped the
 * call while its result came, only the journal is left to say that it is there.
 */
export function completeProviderAndReceipt(
  { database, executions, receipts }: AmbrelCliDeliveryParts,
  { execution, recordId, owner, isStopped }: Pick<LeasedExecution, 'execution' | 'recordId' | 'owner' | 'isStopped'>,
  output: AmbrelCliExecuteOutput,
): ToolOutcome {
  const outcome = { value: output };
  return withSQLiteTransaction(
    database,
    () => {
      const record = executions.requireRecord(recordId);
      // Closing twice is allowed if the result is the same. The canonical form makes the order of
      // keys irrelevant, and a different result throws, which rolls the transaction back.
      if (record.phase !== 'committed') {
        if (record.phase !== 'finalizing') {
          throw new Error(`Provider execution cannot complete from phase ${record.phase}`);
        }
        executions.markCommitted(recordId, owner, output);
      } else if (canonicalToolJson(record.result) !== canonicalToolJson(output)) {
        throw new Error('Provider execution already completed with a different result');
      }
      if (isStopped()) return outcome;
      const { receiptId, receiptRevision: expectedRevision, durableTaskId, itemId, attempt, leaseToken } = execution;
      const receipt = receipts.get(receiptId);
      if (!receipt) throw new Error('Ambrel Tool Receipt does not exist');
      // A receipt that is already completed stays untouched, and the caller still gets the
      // outcome.
      if (receipt.phase !== 'completed') {
        // The expected revision and the fence come from the execution, not from the receipt just
        // read, so the transition is requested on behalf of this very attempt.
        receipts.transition({
          receiptId,
          expectedRevision,
          fence: { durableTaskId, itemId, attempt, leaseToken },
          phase: 'completed',
          options: { result: outcome, eventType: 'ambrel-cli.delivered' },
        });
      }
      return outcome;
    },
    { nesting: 'savepoint' },
  );
}
