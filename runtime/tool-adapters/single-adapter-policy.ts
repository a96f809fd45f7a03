/*
 * Decides whether a planned tool call may go ahead, allowing it for one adapter route and denying
 * it otherwise. A subclass names the capability and the refusal text, and judges the manifest in
 * admits, which is asked only after capability and route have matched.
 */
import type { ToolPolicy, ToolPolicyDecision, ToolPolicyInput } from '../tool-runtime/capability-package.js';
import type { ToolAdapterRoute } from '../tool-runtime/tool-adapter.js';
import type { ToolManifest } from '../tool-runtime/tool-effects.js';

/** Allows one adapter what it plans for its own capability, and nobody else anything. */
export abstract class SingleAdapterPolicy implements ToolPolicy {
  abstract readonly version: string;
  protected abstract readonly capability: string;
  /** What the policy says to everything else. */
  protected abstract readonly refusal: string;
  readonly #route: ToolAdapterRoute;

  constructor(route: ToolAdapterRoute) {
    this.#route = route;
  }

  protected abstract admits(manifest: ToolManifest): boolean;

  evaluate({ spec, adapter, manifest }: ToolPolicyInput): ToolPolicyDecision {
    const { id, version, digest } = this.#route;
    // All three must agree: an adapter with the same id and version but another digest is denied.
    const isRoute = adapter.id === id && adapter.version === version && adapter.digest === digest;
    if (spec.capability === this.capability && isRoute && this.admits(manifest)) {
      return { decision: 'allow', policyVersion: this.version };
    }
    return { decision: 'deny', policyVersion: this.version, reason: this.refusal };
  }
}
