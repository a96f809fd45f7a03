import type { ToolPolicy, ToolPolicyDecision, ToolPolicyInput } from './capability-package.js';
import type { ToolAdapterRoute } from './tool-adapter.js';

/** Receipts keep it. */
const policyVersion = 'ambrel.local-tool-policy.v2';

/**
 * Allows the tools that come with the application, exactly as they are: an adapter of the same name with other contents
 * has another digest.
 */
export class LocalToolPolicy implements ToolPolicy {
  readonly #adapters: readonly ToolAdapterRoute[];

  constructor(adapters: readonly ToolAdapterRoute[]) {
    this.#adapters = adapters;
  }

  evaluate({ adapter }: ToolPolicyInput): ToolPolicyDecision {
    const isKnown = this.#adapters.some(
      ({ id, version, digest }) => id === adapter.id && version === adapter.version && digest === adapter.digest,
    );
    if (isKnown) return { decision: 'allow', policyVersion };
    return {
      decision: 'deny',
      policyVersion,
      reason: `Tool Adapter ${adapter.id}@${adapter.version} is not one of the local tools`,
    };
  }
}
