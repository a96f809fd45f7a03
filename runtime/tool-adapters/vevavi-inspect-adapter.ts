/*
 * Offers vevavi.inspect as a read-only tool: the definition that the model sees, the adapter that
 * runs the read, and the entry that ties both to a durable task. The normalizer of the task module
 * handles input when a spec is made, when it is decoded and again right before the read. The
 * answer then goes through jsonOutput, which limits its size and reduces it to plain JSON.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { ToolJson } from '../kernel/tool-json.js';
import type { VevaviAgentContextService } from '../modules/vevavi-agent/vevavi-agent-context-service.js';
import type { ToolAdapter, ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { adapterContract, decodeSingleItemInput } from './adapter-shape.js';
import type { DurableTool } from './durable-tool.js';
import {
  createVevaviInspectDurableTaskSpec,
  normalizeVevaviInspectOptions,
  VEVAVI_INSPECT_CAPABILITY,
  VEVAVI_INSPECT_ITEM_ID,
  VevaviInspectDurableTaskExecutionError,
  vevaviInspectDurableTaskId,
} from './vevavi-inspect-task.js';

export const VEVAVI_INSPECT_AGENT_TOOL_NAME = 'vevavi_inspect';
export const VEVAVI_INSPECT_SPEC_VERSION = 1;
export const VEVAVI_INSPECT_ADAPTER_ID = 'builtin.vevavi.inspect';
export const VEVAVI_INSPECT_ADAPTER_VERSION = '2';

/** The limit for the JSON text of an answer. The model gets a page, not a database. */
const maxOutputBytes = 2 * 1024 * 1024;

/**
 * The ranges in the schema tell the model what it may send, while normalizeInput checks them in
 * code. The numbers are written in both places and have to change together. The schema allows no
 * further properties, yet the normalizer drops them without an error.
 */
export const vevaviInspectToolDefinition: ToolDefinition = {
  spec: {
    capability: VEVAVI_INSPECT_CAPABILITY,
    specVersion: VEVAVI_INSPECT_SPEC_VERSION,
    category: 'vevavi',
    model: {
      name: VEVAVI_INSPECT_AGENT_TOOL_NAME,
      description:
        'Read the current Vevavi semantic graph projection, including Node semantics and dimensions, group membership, generation prompts, Revision provenance, and directed dependency edges. All data comes from the local Runtime. Read this before organizing the Vevavi; image inspection is unnecessary for layout work.',
      inputSchema: {
        type: 'object',
        additionalProperties: false,
        properties: {
          cursor: { type: 'integer', minimum: 0 },
          limit: { type: 'integer', minimum: 1, maximum: 100 },
          includeItems: { type: 'boolean' },
          query: { type: 'string', maxLength: 120 },
          nodeIds: { type: 'array', maxItems: 100, items: { type: 'string', minLength: 1 } },
        },
      },
    },
    outputSchema: { type: 'object', additionalProperties: true },
  },
  normalizeInput: normalizeVevaviInspectOptions,
  normalizeOutput: jsonOutput,
};

/** Reads by itself, so there is no effect for anybody else to carry out, and no lock: it runs beside any other work. */
export function createVevaviInspectAdapter(
  inspections: Pick<VevaviAgentContextService, 'inspect'>,
  copy: ConversationCopy = defaultPersistedConversationCopy,
): ToolAdapter {
  return {
    ...adapterContract({
      id: VEVAVI_INSPECT_ADAPTER_ID,
      version: VEVAVI_INSPECT_ADAPTER_VERSION,
      capabilities: [VEVAVI_INSPECT_CAPABILITY],
      specVersion: VEVAVI_INSPECT_SPEC_VERSION,
    }),
    effectEnvelope: ['vevavi.read'],
    // Without a vevaviId the session id takes its place in the effect. Replay after an
    // interruption fits a read, which can run twice without changing anything.
    plan: ({ sessionId, vevaviId = sessionId }) => ({
      schema: 'ambrel.tool-effects.v1',
      capability: VEVAVI_INSPECT_CAPABILITY,
      specVersion: VEVAVI_INSPECT_SPEC_VERSION,
      resourceKeys: [],
      effects: [{ ordinal: 0, type: 'vevavi.read', sessionIds: [vevaviId] }],
      idempotency: 'read_only',
      recovery: 'replay',
      cancellation: 'cooperative',
      requiredGates: [],
    }),
    invoke: async ({ sessionId, input, signal }, { reportProgress }) => {
      signal.throwIfAborted();
      await reportProgress(35, copy('durable.progress.vevaviInspectReading'));
      // An input of {} reaches the service as cursor 0, limit 40 and includeItems false. The call
      // is not awaited: if inspect returned a promise, jsonOutput would accept it as unknown and
      // turn it into {}.
      const inspection = inspections.inspect(sessionId, normalizeVevaviInspectOptions(input));
      // Notices an abort that came while the first progress report was awaited, before more is
      // reported or serialized.
      signal.throwIfAborted();
      await reportProgress(80, copy('durable.progress.vevaviInspectRead'));
      return { value: jsonOutput(inspection) };
    },
  };
}

export const vevaviInspectTool: DurableTool = {
  definition: vevaviInspectToolDefinition,
  itemId: VEVAVI_INSPECT_ITEM_ID,
  stepKind: 'read',
  recoveryDetailKey: 'durable.recovery.vevaviInspect',
  isOnCanvas: true,
  // On unless the variable is exactly 0; unset or false leaves the tool enabled.
  isEnabled: (environment) => environment.AMBREL_DURABLE_TASK_VEVAVI_INSPECT !== '0',
  createSpec: createVevaviInspectDurableTaskSpec,
  decodeInput: (persisted) =>
    decodeSingleItemInput(persisted, VEVAVI_INSPECT_CAPABILITY, normalizeVevaviInspectOptions),
  taskId: vevaviInspectDurableTaskId,
  executionError: (...failure) => new VevaviInspectDurableTaskExecutionError(...failure),
};
/**
 * Can be taken off the object because it is an arrow function that does not use this.
 */
export const { decodeInput: decodeVevaviInspectDurableTaskInput } = vevaviInspectTool;

/** The output as the model will read it: members without a value are gone. */
function jsonOutput(output: unknown): ToolJson {
  try {
    // Throws on cycles and BigInt, but returns undefined for undefined, a function or a symbol,
    // which the next line makes an error as well.
    const text = JSON.stringify(output);
    if (text === undefined) throw new Error('Value cannot be serialized');
    // Counts UTF-8 bytes, not characters: é is one character and two bytes. Exactly 2097152 bytes
    // still pass.
    if (Buffer.byteLength(text) > maxOutputBytes) throw new Error(`Value exceeds the ${maxOutputBytes}-byte limit`);
    // Parsing gives a fresh value that shares no objects with the service's result; a Date in it
    // has become a string.
    return JSON.parse(text);
  } catch (error) {
    // The two errors thrown above land here as well, so an answer that is too large gets the same
    // prefix as one that cannot be serialized.
    const reason = messageOf(error);
    throw new Error(`vevavi.inspect output is not valid JSON: ${reason}`, { cause: error });
  }
}
