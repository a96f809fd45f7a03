import { requiredLabel } from './required-label.js';

export interface ResourceDescriptor {
  readonly owner: string;
  readonly resourceKey: string;
}

interface OwnedResource extends ResourceDescriptor {
  dispose(): void | Promise<void>;
  /** Disposed, or released by its owner. */
  gone: boolean;
}

/** Long-lived things of a scope, such as timers and workers, in the order in which they came. */
export class OwnedResources {
  readonly #resources = new Set<OwnedResource>();

  /** Gives the release operation, for an owner that has cleaned up by itself. */
  add({ owner, resourceKey }: ResourceDescriptor, dispose: () => void | Promise<void>): () => void {
    const resource: OwnedResource = {
      owner: requiredLabel('Resource owner', owner),
      resourceKey: requiredLabel('Resource key', resourceKey),
      dispose,
      gone: false,
    };
    this.#resources.add(resource);
    return () => {
      resource.gone = true;
      this.#resources.delete(resource);
    };
  }

  /**
   * Newest first, since later ones may use earlier ones; one after the other. Gives the failures: none of them keeps the
   * remaining resources from being disposed.
   */
  async disposeAll(): Promise<unknown[]> {
    const failures: unknown[] = [];
    const newestFirst = [...this.#resources].reverse();
    this.#resources.clear();
    for (const resource of newestFirst) {
      // An owner may release its resource while we wait for another.
      if (resource.gone) continue;
      resource.gone = true;
      try {
        await resource.dispose();
      } catch (error) {
        failures.push(error);
      }
    }
    return failures;
  }

  list(): readonly ResourceDescriptor[] {
    return Object.freeze([...this.#resources].map(({ owner, resourceKey }) => Object.freeze({ owner, resourceKey })));
  }
}
