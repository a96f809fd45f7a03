import type { ShellDialogs } from '../../packages/desktop-shell/index.js';
import type { WindowAccess } from '../windows/desktop-window-manager.js';
import type { AssetGrantSession } from './asset-grant-session.js';
import type { RuntimeLink } from './runtime-link.js';

/** What every action needs that opens a dialog of the system and then asks the runtime. */
export interface NativeActionDependencies {
  getRuntime(): RuntimeLink | undefined;
  windows: WindowAccess;
  dialogs: ShellDialogs;
  grants: AssetGrantSession;
}
