import { stableToolId } from '../kernel/tool-json.js';
import type { ToolEffectExecution, ToolEffectHandler, ToolOutcome } from './tool-effects.js';

/** Leads each effect to the one handler that is made for it. */
export class ToolEffectBroker {
  readonly #handlers: ToolEffectHandler[] = [];

  constructor(handlers: readonly ToolEffectHandler[] = []) {
    for (const handler of handlers) this.register(handler);
  }

  register(handler: ToolEffectHandler): this {
    if (this.#handlers.includes(handler)) throw new Error(`Tool effect broker already registered ${handler.type}`);
    this.#handlers.push(handler);
    return this;
  }

  async execute(request: Omit<ToolEffectExecution, 'effectId'>): Promise<ToolOutcome> {
    const { type, ordinal } = request.effect;
    // Does not depend on the attempt, so that a handler finds what an earlier one has done.
    const effectId = stableToolId('ambrel.tool-effect-instance.v1', [request.receiptId, ordinal]);
    const execution: ToolEffectExecution = { ...request, effectId };
    const handlers = this.#handlers.filter((handler) => handler.type === type);
    const candidates = handlers.filter((handler) =>
      handler.supports ? handler.supports(execution) : handlers.length === 1,
    );
    if (candidates.length > 1) throw new Error(`Tool effect broker route for ${type} is ambiguous`);
    const handler = candidates[0];
    if (!handler) throw new Error(`Tool effect broker does not support ${type}`);
    execution.signal.throwIfAborted();
    return handler.execute(execution);
  }
}
