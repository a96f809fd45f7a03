/*
 * Fills an empty canvas with the pictures that the application carries as single files. The paths
 * are looked up first, and a canvas qualifies only if none is missing. Seeding then registers each
 * file as an asset, puts a card around it, links the cards and sets the view. Pictures, paths and
 * the new node ids share one order, and the links depend on it.
 */
import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import { inspectRuntimeAssetFile } from '../../project-folder/asset-file-guards.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { VevaviDocumentIdentityService } from '../vevavi/application/vevavi-document-identity-service.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { SeededVevavi } from './seeded-vevavies.js';

export interface SampleVevaviSeederDependencies {
  assetFabric: Pick<AssetFabricGateway, 'ingestAsset'>;
  identity: Pick<VevaviDocumentIdentityService, 'insertNode' | 'insertEdge'>;
  documents: Pick<VevaviDocumentRepository, 'writeView'>;
  copy: WorkspaceCopy;
  createId: () => string;
}

/** Whether all pictures of the canvas are there. */
export function findSeededPictures(
  root: string | undefined,
  { folders, pictures }: SeededVevavi,
): string[] | undefined {
  if (root === undefined) return undefined;
  // The first folder that has the file wins, separately for each picture, so one canvas may draw
  // on several folders.
  const paths = pictures.map(({ file }) => folders.map((folder) => join(root, folder, file)).find(existsSync));
  // One missing picture rules out the whole canvas. A canvas without pictures gives an empty list,
  // not undefined.
  return paths.every((path) => path !== undefined) ? paths : undefined;
}

/**
 * Puts single pictures onto an empty canvas. They stay where they are, and nobody can undo them. Joins the caller's
 * transaction.
 */
export class SampleVevaviSeeder {
  readonly #deps: SampleVevaviSeederDependencies;

  constructor(deps: SampleVevaviSeederDependencies) {
    this.#deps = deps;
  }

  seedVevavi(
    { vevaviId, sessionId }: { vevaviId: string; sessionId: string },
    { key, pictures, relations, viewport }: SeededVevavi,
    paths: readonly string[],
  ): void {
    const { identity, documents, copy, createId } = this.#deps;
    const label = copy('sample.vevaviBadge');
    const nodeIds = pictures.map(({ title, description, x, y, width, height }, index) => {
      const id = createId();
      // Numbers start at 1, so the first picture of 'product-scenes' gets the item id
      // sample-product-scenes-1.
      const item = this.#listPicture(sessionId, key, index + 1, paths[index]!);
      identity.insertNode({
        vevaviId,
        id,
        // The photo from which the scenes were made.
        kind: key === 'product-scenes' && index === 0 ? 'source' : 'artifact',
        x,
        y,
        data: {
          eyebrow: label,
          badge: label,
          title,
          description,
          contentKind: 'image',
          width,
          height,
          items: [item],
        },
      });
      return id;
    });
    // Relations name pictures by position: [0, 2] links the first card to the third. All nodes
    // must therefore be inserted before the first edge.
    for (const [source, target] of relations) identity.insertEdge(vevaviId, nodeIds[source]!, nodeIds[target]!);
    documents.writeView(vevaviId, { background: 'dots', viewport });
  }

  #listPicture(sessionId: string, key: string, number: number, localPath: string) {
    const { size, contentHash } = inspectRuntimeAssetFile(localPath);
    const name = basename(localPath);
    // The ingest key comes from canvas and position, not from the content. The replica points to
    // the original file, which must stay in place for the card to show it.
    const assetRef = this.#deps.assetFabric.ingestAsset(sessionId, {
      ingestKey: `sample-${key}:${number}`,
      name,
      kind: 'image',
      shape: 'file',
      contentDigest: contentHash,
      totalBytes: size,
      integrityStatus: 'unverified',
      replica: { connectorId: `sample.${key}`, runtimeLocator: localPath },
      metadata: { sample: key },
    });
    return { id: `sample-${key}-${number}`, name, kind: 'image' as const, localPath, size, contentHash, assetRef };
  }
}
