/*
 * Offers a tool that rearranges nodes by their dependencies and splits the work between an adapter
 * and an effect handler. The plan lists a read with ordinal 0 and a mutation with ordinal 1, and
 * invoke asks its control to execute number 1. The handler compares the granted effect with the
 * one expected for that vevaviId, normalizes the request and calls applyLayout. Plan, invoke and
 * handler therefore have to agree on the ordinal and the form of the effect.
 */
import { isDeepStrictEqual } from 'node:util';
import { list, oneOf, text } from '../../shared/contracts/value-tests.js';
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { assertToolJson } from '../kernel/tool-json.js';
import {
  VEVAVI_LAYOUT_AGENT_TOOL_NAME,
  VEVAVI_LAYOUT_ALGORITHM_VERSION,
  type VevaviLayoutEffectService,
  type VevaviLayoutOutcome,
  type VevaviLayoutRequest,
} from '../modules/tool-effects/vevavi-layout-effect-service.js';
import type { ToolAdapter, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import type { ToolEffect, ToolEffectHandler } from '../tool-runtime/tool-effects.js';
import { adapterContract, objectInput, servesExecution } from './adapter-shape.js';
import { durableTool } from './durable-tool.js';

export const VEVAVI_LAYOUT_CAPABILITY = 'vevavi.layout.apply';
export const VEVAVI_LAYOUT_ITEM_ID = 'layout';
export const VEVAVI_LAYOUT_SPEC_VERSION = 1;
const VEVAVI_LAYOUT_ADAPTER_ID = 'builtin.vevavi.layout';
const VEVAVI_LAYOUT_ADAPTER_VERSION = '1';

const label = VEVAVI_LAYOUT_CAPABILITY;
/**
 * This limit and the two lists below feed both the model's schema and the checks in code, so the
 * two cannot drift apart.
 */
const mostNodeIds = 100;
const scopes = ['all', 'connected', 'nodes'] as const;
const directions = ['horizontal', 'vertical'] as const;

/**
 * Brings equal requests to one form; no input at all becomes scope all and direction horizontal. A
 * normalized request comes out unchanged, which matters because plan and the effect handler both
 * run this.
 */
export function normalizeVevaviLayoutOptions(value: unknown = {}): VevaviLayoutRequest {
  // The rest pattern collects unknown members, and one is enough for an error, even if its value
  // is undefined. vevavi.inspect drops such members instead.
  const { scope: givenScope, direction: givenDirection, nodeIds, ...others } = objectInput(value, `${label} input`);
  const [unknownField] = Object.keys(others);
  if (unknownField !== undefined) throw new Error(`${label} does not support field ${unknownField}`);
  const scope = givenScope ?? 'all';
  const direction = givenDirection ?? 'horizontal';
  if (!isScope(scope)) throw new Error(`${label} scope is invalid`);
  if (!isDirection(direction)) throw new Error(`${label} direction is invalid`);
  // Null does not count as left out here and goes on to isNodeIds, whereas null for scope or
  // direction takes the default.
  if (nodeIds === undefined) {
    if (scope !== 'all') throw new Error(`${label} requires nodeIds when scope=${scope}`);
    return { scope, direction };
  }
  if (!isNodeIds(nodeIds)) throw new Error(`${label} nodeIds are invalid`);
  // Stands before the test for an empty list, so scope all with [] hears that nodeIds are not
  // allowed, and scope connected with [] that they are required.
  if (scope === 'all') throw new Error(`${label} cannot include nodeIds when scope=all`);
  if (nodeIds.length === 0) throw new Error(`${label} requires nodeIds when scope=${scope}`);
  // Trimming comes before the Set, so ids that differ just in outer spaces become one, and sorting
  // removes the caller's order: [' b', 'a', 'b'] becomes ['a', 'b'].
  return { scope, direction, nodeIds: [...new Set(nodeIds.map((id) => id.trim()))].sort() };
}

/**
 * The casts make type guards of these tests, which lets the normalizer return its values without
 * further casts. As constants they cannot be used before the module has been evaluated up to here.
 */
const isScope = oneOf(...scopes) as (value: unknown) => value is VevaviLayoutRequest['scope'];
const isDirection = oneOf(...directions) as (value: unknown) => value is VevaviLayoutRequest['direction'];

function isNodeIds(value: unknown): value is string[] {
  // isTexts has to come first, since length and trim need an array of strings. Duplicates still
  // count here: 101 copies of one id are refused.
  return isTexts(value) && value.length <= mostNodeIds && value.every((id) => id.trim() !== '');
}

const isTexts = list(text());

/**
 * Rebuilds the outcome from the members it knows, in bounds as well, so additional ones are
 * dropped without an error.
 */
function normalizeLayoutOutput(value: unknown): VevaviLayoutOutcome {
  const { bounds, direction, movedNodeIds, selectedNodeIds, componentCount } = objectInput(value, `${label} output`);
  const { x, y, width, height } = objectInput(bounds, `${label} output.bounds`);
  if (!isDirection(direction)) throw new Error(`${label} output.direction is invalid`);
  // The keys of this object become part of the message, as in output.movedNodeIds.
  for (const [name, ids] of Object.entries({ movedNodeIds, selectedNodeIds })) {
    if (!isTexts(ids)) throw new Error(`${label} output.${name} must be an array of strings`);
  }
  if (!Number.isSafeInteger(componentCount) || (componentCount as number) < 0) {
    throw new Error(`${label} output.componentCount must be a non-negative integer`);
  }
  for (const [side, length] of Object.entries({ x, y, width, height })) {
    // Refuses NaN and Infinity, which JSON would write as null, and anything that is not a number.
    // Negative coordinates pass.
    if (!Number.isFinite(length)) throw new Error(`${label} output.bounds.${side} must be a finite number`);
  }
  const output = { movedNodeIds, selectedNodeIds, componentCount, bounds: { x, y, width, height }, direction };
  assertToolJson(output);
  // TypeScript does not carry what the loops have checked over to the single variables, hence the
  // cast.
  return output as VevaviLayoutOutcome;
}

/**
 * The schema cannot show that nodeIds and scope depend on each other. The description tells the
 * model, and normalizeInput enforces it.
 */
export const vevaviLayoutToolDefinition: ToolDefinition = {
  spec: {
    capability: VEVAVI_LAYOUT_CAPABILITY,
    specVersion: VEVAVI_LAYOUT_SPEC_VERSION,
    category: 'vevavi',
    model: {
      name: VEVAVI_LAYOUT_AGENT_TOOL_NAME,
      description:
        'Mechanically rearrange existing Vevavi nodes by directed dependency: upstream first, downstream later, with disconnected components separated. This does not read content semantics and cannot organize a Vevavi semantically by itself. For semantic organization, read the semantic graph with vevavi_inspect first, then use node movement capabilities to choose clusters and positions. Use only when the user explicitly requests a regular dependency layout. The layout is atomic and undoable and creates no nodes, Artifacts, or execution traces. scope=nodes or connected requires explicit nodeIds; scope=all does not accept nodeIds.',
      inputSchema: {
        type: 'object',
        additionalProperties: false,
        properties: {
          scope: { type: 'string', enum: [...scopes], default: 'all' },
          nodeIds: { type: 'array', maxItems: mostNodeIds, items: { type: 'string', minLength: 1 } },
          direction: { type: 'string', enum: [...directions], default: 'horizontal' },
        },
      },
    },
    outputSchema: {
      type: 'object',
      additionalProperties: false,
      required: ['movedNodeIds', 'selectedNodeIds', 'componentCount', 'bounds', 'direction'],
    },
  },
  normalizeInput: normalizeVevaviLayoutOptions,
  normalizeOutput: normalizeLayoutOutput,
};

export function createVevaviLayoutAdapter(copy: ConversationCopy = defaultPersistedConversationCopy): ToolAdapter {
  // The contract also carries the version of the layout algorithm as a tag, apart from the
  // adapter's own version.
  return {
    ...adapterContract({
      id: VEVAVI_LAYOUT_ADAPTER_ID,
      version: VEVAVI_LAYOUT_ADAPTER_VERSION,
      capabilities: [VEVAVI_LAYOUT_CAPABILITY],
      specVersion: VEVAVI_LAYOUT_SPEC_VERSION,
      tags: [VEVAVI_LAYOUT_ALGORITHM_VERSION],
    }),
    effectEnvelope: ['vevavi.read', 'vevavi.mutate'],

    plan({ sessionId, vevaviId = sessionId, input }) {
      // Run for its errors alone: an invalid request fails while planning, before an effect is
      // asked for.
      normalizeVevaviLayoutOptions(input);
      // The resource key holds the id of one canvas, so for c1 it is vevavi:c1:mutation. Layouts
      // of the same canvas need the same key, those of different canvases do not.
      return {
        schema: 'ambrel.tool-effects.v1',
        capability: VEVAVI_LAYOUT_CAPABILITY,
        specVersion: VEVAVI_LAYOUT_SPEC_VERSION,
        resourceKeys: [`vevavi:${vevaviId}:mutation`],
        effects: [{ ordinal: 0, type: 'vevavi.read', sessionIds: [vevaviId] }, layoutOf(vevaviId)],
        idempotency: 'effect_key',
        recovery: 'replay',
        cancellation: 'cooperative',
        requiredGates: [],
      };
    },

    async invoke({ input, signal }, control) {
      signal.throwIfAborted();
      await control.reportProgress(40, copy('durable.progress.vevaviLayoutComputing'));
      // The 1 is the ordinal of the mutation in the plan. The input goes on as it came, because
      // the handler normalizes it.
      const outcome = await control.executeEffect(1, input);
      // The signal is not checked again after the effect, so a layout that has been saved is still
      // returned as the outcome.
      await control.reportProgress(95, copy('durable.progress.vevaviLayoutSaved'));
      return outcome;
    },
  };
}

/**
 * Shared by plan and handler, so a change to the effect reaches both sides of the handler's
 * comparison.
 */
const layoutOf = (vevaviId: string): ToolEffect => ({ ordinal: 1, type: 'vevavi.mutate', sessionIds: [vevaviId] });

export function createVevaviLayoutEffectHandler(
  layouts: Pick<VevaviLayoutEffectService, 'applyLayout'>,
  adapter: Pick<ToolAdapter, 'digest' | 'offers'>,
): ToolEffectHandler {
  return {
    type: 'vevavi.mutate',
    supports: (execution) => servesExecution(adapter, execution),
    execute(execution) {
      const { sessionId, vevaviId = sessionId, effect, request } = execution;
      // Every field has to match. For c1, a grant that names c2 or has ordinal 0 throws before
      // applyLayout is reached.
      if (!isDeepStrictEqual(effect, layoutOf(vevaviId))) throw new Error(`${label} effect grant is invalid`);
      return layouts.applyLayout(execution, normalizeVevaviLayoutOptions(request));
    },
  };
}

export const vevaviLayoutTool = durableTool({
  definition: vevaviLayoutToolDefinition,
  family: 'vevavi-layout',
  itemId: VEVAVI_LAYOUT_ITEM_ID,
  titleKey: 'durable.task.vevaviLayout',
  retry: { maxAttempts: 2, backoffMs: 50 },
  stepKind: 'vevavi_mutation',
  recoveryDetailKey: 'durable.recovery.vevaviLayout',
  isOnCanvas: true,
  // Off unless the variable is exactly 1, the reverse of vevavi.inspect, which is on unless it is
  // 0.
  isEnabled: (environment) => environment.AMBREL_DURABLE_TASK_VEVAVI_LAYOUT === '1',
});
export const {
  createSpec: createVevaviLayoutDurableTaskSpec,
  decodeInput: decodeVevaviLayoutDurableTaskInput,
  taskId: vevaviLayoutDurableTaskId,
} = vevaviLayoutTool;
