import type { ToolJson } from '../kernel/tool-json.js';
import type { ToolEffectType, ToolManifest, ToolOutcome } from './tool-effects.js';
import type { ToolWorkingPhase } from './tool-receipt.js';

/** A JSON schema of an object. */
export type ObjectSchema = { type: 'object'; [member: string]: ToolJson };

/**
 * Names a capability, and tells what it takes and gives. No model reads the description and the schema here: it gets those of
 * the tool in `runtime/agent/tools` that calls the capability.
 */
export type ToolSpec = {
  capability: string;
  specVersion: number;
  category: 'asset' | 'vevavi' | 'document' | 'image' | 'system';
  model: { name: string; description: string; inputSchema: ObjectSchema };
  outputSchema: ObjectSchema;
};

export interface ToolDefinition {
  spec: ToolSpec;
  /** Throws on a bad input. A normalised input gives itself, like an output. */
  normalizeInput(input: unknown): ToolJson;
  normalizeOutput(output: unknown): ToolJson;
}

export interface ToolAdapterContext {
  capability: string;
  specVersion: number;
  sessionId: string;
  vevaviId?: string;
  /** Normalised. */
  input: ToolJson;
}

export interface ToolInvocation {
  capability: string;
  sessionId: string;
  vevaviId?: string;
  input: ToolJson;
  signal: AbortSignal;
}

export interface ToolInvocationControl {
  reportProgress(percent: number, text: string): Promise<void>;
  /** Notes in the receipt how far the work has come, before it goes on. */
  checkpoint(phase: ToolWorkingPhase, text: string): Promise<void>;
  /** Makes the planned effect of this ordinal happen. */
  executeEffect(ordinal: number, request: ToolJson): Promise<ToolOutcome>;
}

/** One way to carry out capabilities. */
export interface ToolAdapter {
  id: string;
  version: string;
  /** The digest of everything that its results depend on. Receipts keep it. */
  digest: string;
  /** What it may plan at most. */
  effectEnvelope: readonly ToolEffectType[];
  offers: readonly { capability: string; specVersions: readonly number[] }[];
  /** The highest available one is taken; 0 when absent. */
  priority?: number;
  availability(context: ToolAdapterContext): { available: boolean; reason?: string };
  /** Depends on the context alone: it is asked before the task is claimed, and again afterwards. */
  plan(context: ToolAdapterContext): ToolManifest;
  invoke(invocation: ToolInvocation, control: ToolInvocationControl): Promise<ToolOutcome>;
  /** Goes on with a call that an earlier attempt has brought past `running`. */
  reconcile?(invocation: ToolInvocation, control: ToolInvocationControl): Promise<ToolOutcome>;
  isRetryable?(error: unknown): boolean;
}

export type ToolAdapterRoute = Pick<ToolAdapter, 'id' | 'version' | 'digest'>;
