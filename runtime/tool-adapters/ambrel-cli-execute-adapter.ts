/*
 * Plans, runs and admits one paid CLI call. The normalized input becomes a manifest with a fixed
 * list of effects, of which only the one at `PRIMARY_EFFECT_ORDINAL` is executed, both on a first
 * run and on recovery. The policy rebuilds the same list from the few values that vary in a
 * manifest and admits it only when the two agree, so planning and admission share
 * `plannedEffects`. The adapter's input rules also reach the durable tool at the end, through its
 * definition.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { ambrelCliModelRoute } from '../ambrel-cli/ambrel-cli-routing.js';
import { ambrelOpenApiDestination } from '../infrastructure/network/ambrel-market-routing.js';
import { canonicalToolJson, stableToolId } from '../kernel/tool-json.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffect, ToolManifest } from '../tool-runtime/tool-effects.js';
import { adapterContract, assetVersionHandle } from './adapter-shape.js';
import {
  AMBREL_ARTIFACT_DESTINATION,
  AMBREL_CLI_AGENT_TOOL_NAME,
  AMBREL_CLI_EXECUTE_ADAPTER_ID,
  AMBREL_CLI_EXECUTE_ADAPTER_VERSION,
  AMBREL_CLI_EXECUTE_CAPABILITY,
  AMBREL_CLI_EXECUTE_ITEM_ID,
  AMBREL_CLI_EXECUTE_SPEC_VERSION,
  AMBREL_PROCESS_CLASS,
  type AmbrelCliExecuteInput,
  ambrelCliExecuteToolDefinition,
  normalizeAmbrelCliExecuteInput,
  PRIMARY_EFFECT_ORDINAL,
} from './ambrel-cli-execute-contract.js';
import { durableTool } from './durable-tool.js';
import { SingleAdapterPolicy } from './single-adapter-policy.js';

export * from './ambrel-cli-execute-contract.js';

const label = AMBREL_CLI_AGENT_TOOL_NAME;

/**
 * The copy supplies only the two progress texts, so plans are the same whatever language it
 * speaks.
 */
export function createAmbrelCliExecuteAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  // Serves as `reconcile` and as the last step of `invoke`, so a recovered call hands the effect
  // the same normalized input under the same ordinal.
  const charge: ToolAdapter['invoke'] = async ({ input, signal }, control) => {
    signal.throwIfAborted();
    const outcome = await control.executeEffect(PRIMARY_EFFECT_ORDINAL, normalizeAmbrelCliExecuteInput(input));
    // Reached only once the effect has returned. A failed effect rejects before it, and no
    // delivery is reported.
    await control.reportProgress(98, copy('durable.progress.ambrelDelivered'));
    return outcome;
  };
  const contract = adapterContract({
    id: AMBREL_CLI_EXECUTE_ADAPTER_ID,
    version: AMBREL_CLI_EXECUTE_ADAPTER_VERSION,
    capabilities: [AMBREL_CLI_EXECUTE_CAPABILITY],
    specVersion: AMBREL_CLI_EXECUTE_SPEC_VERSION,
    tags: ['pi-exact-input-provider-journal-artifact-delivery-v2'],
  });
  // Nine types cover the ten planned effects, because `network.call` is planned twice, as ordinals
  // 2 and 6. Keep this list in step with `plannedEffects` when an effect of a new type is added.
  return {
    ...contract,
    effectEnvelope: [
      'asset.read',
      'credential.use',
      'network.call',
      'external.upload',
      'external.mutate',
      'external.charge',
      'artifact.write',
      'vevavi.mutate',
      'process.spawn',
    ],
    // An id made of blanks counts as none, which is also the test by which `plan` refuses a call.
    availability: (context) => ({
      available: contract.availability(context).available && Boolean(context.vevaviId?.trim()),
    }),
    plan({ sessionId, vevaviId, input }) {
      if (!vevaviId?.trim()) throw new Error('ambrel_cli is missing Vevavi identity');
      return effectManifest(sessionId, vevaviId, normalizeAmbrelCliExecuteInput(input));
    },
    async invoke(invocation, control) {
      invocation.signal.throwIfAborted();
      // `charge` looks at the signal again after this await, so a stop that arrives during the
      // checkpoint still comes before the charge. Recovery goes straight to `charge` and sets no
      // such checkpoint.
      await control.checkpoint('waiting_external', copy('durable.progress.ambrelSubmitting'));
      return charge(invocation, control);
    },
    reconcile: charge,
  };
}

/**
 * Handles and resource keys are sorted, so naming the same assets in another order changes neither
 * list. Every plan of a session carries the same `paid-execution` key, and every plan for the same
 * `vevaviId` the same `mutation` key.
 */
function effectManifest(sessionId: string, vevaviId: string, input: AmbrelCliExecuteInput): ToolManifest {
  const route = ambrelCliModelRoute(input.args);
  const handles = input.assetVersionIds.map((versionId) => assetVersionHandle(sessionId, versionId)).sort();
  const resourceKeys = [
    ...handles.map((handle) => `${handle}:read`),
    `vevavi:${vevaviId}:mutation`,
    `provider:ambrel-cli:${stableToolId('ambrel.provider-route.v1', [route])}`,
    `session:${sessionId}:paid-execution`,
  ];
  return {
    schema: 'ambrel.tool-effects.v1',
    capability: AMBREL_CLI_EXECUTE_CAPABILITY,
    specVersion: AMBREL_CLI_EXECUTE_SPEC_VERSION,
    resourceKeys: resourceKeys.sort(),
    effects: plannedEffects({ handles, vevaviId, operation: `ambrel.cli.${route}` }),
    idempotency: 'adapter_key',
    recovery: 'reconcile',
    cancellation: 'best_effort',
    requiredGates: ['user.approval', 'provider.idempotency', 'artifact.integrity'],
  };
}

/**
 * Ordinals equal positions in this array, and `isAdmitted` picks effects out by position.
 * Inserting one in the middle means renumbering the rest and moving `PRIMARY_EFFECT_ORDINAL` and
 * the destructuring there.
 */
function plannedEffects(call: { handles: string[]; vevaviId: string; operation: string }): ToolEffect[] {
  const destinations = [ambrelOpenApiDestination()];
  return [
    { ordinal: 0, type: 'asset.read', handles: call.handles, dataClass: 'confidential' },
    { ordinal: 1, type: 'credential.use', slots: ['ambrel.desktop.oauth'] },
    { ordinal: 2, type: 'network.call', methods: ['GET', 'POST'], destinations },
    { ordinal: 3, type: 'external.upload', destinations, dataClasses: ['confidential'] },
    { ordinal: 4, type: 'external.mutate', destinations, operation: call.operation },
    {
      ordinal: PRIMARY_EFFECT_ORDINAL,
      type: 'external.charge',
      currency: 'power',
      upperBound: Number.MAX_SAFE_INTEGER,
    },
    {
      ordinal: 6,
      type: 'network.call',
      methods: ['GET'],
      destinations: [AMBREL_ARTIFACT_DESTINATION],
    },
    { ordinal: 7, type: 'artifact.write', kinds: ['image', 'video'] },
    { ordinal: 8, type: 'vevavi.mutate', sessionIds: [call.vevaviId] },
    { ordinal: 9, type: 'process.spawn', classes: [AMBREL_PROCESS_CLASS], access: 'may_write' },
  ];
}

/** Admits exactly the plan above: what a call reads, the card that it changes and its model are its own affair. */
export class AmbrelCliExecutePolicy extends SingleAdapterPolicy {
  readonly version = 'ambrel.ambrel-cli-execute-policy.v1';
  protected readonly capability = AMBREL_CLI_EXECUTE_CAPABILITY;
  protected readonly refusal =
    'Ambrel CLI policy only allows exact approved input, the fixed OAuth route, Provider Journal, and Artifact Delivery';

  protected admits(manifest: ToolManifest): boolean {
    return isAdmitted(manifest);
  }
}

function isAdmitted({ effects, idempotency, recovery, cancellation, requiredGates }: ToolManifest): boolean {
  // Positions 0, 4 and 8 hold the only effects with values that differ from call to call. Their
  // types are tested first, because `handles`, `operation` and `sessionIds` exist only on those
  // types.
  const [reads, , , , mutation, , , , canvas] = effects;
  if (reads?.type !== 'asset.read' || mutation?.type !== 'external.mutate' || canvas?.type !== 'vevavi.mutate') {
    return false;
  }
  const { operation } = mutation;
  // An empty list gives the id `''`, which the final test refuses. A second id lands in
  // `otherVevavies` and is refused too.
  const [vevaviId = '', ...otherVevavies] = canvas.sessionIds;
  // Apart from the three values taken over from the manifest, everything here is fixed. A plan
  // with an eleventh effect, or with an `upperBound` of 100, therefore yields different JSON and
  // is turned down.
  const admitted = {
    effects: plannedEffects({ handles: reads.handles, vevaviId, operation }),
    idempotency: 'adapter_key',
    recovery: 'reconcile',
    cancellation: 'best_effort',
    requiredGates: ['user.approval', 'provider.idempotency', 'artifact.integrity'],
  };
  // The operation and the id were copied from the manifest itself, so the JSON comparison would
  // match whatever they contain. That is why they need tests of their own.
  return (
    operation.startsWith('ambrel.cli.') &&
    vevaviId !== '' &&
    otherVevavies.length === 0 &&
    canonicalToolJson({ effects, idempotency, recovery, cancellation, requiredGates }) === canonicalToolJson(admitted)
  );
}

/** A broken-off call is taken up again: the journal knows what was ordered, and lets nothing be ordered twice. */
export const ambrelCliExecuteTool = durableTool({
  definition: ambrelCliExecuteToolDefinition,
  family: 'ambrel-cli-execute',
  label,
  itemId: AMBREL_CLI_EXECUTE_ITEM_ID,
  titleKey: 'durable.task.ambrelGeneration',
  retry: { maxAttempts: 10, backoffMs: 0 },
  stepKind: 'creative',
  recoveryDetailKey: 'durable.recovery.ambrel',
  isOnCanvas: true,
});
export const {
  createSpec: createAmbrelCliExecuteDurableTaskSpec,
  decodeInput: decodeAmbrelCliExecuteDurableTaskInput,
  taskId: ambrelCliExecuteDurableTaskId,
} = ambrelCliExecuteTool;
