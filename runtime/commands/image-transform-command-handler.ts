/*
 * Runs a picture transformation as the run of a card: it turns the command into tool inputs,
 * creates the run and leaves carrying it out to carryOutCardRun. The handler and the canvas
 * listener share one map, which holds an AbortController for each run that is at work. When the
 * canvas changes, runs whose card has gone are aborted and cancelled. Several pieces are several
 * tool calls under one run, so they are finished or taken back together.
 */
import { randomUUID } from 'node:crypto';
import type { RuntimeCommandOf } from '../../shared/contracts/runtime-commands.js';
import { failureText } from '../modules/durable-task/durable-task-errors.js';
import type { Services } from '../store/store-services.js';
import {
  IMAGE_TRANSFORM_AGENT_TOOL_NAME,
  newPieceCallId,
  normalizeImageTransformInput,
} from '../tool-adapters/image-transform-contract.js';
import type { DurableTaskRuntimeCoordinator } from '../tool-tasks/durable-task-runtime-coordinator.js';
import { type CardRunParts, carryOutCardRun } from './card-run.js';
import { createCommandHandler } from './command-handler.js';

export interface ImageTransformCommandDependencies extends CardRunParts {
  services: CardRunParts['services'] &
    Services<
      | 'agentRunCancellationService'
      | 'agentRunCreation'
      | 'conversationCopy'
      | 'unitOfWork'
      | 'vevaviDocumentIdentity'
      | 'vevaviDocuments'
      | 'vevaviOperationProjections'
      | 'vevaviRevisions'
    >;
  capabilityRuntime: Pick<DurableTaskRuntimeCoordinator, 'executeModelTools'>;
  hearCanvasChanges(listener: () => void): void;
}

type TransformCommand = RuntimeCommandOf<'image.transform.run'>;

/** Changes a picture on this machine, free and without an agent. */
export function createImageTransformCommandHandler(dependencies: ImageTransformCommandDependencies) {
  const { services, capabilityRuntime } = dependencies;
  const { agentRunUpdates, conversationCopy: copy } = services;
  const underWay = new Map<string, AbortController>();
  dependencies.hearCanvasChanges(() => stopUnwanted(services, underWay));
  return createCommandHandler({
    'image.transform.run': async (command) => {
      // Takes out what steers the run, so that the rest describes nothing but the change to the
      // picture.
      const { type: _type, sessionId, sourceNodeId: _source, targetNodeId: _target, pieces, ...transform } = command;
      // The user has undone or deleted it a moment ago.
      if (command.targetNodeId !== undefined && !isOnCanvas(services, sessionId, command.targetNodeId)) return;
      // Without pieces there is a single input, whose crop may be undefined. This comes before
      // createRun, so input that is refused here leaves no run behind.
      const inputs = (pieces ?? [transform.crop]).map((crop) => normalizeImageTransformInput({ ...transform, crop }));
      const runId = createRun(services, command);
      const unwanted = new AbortController();
      // Has to be in the map before the work starts, or a canvas change in between would miss this
      // run.
      underWay.set(runId, unwanted);
      const made = carryOutCardRun(dependencies, {
        runId,
        work: (stopped) => {
          const toolName = IMAGE_TRANSFORM_AGENT_TOOL_NAME;
          agentRunUpdates.update(runId, { toolName, detail: copy('agent.run.imageTransformRunning') });
          // Either signal ends the work: the one that carryOutCardRun passes in, or the one for a
          // card that has gone.
          const signal = AbortSignal.any([stopped, unwanted.signal]);
          const call = { agentRunId: runId, sessionId, modelToolName: toolName, signal };
          return capabilityRuntime.executeModelTools(
            inputs.map((input) => ({ ...call, toolCallId: pieces ? newPieceCallId() : randomUUID(), input })),
          );
        },
        // Half of the pieces are of no use, and a second try would make them again.
        ...(pieces && { takeBack: () => services.vevaviRevisions.takeBack(sessionId, runId) }),
        completed: copy('agent.run.imageTransformCompleted'),
        describeFailure: (error) => failureText(error, copy('agent.run.imageTransformFailed')),
      });
      // The entry goes on success and on failure, and a failure is still passed on to the caller.
      // Entries left behind would be looked up again at each later canvas change.
      await made.finally(() => underWay.delete(runId));
    },
  });
}

/** Whoever deletes the card of a picture that is being made, or undoes it, does not want the picture on another card. */
function stopUnwanted(
  services: ImageTransformCommandDependencies['services'],
  underWay: ReadonlyMap<string, AbortController>,
): void {
  const { agentRunCancellationService, agentRunReads, conversationCopy } = services;
  for (const [runId, unwanted] of underWay) {
    // A run that is not found or belongs to no card is left alone. One that was aborted already is
    // skipped, because it stays in the map until its work has ended and further canvas changes
    // would cancel it again.
    const { sessionId, vevaviNodeId } = agentRunReads.get(runId) ?? {};
    if (!sessionId || !vevaviNodeId || unwanted.signal.aborted) continue;
    if (isOnCanvas(services, sessionId, vevaviNodeId)) continue;
    unwanted.abort(new Error(conversationCopy('durable.agentStopped')));
    agentRunCancellationService.cancelAgentRun(runId);
  }
}

function isOnCanvas(
  { vevaviDocumentIdentity, vevaviDocuments }: ImageTransformCommandDependencies['services'],
  sessionId: string,
  nodeId: string,
): boolean {
  // Looks in the active document, where a card that was undone is missing just like one that was
  // deleted.
  return Boolean(vevaviDocuments.findActiveDocumentNode(vevaviDocumentIdentity.resolveVevaviId(sessionId), nodeId));
}

/**
 * Creates the run of the card that is to get the picture, or else of a new one that leads from the source to wherever
 * it appears.
 */
function createRun(
  {
    agentRunCreation,
    conversationCopy,
    unitOfWork,
    vevaviOperationProjections,
  }: ImageTransformCommandDependencies['services'],
  { sessionId, sourceNodeId, targetNodeId }: TransformCommand,
): string {
  const title = conversationCopy('agent.run.imageTransformTitle');
  const create = (vevaviNodeId: string) => agentRunCreation.create({ sessionId, title, kernel: 'pi', vevaviNodeId });
  if (targetNodeId !== undefined) return create(targetNodeId);
  // The order is fixed: the run needs the ID of the card, and the projection needs the run. All
  // three steps share one unit of work, as a card without its run would be of no use.
  return unitOfWork.run(() => {
    const runId = create(vevaviOperationProjections.addRunCard(sessionId, { title, sourceNodeIds: [sourceNodeId] }));
    vevaviOperationProjections.projectRunStateToVevaviNode(runId);
    return runId;
  });
}
