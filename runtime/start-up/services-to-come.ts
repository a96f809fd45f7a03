import type { SessionMusicPackage } from '../agent/tools/session-music-package.js';
import { standIn } from '../store/store-context.js';

/**
 * What is built on the workspace and is not there yet. Whoever builds one of them takes it out here, with its type, and
 * composes it in the entry.
 */
export const servicesToCome = {
  musicPackageForSession: () => standIn<SessionMusicPackage>('SessionMusicPackage'),
};
