/*
 * Completes a tool package with what depends on the workspace. Each tool yields a definition and a
 * binding, in the same order, and the binding closes over the copy, the environment and the lookup
 * for canvas ids. Switches are read once, while binding, so a later change of the environment has
 * no effect; a tool without a switch is on.
 */
import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import type { DurableTool } from '../tool-adapters/durable-tool.js';
import { type BoundToolDescriptor, BoundToolDurableTaskExecutionError } from '../tool-runtime/bound-tool.js';
import type { HostCapabilityPackage } from '../tool-runtime/capability-package.js';

/** Some tools with everything that they need, before they know the workspace in which they run. */
export interface DurableToolPackage extends Omit<HostCapabilityPackage, 'version' | 'definitions' | 'bindings'> {
  tools: readonly DurableTool[];
}

export interface ToolBindingParts {
  resolveVevaviId(sessionOrVevaviId: string): string;
  copy: ConversationCopy;
  /** Holds the switches of single tools. */
  environment: Readonly<Record<string, string | undefined>>;
}

export function bindToolPackage({ tools, ...unbound }: DurableToolPackage, parts: ToolBindingParts) {
  return {
    ...unbound,
    version: '1',
    definitions: tools.map(({ definition }) => definition),
    bindings: tools.map((tool) => bindTool(tool, parts)),
  } satisfies HostCapabilityPackage;
}

function bindTool(tool: DurableTool, { resolveVevaviId, copy, environment }: ToolBindingParts): BoundToolDescriptor {
  const { definition, itemId, stepKind, recoveryDetailKey } = tool;
  const { capability, specVersion, model } = definition.spec;
  return {
    capability,
    itemId,
    modelToolName: model.name,
    specVersion,
    stepKind,
    recoveryDetailKey,
    enabled: tool.isEnabled?.(environment) ?? true,
    normalizeInput: tool.normalizeCall ?? definition.normalizeInput,
    // The copy is put in here, so callers pass only session, input and identity, and the titles
    // follow the language of the workspace.
    createSpec: (sessionId, input, identity) => tool.createSpec(sessionId, input, copy, identity),
    durableTaskId: tool.taskId,
    // Only tools on the canvas get a `vevaviId`. It is looked up from the session at each decoding
    // and is not taken from the stored input.
    decodeTaskInput(persisted) {
      const decoded = tool.decodeInput(persisted);
      return tool.isOnCanvas ? { ...decoded, vevaviId: resolveVevaviId(decoded.sessionId) } : decoded;
    },
    executionError: tool.executionError ?? ((...failure) => new BoundToolDurableTaskExecutionError(...failure)),
  };
}
