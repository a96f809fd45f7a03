import type { ToolJson } from '../kernel/tool-json.js';

/** One thing that a tool announces to do, before it does anything. */
export type ToolEffect = { ordinal: number } & (
  | { type: 'asset.read'; handles: string[]; dataClass: 'internal' | 'confidential' }
  | { type: 'asset.catalog.mutate'; scope: 'personal'; operations: string[] }
  /** The ids are those of canvases. */
  | { type: 'vevavi.read' | 'vevavi.mutate'; sessionIds: string[] }
  | { type: 'artifact.write'; kinds: string[]; count?: number }
  | { type: 'filesystem.read' | 'filesystem.write'; scopes: string[]; managedOnly: boolean }
  | { type: 'process.spawn'; classes: string[]; access: 'read_only' | 'may_write' }
  | { type: 'browser.control'; origins: string[]; actions: string[] }
  | { type: 'credential.use'; slots: string[] }
  | { type: 'network.call'; methods: string[]; destinations: string[] }
  | { type: 'external.upload'; destinations: string[]; dataClasses: string[] }
  | { type: 'external.mutate'; destinations: string[]; operation: string }
  | { type: 'external.charge'; currency: 'power'; upperBound: number }
);
export type ToolEffectType = ToolEffect['type'];

/** What must be passed before the effects may happen. */
export type ToolGate = 'user.approval' | 'artifact.integrity' | 'artifact.verification' | 'provider.idempotency';

/** A tool's plan for one input. Frozen in the receipt; every later attempt must plan the same. */
export type ToolManifest = {
  schema: 'ambrel.tool-effects.v1';
  capability: string;
  specVersion: number;
  /** Held exclusively while the tool runs. */
  resourceKeys: string[];
  effects: ToolEffect[];
  /** What keeps a repeated call from having its effect twice. */
  idempotency: 'read_only' | 'effect_key' | 'adapter_key' | 'none';
  /** What may be done with a call that was interrupted: run it again, leave it to a person, or ask what became of it. */
  recovery: 'replay' | 'manual' | 'reconcile';
  cancellation: 'cooperative' | 'best_effort';
  requiredGates: ToolGate[];
};

/** What a tool or an effect gives. */
export type ToolOutcome = { value: ToolJson };

/** One planned effect that is to happen now, with everything that identifies it and proves the right to it. */
export interface ToolEffectExecution {
  capability: string;
  specVersion: number;
  adapterDigest: string;
  effect: ToolEffect;
  request: ToolJson;
  inputHash: string;
  manifestHash: string;
  /** A key that is the same on every attempt, like `effectId`. */
  effectKey: string;
  effectId: string;
  durableTaskId: string;
  itemId: string;
  attempt: number;
  leaseToken: string;
  receiptId: string;
  /** The revision at the moment of the call. */
  receiptRevision: number;
  sessionId: string;
  vevaviId?: string;
  signal: AbortSignal;
  /** Where somebody follows what a program prints. */
  onOutput?(output: string): void;
}

/** Makes effects of one type happen. */
export interface ToolEffectHandler {
  type: ToolEffectType;
  /** May be absent only on the sole handler of its type. */
  supports?(execution: ToolEffectExecution): boolean;
  execute(execution: ToolEffectExecution): ToolOutcome | Promise<ToolOutcome>;
}
