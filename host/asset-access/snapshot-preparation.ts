/*
 * Queues snapshots and deltas, finds the cards in them and has their files replaced by grants. A
 * workspace first settles which session is in front, and its nodes are then prepared under the
 * generation that results. A document delta has no session of its own and uses the one that
 * earlier entries of the queue left behind. Without a session, cards are only stripped.
 */
import type { ActiveWorkspaceSnapshot, AppSnapshot, AppSnapshotDelta } from '../../shared/contracts/application.js';
import type { VevaviNode } from '../../shared/contracts/vevavi.js';
import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import { stripVevaviNodeCapabilityFields } from './asset-capability-fields.js';
import type { AssetGrantSession } from './asset-grant-session.js';
import type { AssetItemPreparation } from './asset-item-preparation.js';

type ActiveWorkspace = Pick<ActiveWorkspaceSnapshot, 'activeSession' | 'activeVevavi'>;

interface ShownNodes {
  nodes: readonly VevaviNode[];
  trash: readonly VevaviNode[];
}

/**
 * Every snapshot and delta passes here before a page gets it. A snapshot also says which session is in front, so they
 * are prepared strictly in the order in which the runtime sent them.
 */
export class SnapshotPreparation {
  readonly #items: AssetItemPreparation;
  readonly #grants: AssetGrantSession;
  /**
   * The end of the queue. It never rejects, as failures are swallowed before they are stored here.
   */
  #last: Promise<unknown> = Promise.resolve();

  constructor(dependencies: { items: AssetItemPreparation; grants: AssetGrantSession }) {
    this.#items = dependencies.items;
    this.#grants = dependencies.grants;
  }

  /** Changes the snapshot itself and gives it back. */
  prepareSnapshot(snapshot: AppSnapshot): Promise<AppSnapshot> {
    return this.#afterTheLast(async () => {
      await this.#prepareActiveWorkspaceForRenderer(snapshot);
      return snapshot;
    });
  }

  prepareSnapshotDelta(delta: AppSnapshotDelta): Promise<AppSnapshotDelta> {
    return this.#afterTheLast(async () => {
      await this.#prepareSnapshotDeltaNow(delta);
      return delta;
    });
  }

  /**
   * Work that itself waited for another call of this method would never end, since that call waits
   * for the work.
   */
  #afterTheLast<Result>(prepare: () => Promise<Result>): Promise<Result> {
    const prepared = this.#last.then(prepare);
    // Whoever asked hears of a failure; the next one goes on.
    this.#last = prepared.catch(() => {});
    return prepared;
  }

  async #prepareSnapshotDeltaNow(delta: AppSnapshotDelta): Promise<void> {
    switch (delta.domain) {
      case 'workspace.active':
        return this.#prepareActiveWorkspaceForRenderer(delta.value);
      case 'workspace.active.delta': {
        const [change] = delta.value.changes;
        // A replacement brings a whole workspace, so it can change the session in front as well.
        return change.type === 'replace' ? this.#prepareActiveWorkspaceForRenderer(change.value) : undefined;
      }
      case 'vevavi.document':
        // Read when the delta's turn comes, not when it arrived, so a snapshot queued before it
        // has already set the session.
        return this.#prepareNodes(changedNodes(delta.value), this.#grants.activeAssetGrantSessionId);
    }
  }

  async #prepareActiveWorkspaceForRenderer({ activeSession, activeVevavi }: ActiveWorkspace): Promise<void> {
    // A session without an `activeVevavi` counts as none, and its grants are given up.
    const sessionId = activeVevavi && activeSession?.id;
    // This has to come before the nodes, which take the generation that is current when their
    // preparation starts.
    if (sessionId) this.#grants.rotateAssetGrantGeneration(sessionId);
    else this.#grants.deactivateAssetGrantSession();
    if (activeVevavi) await this.#prepareNodes(activeVevavi, sessionId);
  }

  async #prepareNodes({ nodes, trash = [] }: ShownNodes, sessionId: string | undefined): Promise<void> {
    if (!sessionId) {
      // Nobody may see these files now, and paths never leave the host.
      for (const node of [...nodes, ...trash]) stripVevaviNodeCapabilityFields(node);
      return;
    }
    // The generation is fixed for the whole run, so a change of session during the queries can be
    // noticed. Nodes and trash share the cache.
    const run = { sessionId, generation: this.#grants.assetGrantGeneration, cache: new Map() };
    await Promise.all([
      this.#items.prepareVevaviNodesForRenderer(nodes, { ...run, previewOnly: false }),
      this.#items.prepareVevaviNodesForRenderer(trash, { ...run, previewOnly: true }),
    ]);
  }
}

/**
 * Collects the nodes themselves, not copies, so preparing them changes the delta. A removal adds
 * nothing: with one removed node, one upsert and a replacement of one node and one trashed node,
 * the result is two nodes and one in the trash.
 */
function changedNodes({ changes }: VevaviDocumentDelta): ShownNodes {
  const nodes: VevaviNode[] = [];
  const trash: VevaviNode[] = [];
  for (const change of changes) {
    if (!('type' in change)) continue;
    if (change.type === 'node.upsert') nodes.push(change.node);
    if (change.type !== 'document.replaced') continue;
    nodes.push(...change.nodes);
    trash.push(...change.trash);
  }
  return { nodes, trash };
}
