/*
 * Settles what may be asked of a browser page and what may come back. A request is checked for
 * undeclared fields, then field by field, then for what its action needs, and is finally built
 * anew without the absent fields. That result is what gets planned, hashed and run, so its form
 * matters beyond this module. Output is held to its action and status only, and the rest is passed
 * through as JSON.
 */
import { type BrowserTarget, browserTargetKinds } from '../browser/browser-actions.js';
import type { JsonRecord, ToolJson } from '../kernel/tool-json.js';
import type { ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { objectInput } from './adapter-shape.js';

export const BROWSER_INTERACTION_CAPABILITY = 'browser.interact';
export const BROWSER_INTERACTION_AGENT_TOOL_NAME = 'browser';
export const BROWSER_INTERACTION_ITEM_ID = 'interact';
export const BROWSER_INTERACTION_SPEC_VERSION = 1;
export const BROWSER_INTERACTION_ADAPTER_ID = 'builtin.browser.interaction';
export const BROWSER_INTERACTION_ADAPTER_VERSION = '1';

/**
 * The type, the runtime check and the schema enum are all drawn from this list. A new action also
 * needs its requirements added to the normalizer.
 */
const browserInteractionActions = ['click', 'fill', 'press', 'select'] as const;
export type BrowserInteractionAction = (typeof browserInteractionActions)[number];

/** What the user allows, and what is then carried out. */
export type BrowserInteractionInput = {
  origin: string;
  action: BrowserInteractionAction;
  target?: JsonRecord<BrowserTarget>;
  value?: string;
  values?: string[];
  key?: string;
  timeoutMs?: number;
};

export type BrowserInteractionOutput = {
  action: BrowserInteractionAction;
  status: 'ok' | 'closed';
  /** What the browser tells of the page. */
  [member: string]: ToolJson;
};

const inputLabel = 'browser.interact input';
const targetLabel = 'browser.interact target';
const longestAddress = 4_096;

export function normalizeBrowserInteractionInput(given: unknown): BrowserInteractionInput {
  const input = objectInput(given, inputLabel);
  // Unknown fields are refused, not ignored, so nothing can travel along that the checks below do
  // not cover.
  refuseOtherFields(input, ['origin', 'action', 'target', 'value', 'values', 'key', 'timeoutMs'], inputLabel);
  const { action, value, values, key, timeoutMs } = input;
  if (!isInteraction(action)) throw new Error('browser.interact action is invalid');
  const target = input.target === undefined ? undefined : normalizeTarget(input.target);
  // Press is the one action that may go without a target.
  if (!target && action !== 'press') throw new Error(`Browser ${action} requires a target`);
  // An empty text is a valid value, so fill can be asked to enter nothing.
  if (value !== undefined && !isText(value, 0, 20_000)) throw new Error('browser.interact value is invalid');
  if (values !== undefined && !isOptionList(values)) throw new Error('browser.interact values are invalid');
  if (key !== undefined && !isText(key, 1, 100)) throw new Error('browser.interact key is invalid');
  if (timeoutMs !== undefined && !isWholeNumber(timeoutMs, 250, 30_000)) {
    throw new Error('browser.interact timeoutMs is invalid');
  }
  // These rules look only at what the action lacks. A field it does not need, such as key for a
  // click, has been checked above and stays in the request. For select, either value or values
  // will do, and an empty list counts as given.
  if (action === 'fill' && value === undefined) throw new Error('Browser fill requires a value');
  if (action === 'select' && !values && value === undefined) {
    throw new Error('Browser select requires value or values');
  }
  if (action === 'press' && !key) throw new Error('Browser press requires a key');
  // Spreading undefined or false adds no member, so absent fields do not appear at all. Most tests
  // compare with undefined, because an empty value must be kept.
  return {
    origin: normalizeBrowserOrigin(input.origin),
    action,
    ...(target && { target }),
    ...(value !== undefined && { value }),
    ...(values !== undefined && { values: [...values] }),
    ...(key !== undefined && { key }),
    ...(timeoutMs !== undefined && { timeoutMs }),
  };
}

/** Exactly as the parser of addresses writes an origin, so that two texts name the same site only if they are equal. */
export function normalizeBrowserOrigin(origin: unknown): string {
  // canParse comes first so that the constructor below cannot throw an error of its own.
  if (!isText(origin, 1, longestAddress) || !URL.canParse(origin))
    throw new Error('browser.interact origin is invalid');
  const url = new URL(origin);
  if (/^https?:$/.test(url.protocol) && url.origin === origin) return origin;
  throw new Error('browser.interact origin must be a canonical public HTTP(S) origin');
}

/**
 * The cast only satisfies the compiler. At run time any value may be given, and one that is not in
 * the list yields false.
 */
export const isInteraction = (action: unknown): action is BrowserInteractionAction =>
  browserInteractionActions.includes(action as BrowserInteractionAction);

function normalizeTarget(given: unknown): JsonRecord<BrowserTarget> {
  const target = objectInput(given, targetLabel);
  refuseOtherFields(target, ['by', 'value', 'name', 'exact', 'index'], targetLabel);
  const { by, value, name, exact, index } = target;
  // The target's value needs at least one character, whereas its name may be empty.
  if (!browserTargetKinds.includes(by as BrowserTarget['by']) || !isText(value, 1, longestAddress)) {
    throw new Error('browser.interact target is invalid');
  }
  if (name !== undefined && !isText(name, 0, longestAddress)) {
    throw new Error('browser.interact target.name is invalid');
  }
  if (exact !== undefined && typeof exact !== 'boolean') throw new Error('browser.interact target.exact is invalid');
  // Counting starts at 0, so -1 is refused. With no upper bound given, the largest safe integer
  // applies.
  if (index !== undefined && !isWholeNumber(index, 0)) throw new Error('browser.interact target.index is invalid');
  return {
    by: by as BrowserTarget['by'],
    value,
    ...(name !== undefined && { name }),
    ...(exact !== undefined && { exact }),
    ...(index !== undefined && { index }),
  };
}

function refuseOtherFields(value: object, fields: readonly string[], label: string): void {
  // This looks at names only. A declared field that is present but undefined passes and is later
  // treated as absent.
  if (Object.keys(value).some((name) => !fields.includes(name))) {
    throw new Error(`${label} contains undeclared fields`);
  }
}

const isText = (value: unknown, min: number, max: number): value is string =>
  typeof value === 'string' && value.length >= min && value.length <= max;

/**
 * Number.isInteger is false for numeric strings, NaN and fractions, so the comparisons only ever
 * see a real whole number.
 */
const isWholeNumber = (value: unknown, min: number, max = Number.MAX_SAFE_INTEGER): value is number =>
  Number.isInteger(value) && (value as number) >= min && (value as number) <= max;

/**
 * An empty list passes, because every holds for no elements. An empty text inside the list does
 * not.
 */
const isOptionList = (values: unknown): values is string[] =>
  Array.isArray(values) && values.length <= 100 && values.every((value) => isText(value, 1, 2_000));

export function normalizeBrowserInteractionOutput(given: unknown): BrowserInteractionOutput {
  const { action, status } = objectInput(given, 'browser.interact output');
  if (!isInteraction(action) || (status !== 'ok' && status !== 'closed')) {
    throw new Error('browser.interact output is invalid');
  }
  // The round trip gives the caller a copy of its own in plain JSON: members that are undefined
  // disappear, and a cyclic value throws. Members other than action and status are kept without a
  // check of their own.
  return JSON.parse(JSON.stringify(given));
}

/**
 * The limits in this schema repeat those of the normalizer and have to change with them. The
 * schema says less in places: target is merely an object here, and its fields are checked only by
 * normalizeTarget.
 */
export const browserInteractionToolDefinition: ToolDefinition = {
  spec: {
    capability: BROWSER_INTERACTION_CAPABILITY,
    specVersion: BROWSER_INTERACTION_SPEC_VERSION,
    category: 'system',
    model: {
      name: BROWSER_INTERACTION_AGENT_TOOL_NAME,
      description: 'Perform an approved interaction in the isolated Browser page owned by the current process.',
      inputSchema: {
        type: 'object',
        additionalProperties: false,
        required: ['origin', 'action'],
        properties: {
          origin: { type: 'string', maxLength: longestAddress },
          action: { type: 'string', enum: [...browserInteractionActions] },
          target: { type: 'object' },
          value: { type: 'string', maxLength: 20_000 },
          values: { type: 'array', maxItems: 100, items: { type: 'string', maxLength: 2_000 } },
          key: { type: 'string', maxLength: 100 },
          timeoutMs: { type: 'integer', minimum: 250, maximum: 30_000 },
        },
      },
    },
    outputSchema: { type: 'object', additionalProperties: true },
  },
  normalizeInput: normalizeBrowserInteractionInput,
  normalizeOutput: normalizeBrowserInteractionOutput,
};
