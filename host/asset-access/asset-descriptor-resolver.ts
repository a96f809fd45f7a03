import type { AssetAccessDescriptor, AssetRef } from '../../shared/contracts/assets.js';
import type { ArtifactAccessQuestion } from '../../shared/contracts/runtime-queries.js';
import type { AssetAccessClaim } from './asset-access-grant-registry.js';
import type { AssetGrantSession } from './asset-grant-session.js';
import { GatheredQuestions } from './gathered-questions.js';
import { type RuntimeLink, startedRuntime } from './runtime-link.js';

/** Asks the runtime which file holds a version. It has the last word about who may use the file, at every use. */
export class AssetDescriptorResolver {
  readonly #dependencies: { getRuntime(): RuntimeLink | undefined; grants: AssetGrantSession };
  /** A canvas has thousands of files: to ask for each alone takes longer than to find it. */
  readonly #questions = new GatheredQuestions((questions: readonly ArtifactAccessQuestion[]) =>
    startedRuntime(this.#dependencies.getRuntime()).queryForSnapshotPreparation({
      type: 'artifact.access.resolveMany',
      questions,
    }),
  );

  constructor(dependencies: { getRuntime(): RuntimeLink | undefined; grants: AssetGrantSession }) {
    this.#dependencies = dependencies;
  }

  async resolveAssetDescriptor(sessionId: string, itemId: string, assetRef: AssetRef): Promise<AssetAccessDescriptor> {
    const runtime = startedRuntime(this.#dependencies.getRuntime());
    const { versionId } = assetRef;
    const check = (descriptor: AssetAccessDescriptor) =>
      assertExactAssetDescriptor(descriptor, { sessionId, itemId, assetRef });
    const question = { sessionId, itemId, assetRef };
    try {
      const descriptor = await this.#questions.ask(question);
      if (descriptor) return check(descriptor);
      // Alone, it fails with the reason.
      return check(await runtime.queryForSnapshotPreparation({ type: 'artifact.access.resolve', ...question }));
    } catch (error) {
      // The library names its files by their version.
      if (itemId !== versionId) throw error;
      const libraryQuery = { type: 'material.library.access.resolve', sessionId, versionId } as const;
      return check(await runtime.queryForSnapshotPreparation(libraryQuery));
    }
  }

  /** The file that a grant stands for, in the session that is in front now. */
  resolveClaimDescriptor({ target }: AssetAccessClaim): Promise<AssetAccessDescriptor> {
    const { itemId, assetId, versionId } = target;
    const { sessionId } = this.#dependencies.grants.activeGrantAudience();
    return this.resolveAssetDescriptor(sessionId, itemId, { assetId, versionId, shape: 'file' });
  }
}

function assertExactAssetDescriptor(
  descriptor: AssetAccessDescriptor,
  { sessionId, itemId, assetRef }: Pick<AssetAccessDescriptor, 'sessionId' | 'itemId' | 'assetRef'>,
): AssetAccessDescriptor {
  const { assetId, versionId, shape } = descriptor.assetRef;
  const isExact =
    descriptor.sessionId === sessionId &&
    descriptor.itemId === itemId &&
    assetId === assetRef.assetId &&
    versionId === assetRef.versionId &&
    shape === assetRef.shape &&
    shape === 'file';
  if (!isExact) throw new Error('Asset access descriptor does not match the request identity');
  return descriptor;
}
