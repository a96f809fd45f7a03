/*
 * Plans, judges and carries out a single interaction with an open browser page. The plan names one
 * origin and one action and asks for the user's approval, and the policy admits only a manifest of
 * that form. When the effect is executed, the handler compares the grant with the request, runs it
 * through the live page registry, checks the answer and completes the receipt. Nothing here may
 * run twice by itself, which is why the manifest, the policy and the retry setting all have to say
 * so.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { hashToolJson, stableToolId } from '../kernel/tool-json.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { ToolAdapter } from '../tool-runtime/tool-adapter.js';
import type { ToolEffectExecution, ToolEffectHandler, ToolManifest } from '../tool-runtime/tool-effects.js';
import { adapterContract, completeReceipt, servesExecution } from './adapter-shape.js';
import {
  BROWSER_INTERACTION_ADAPTER_ID,
  BROWSER_INTERACTION_ADAPTER_VERSION,
  BROWSER_INTERACTION_CAPABILITY,
  BROWSER_INTERACTION_ITEM_ID,
  BROWSER_INTERACTION_SPEC_VERSION,
  type BrowserInteractionInput,
  browserInteractionToolDefinition,
  isInteraction,
  normalizeBrowserInteractionInput,
  normalizeBrowserInteractionOutput,
  normalizeBrowserOrigin,
} from './browser-interaction-contract.js';
import { durableTool } from './durable-tool.js';
import type { LiveBrowserInteractionRegistry } from './live-browser-interaction-registry.js';
import { SingleAdapterPolicy } from './single-adapter-policy.js';

export * from './browser-interaction-contract.js';

/**
 * The same origin has to give the same key each time, because the policy computes it again and
 * looks for it in the manifest.
 */
const originResourceKey = (origin: string): string =>
  `origin:${stableToolId('ambrel.browser-origin.v1', [origin])}:interaction`;

/** One click, input, key or choice on a page that the agent has open, after the user has allowed it. Never repeated. */
export function createBrowserInteractionAdapter(
  copy: ConversationCopy = defaultPersistedConversationCopy,
): ToolAdapter {
  return {
    ...adapterContract({
      id: BROWSER_INTERACTION_ADAPTER_ID,
      version: BROWSER_INTERACTION_ADAPTER_VERSION,
      capabilities: [BROWSER_INTERACTION_CAPABILITY],
      specVersion: BROWSER_INTERACTION_SPEC_VERSION,
    }),
    effectEnvelope: ['browser.control'],
    plan({ sessionId, input }) {
      const { origin, action } = normalizeBrowserInteractionInput(input);
      return {
        schema: 'ambrel.tool-effects.v1',
        capability: BROWSER_INTERACTION_CAPABILITY,
        specVersion: BROWSER_INTERACTION_SPEC_VERSION,
        resourceKeys: [`session:${sessionId}:browser`, originResourceKey(origin)],
        effects: [{ ordinal: 0, type: 'browser.control', origins: [origin], actions: [action] }],
        idempotency: 'none',
        recovery: 'manual',
        cancellation: 'cooperative',
        requiredGates: ['user.approval'],
      };
    },
    async invoke({ input, signal }, { reportProgress, executeEffect }) {
      signal.throwIfAborted();
      await reportProgress(20, copy('durable.progress.browserInteractionRunning'));
      // Ordinal 0 is the one effect of the plan. The input is passed on as it came and normalized
      // again by the handler.
      const outcome = await executeEffect(0, input);
      await reportProgress(95, copy('durable.progress.browserInteractionCompleted'));
      return outcome;
    },
  };
}

export function createBrowserInteractionEffectHandler(parts: {
  registry: LiveBrowserInteractionRegistry;
  adapter: ToolAdapter;
  receipts: Pick<ToolReceiptSQLite, 'transition'>;
}): ToolEffectHandler {
  const { registry, adapter, receipts } = parts;
  return {
    type: 'browser.control',
    supports: (execution) => servesExecution(adapter, execution),
    async execute(execution) {
      const request = normalizeBrowserInteractionInput(execution.request);
      // This has to come before the registry call, since an interaction with a page cannot be
      // taken back.
      if (!isGranted(execution, request)) throw new Error('browser.interact effect grant is invalid');
      const { durableTaskId, sessionId, signal } = execution;
      const value = normalizeBrowserInteractionOutput(
        await registry.execute({ durableTaskId, sessionId, request, signal }),
      );
      // The status closed is a valid output by the contract but is not accepted as success here,
      // so the receipt is not completed with it. The same holds for an answer about another
      // action.
      if (value.action !== request.action || value.status !== 'ok') {
        throw new Error('browser.interact output does not match the approved operation');
      }
      return completeReceipt(receipts, execution, { result: { value }, eventType: 'browser-interaction.completed' });
    },
  };
}

/**
 * Ties the request to what was granted. The hash covers the fields that the effect does not list:
 * another text for fill leaves origin and action as they were but changes the hash. It is taken
 * over the normalized request, so the normalizer's result is part of the agreement.
 */
function isGranted({ effect, inputHash }: ToolEffectExecution, request: BrowserInteractionInput): boolean {
  return (
    effect.type === 'browser.control' &&
    effect.ordinal === 0 &&
    isOnly(effect.origins, request.origin) &&
    isOnly(effect.actions, request.action) &&
    hashToolJson('ambrel.tool-input.v1', request) === inputHash
  );
}

/**
 * Exactly one entry is required, so an empty list fails and so does the same value given twice.
 */
const isOnly = (values: readonly string[], value: string): boolean => values.length === 1 && values[0] === value;

/** Allows exactly what the adapter plans for one interaction with one site. */
export class BrowserInteractionPolicy extends SingleAdapterPolicy {
  readonly version = 'ambrel.browser-interaction-policy.v1';
  protected readonly capability = BROWSER_INTERACTION_CAPABILITY;
  protected readonly refusal =
    'Browser interaction policy only allows approved interactions with the current page origin';

  /**
   * Judges the manifest by its content alone, without a request to compare it with.
   */
  protected admits(manifest: ToolManifest): boolean {
    return isSingleInteraction(manifest);
  }
}

function isSingleInteraction(manifest: ToolManifest): boolean {
  const { effects, resourceKeys, idempotency, recovery, cancellation, requiredGates } = manifest;
  const [effect] = effects;
  // Past this line the compiler knows the effect as browser.control, so its origins and actions
  // can be read.
  if (effects.length !== 1 || effect?.type !== 'browser.control' || effect.ordinal !== 0) return false;
  const [origin] = effect.origins;
  // An absent or malformed origin makes normalizeBrowserOrigin throw instead of giving false. With
  // exactly two keys, one of the session form and one for this origin, no further claim fits in.
  // The session part may not contain a colon: session:s:browser matches, session:a:b:browser does
  // not.
  return (
    isOnly(effect.origins, normalizeBrowserOrigin(origin)) &&
    effect.actions.length === 1 &&
    isInteraction(effect.actions[0]) &&
    resourceKeys.length === 2 &&
    resourceKeys.some((key) => /^session:[^:]+:browser$/.test(key)) &&
    resourceKeys.includes(originResourceKey(origin!)) &&
    idempotency === 'none' &&
    recovery === 'manual' &&
    cancellation === 'cooperative' &&
    isOnly(requiredGates, 'user.approval')
  );
}

/**
 * One attempt agrees with the plan's idempotency none and manual recovery. Allowing more could
 * repeat a click that had already taken effect.
 */
export const browserInteractionTool = durableTool({
  definition: browserInteractionToolDefinition,
  family: 'browser-interaction',
  itemId: BROWSER_INTERACTION_ITEM_ID,
  titleKey: 'durable.task.browserInteraction',
  retry: { maxAttempts: 1, backoffMs: 0 },
  stepKind: 'creative',
  recoveryDetailKey: 'durable.recovery.browser',
  isOnCanvas: false,
});
export const {
  createSpec: createBrowserInteractionDurableTaskSpec,
  decodeInput: decodeBrowserInteractionDurableTaskInput,
  taskId: browserInteractionDurableTaskId,
} = browserInteractionTool;
