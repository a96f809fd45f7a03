/*
 * Takes a request to show a card's file through its checks: the ids must fit the active session,
 * the runtime must name a location for exactly that card, and a regular file must stand there.
 * Only then does the path reach the system. The session is compared again just before that,
 * because it can change during the two awaits in between.
 */
import { resolve } from 'node:path';
import type { ShellSystem } from '../../packages/desktop-shell/index.js';
import type { AssetGrantSession } from '../asset-access/asset-grant-session.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';
import { regularEntry } from './regular-entry.js';

export interface VevaviNodeFileRevealDependencies {
  getRuntime(): RuntimeLink | undefined;
  grants: AssetGrantSession;
  system: ShellSystem;
}

const maxNodeIdLength = 200;

/** Shows the file of a card in the system's file manager. */
export class VevaviNodeFileReveal {
  readonly #dependencies: VevaviNodeFileRevealDependencies;

  constructor(dependencies: VevaviNodeFileRevealDependencies) {
    this.#dependencies = dependencies;
  }

  /** False when there is nothing to look for. */
  async revealVevaviNodeFile(sessionId: unknown, nodeId: unknown): Promise<boolean> {
    const { getRuntime, grants, system } = this.#dependencies;
    const runtime = getRuntime();
    if (!runtime || typeof sessionId !== 'string' || typeof nodeId !== 'string') return false;
    // A missing runtime or an id that is no string gives false above; a string that is empty, over
    // 200 characters or of another session throws.
    if (sessionId !== grants.activeAssetGrantSessionId || nodeId === '' || nodeId.length > maxNodeIdLength) {
      throw new Error('Node file reveal input is invalid');
    }
    const location = await runtime.query({ type: 'vevavi.node.file.resolve', sessionId, nodeId });
    // The answer must repeat both ids, so that a location meant for another card is refused.
    const isAnswer =
      location.sessionId === sessionId &&
      location.nodeId === nodeId &&
      typeof location.vevaviId === 'string' &&
      location.vevaviId !== '' &&
      typeof location.runtimeLocator === 'string';
    if (!isAnswer) throw new Error('Node file reveal result is invalid');
    const path = resolve(location.runtimeLocator);
    if (!(await regularEntry(path, 'file'))) throw new Error('The current Node file is unavailable');
    if (sessionId !== grants.activeAssetGrantSessionId) throw new Error('Session changed while revealing the file');
    await system.revealPath(path);
    return true;
  }
}
