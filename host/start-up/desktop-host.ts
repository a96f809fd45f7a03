/*
 * Describes the one object that the parts of the host pass around. The read-only members are there
 * from the beginning; the optional ones are filled in during the start, so code that runs early
 * must cope with their absence. Functions such as `fileTransfers` and `answerSchemes` take the
 * whole host and read `runtime` and `layout` from it when they need them, not before.
 */
import type { DesktopShell } from '../../packages/desktop-shell/index.js';
import type { AuthBroker } from '../account/auth-broker.js';
import type { AppUpdates } from '../bridge/register-desktop-lifecycle-ipc.js';
import type { PageAccess } from '../bridge/trusted-channels.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import type { DesktopLogger } from '../diagnostics/desktop-logger.js';
import type { DesktopPaths } from '../distribution/desktop-paths.js';
import type { DistributionConfig } from '../distribution/distribution-config.js';
import type { CopiesUnderWay } from '../import-export/copies-under-way.js';
import type { HtmlRenderBroker } from '../previews/html-render-broker.js';
import type { ProjectFolderSelectionRegistry } from '../projects/project-folder-selection-registry.js';
import type { AgentRuntimeClient } from '../runtime-link/agent-runtime-client.js';
import type { DesktopWindowManager } from '../windows/desktop-window-manager.js';
import type { AccountFollowUp } from './account-follow-up.js';
import type { AssetAccess } from './asset-access.js';
import type { DesktopHostShutdown } from './desktop-host-shutdown.js';
import type { DesktopUpgradePublisher } from './desktop-upgrade-publisher.js';

export interface AppUpdater extends AppUpdates {
  startAutomaticChecks(): void;
  dispose(): void;
}

export interface Telemetry {
  track(name: string, properties?: Record<string, unknown>): boolean;
  dispose(): void;
}

/** What there is once in each process of the host. */
export interface DesktopHost {
  readonly shell: DesktopShell;
  readonly environment: NodeJS.ProcessEnv;
  /**
   * From here an unpackaged application finds its `assets` folder, two levels up.
   */
  readonly compiledHostDirectory: string;
  readonly distribution: DistributionConfig;
  readonly paths: DesktopPaths;
  /** Marks what this start writes into the log and elsewhere. */
  readonly applicationSessionId: string;
  readonly startedAt: number;
  readonly log: DesktopLogger;
  readonly windows: DesktopWindowManager;
  /** The way of the pages to the host. */
  readonly pageAccess: PageAccess;
  readonly assets: AssetAccess;
  readonly htmlRenderBroker: HtmlRenderBroker;
  readonly folderSelections: ProjectFolderSelectionRegistry;
  readonly upgrade: DesktopUpgradePublisher;
  /**
   * Remembers which account's models were asked for, so a second instance would ask again.
   */
  readonly accounts: AccountFollowUp;
  /**
   * A quit can wait for a copy only if the transfer and the shutdown hold this same object.
   */
  readonly copies: CopiesUnderWay;
  readonly shutdown: DesktopHostShutdown;

  /** What comes one by one while the application gets ready. */
  layout?: DesktopStorageLayout;
  /**
   * May still be missing when the application ends; the shutdown then has no tokens to wait for.
   */
  authBroker?: AuthBroker;
  runtime?: AgentRuntimeClient;
  telemetry?: Telemetry;
  /** Stays absent where the platform cannot replace the application. */
  updater?: AppUpdater;
}
