/*
 * Types the calls that a page makes to the desktop host, and the values that cross between them.
 * Requests answer with promises, while subscriptions take a listener and return a function at
 * once. Commands go through `invoke`, whose result carries success or failure as a value; much
 * else, such as choosing files or reading the library, has a call of its own. What a page gets
 * from one call is often the key to another: a folder selection yields an id for creating a
 * project, and an export token names the medium to save or copy.
 */
import type { AppLocale } from '../copy/locale.js';
import type { AppSnapshot } from './application.js';
import type { ArtifactFamilyDetail, ArtifactFamilyPage, MaterialLibraryPage } from './assets.js';
import type { AuthSnapshot } from './authentication.js';
import type { Market, Point } from './foundation.js';
import type { PageCommand, RuntimeCommand, RuntimeCommandCompleted } from './runtime-commands.js';
import type { RuntimeEvent, RuntimeFailure } from './runtime-messages.js';
import type { RuntimeQuery } from './runtime-queries.js';
import type { VevaviViewport } from './vevavi.js';
import type { WorkspaceCapabilities } from './workspace.js';

/**
 * Look at `ok` before anything else, as `data` and `failure` exist on one side each. `data` is
 * unknown: `RuntimeCommandAnswer` names the shape for a command, but nothing in the types ties the
 * two together, so the caller has to.
 */
export type DesktopInvokeResult = { ok: true; data: unknown } | { ok: false; failure: RuntimeFailure };

/**
 * One flat shape for every state. The types don't bind the optional members to a state, so a
 * reader must cope with `ready` without `availableVersion` or `error` without `failureCode`.
 */
export interface AppUpdateSnapshot {
  state: 'disabled' | 'idle' | 'checking' | 'downloading' | 'ready' | 'error';
  currentVersion: string;
  checkedAt?: string;
  availableVersion?: string;
  required?: boolean;
  downloadUrl?: string;
  userMessage?: string;
  failureCode?: 'check_failed' | 'download_failed';
}

/**
 * `canRetry` is in every snapshot, but the other permissions may be missing, and a missing one
 * must not be taken for a yes.
 */
export interface DesktopUpgradeSnapshot {
  phase: 'preparing' | 'backing_up' | 'migrating' | 'starting' | 'completed' | 'failed';
  canRetry: boolean;
  /**
   * `DesktopUpgradeFailureCode` is derived from this list, so a code added or removed here changes
   * that type as well.
   */
  failureCode?:
    | 'data_too_old'
    | 'data_too_new'
    | 'data_unavailable'
    | 'backup_failed'
    | 'runtime_start_failed'
    | 'migration_failed';
  /** What stands in the way of the data, for whoever helps the user. */
  failureReason?: string;
  canRestoreBackup?: boolean;
  /** Instead of restoring a backup, of which there is none: the projects are opened again from their folders. */
  startsAnew?: boolean;
  /** When the backup was made, if it is older than the data it would replace: what was done since is not in it. */
  backupMadeAt?: string;
  canOpenBackupDirectory?: boolean;
  /** The folder with the data that cannot be read. */
  dataFolder?: string;
}

/**
 * Names its own project, so `saveProjectCover` takes the record alone, while removing a cover
 * needs only the `projectId`.
 */
export interface ProjectCover {
  projectId: string;
  versionId: string;
  updatedAt: string;
  dataUrl: string;
}

export type DesktopLogLevel = 'debug' | 'info' | 'warn' | 'error';
export type SettingsTarget = 'music-package';
/**
 * The `?` on the member adds undefined to its type; `NonNullable` takes it off again, which leaves
 * the codes alone.
 */
export type DesktopUpgradeFailureCode = NonNullable<DesktopUpgradeSnapshot['failureCode']>;

export interface AppInfo {
  productName: string;
  version: string;
  buildNumber?: string;
  market: Market;
  locale: AppLocale;
}

export interface BugFeedbackInput {
  description: string;
  includeClientLogs: boolean;
  locale: AppLocale;
}

/**
 * The page hands back only `selectionId` to `createProject`, never a path. `displayPath` has no
 * place in that call.
 */
export interface ProjectFolderSelection {
  selectionId: string;
  folder: { name: string; displayPath: string };
}

export interface SkillIntakeImport {
  name: string;
  intakePath: string;
}

export interface InstalledMusicCategory {
  slug: string;
  label: string;
  trackCount: number;
}

export interface InstalledMusicTrack {
  id: string;
  title: string;
  category: string;
  durationSeconds: number;
  license: string;
  aiGenerated: boolean;
  previewUrl: string;
}

/**
 * Both sides have the two lists, and without the package their types allow only empty ones, so a
 * page can go through them without asking first. `version` can be read only after `installed` has
 * been found true.
 */
export type InstalledMusicPackageCatalog =
  | { installed: true; version: string; categories: InstalledMusicCategory[]; tracks: InstalledMusicTrack[] }
  | { installed: false; categories: []; tracks: [] };

/**
 * A browser's `File` has these members and fits as it is. Name and size don't identify a file: two
 * dropped from different folders can agree in both.
 */
export interface DroppedFile {
  readonly name: string;
  readonly size: number;
}

/**
 * Picked from the union by its `type`. If that text is changed in `RuntimeQuery` and not here,
 * this becomes `never` without an error on this line, and the errors appear where queries are
 * passed.
 */
export type ArtifactLibraryQuery = Extract<RuntimeQuery, { type: 'artifact.library.list' }>;
export type MaterialLibraryQuery = Extract<RuntimeQuery, { type: 'material.library.list' }>;

/**
 * Works on each member of a union by itself: a bootstrap command alone gives `AppSnapshot`, and a
 * union of it with others gives either answer, which the caller must then tell apart.
 */
export type RuntimeCommandAnswer<Command extends RuntimeCommand> = Command extends { type: 'bootstrap' }
  ? AppSnapshot
  : RuntimeCommandCompleted;

/** The `code` of the error when a file is asked for with a token that is used up or too old. A new snapshot has others. */
export const assetTokenOutdated = 'asset_token_outdated';

/**
 * Of these calls `invoke` alone resolves to a `DesktopInvokeResult`. Where a result type has no
 * room for a failure, as in `createProject`, one can reach the caller only as a rejected promise.
 */
export interface AmbrelDesktop {
  reportClientLog(entry: { level: DesktopLogLevel; event: string; details?: unknown }): void;
  trackTelemetryEvent(name: string, properties?: Record<string, unknown>): void;
  getAppInfo(): Promise<AppInfo>;
  getDesktopUpgradeSnapshot(): Promise<DesktopUpgradeSnapshot>;
  subscribeDesktopUpgrade(listener: (snapshot: DesktopUpgradeSnapshot) => void): () => void;
  retryDesktopUpgrade(): Promise<void>;
  restoreDesktopUpgradeBackup(): Promise<void>;
  openDesktopUpgradeBackupDirectory(): Promise<void>;
  openDesktopUpgradeLogs(): Promise<void>;
  quitDesktopUpgrade(): Promise<void>;
  getAppUpdateSnapshot(): Promise<AppUpdateSnapshot>;
  checkForAppUpdate(): Promise<AppUpdateSnapshot>;
  installAppUpdate(): Promise<void>;
  openAppUpdateDownload(): Promise<void>;
  submitBugFeedback(input: BugFeedbackInput): Promise<{ reportId: string }>;
  subscribeAppUpdate(listener: (snapshot: AppUpdateSnapshot) => void): () => void;
  getAuthSnapshot(): Promise<AuthSnapshot>;
  signIn(): Promise<AuthSnapshot>;
  signOut(): Promise<AuthSnapshot>;
  refreshAccount(): Promise<AuthSnapshot>;
  subscribeAuth(listener: (snapshot: AuthSnapshot) => void): () => void;
  openToolsPage(): Promise<void>;
  openCommunityPage(): Promise<void>;
  openMembershipPage(): Promise<void>;
  openSettings(target?: SettingsTarget): Promise<void>;
  subscribeSettingsTarget(listener: (target: SettingsTarget) => void): () => void;
  getMusicPackageCatalog(): Promise<InstalledMusicPackageCatalog>;
  invoke(command: PageCommand): Promise<DesktopInvokeResult>;
  persistVevaviViewport(sessionId: string, viewport: VevaviViewport): Promise<void>;
  listArtifactFamilies(query: ArtifactLibraryQuery): Promise<ArtifactFamilyPage>;
  getArtifactFamily(sessionId: string, familyId: string): Promise<ArtifactFamilyDetail>;
  getWorkspaceCapabilities(sessionId: string): Promise<WorkspaceCapabilities | null>;
  importSkillForIntake(sessionId: string, sourceKind: 'file' | 'folder'): Promise<SkillIntakeImport | null>;
  listMaterialLibrary(query: MaterialLibraryQuery): Promise<MaterialLibraryPage>;
  /**
   * Takes the same query type as `listMaterialLibrary`, so its `type` is `material.library.list`
   * here too; the method called is what tells them apart.
   */
  listProjectCoverCandidates(query: MaterialLibraryQuery): Promise<MaterialLibraryPage>;
  selectProjectFolder(): Promise<ProjectFolderSelection | null>;
  createProject(name: string, selectionId?: string): Promise<RuntimeCommandCompleted>;
  /**
   * Can't resolve to false, unlike `revealVevaviNodeFile`, whose boolean has to be looked at.
   */
  revealProjectFolder(projectId: string): Promise<true>;
  deleteProject(projectId: string, deleteWorkspaceDirectory?: boolean): Promise<RuntimeCommandCompleted>;
  /**
   * Null means that there is no completed command to read, so check for it before using the
   * result.
   */
  selectAssets(
    sessionId: string,
    sourceNodeIds: string[],
    destination: 'vevavi' | 'library',
    position?: Point,
  ): Promise<RuntimeCommandCompleted | null>;
  /** Tells how many files are still on their way to the library, first all of them. */
  subscribeAssetImport(listener: (fileCount: number) => void): () => void;
  /**
   * Here one argument says both where to and at which point, whereas `selectAssets` has
   * `destination` and `position` apart. A `Point` is told from the two words by being an object.
   */
  importDroppedAssets(
    sessionId: string,
    files: readonly DroppedFile[],
    place: Point | 'message' | 'library',
  ): Promise<RuntimeCommandCompleted | null>;
  importGeneratedImage(
    sessionId: string,
    name: string,
    dataUrl: string,
    sourceNodeIds: string[],
  ): Promise<RuntimeCommandCompleted | null>;
  exportVevavi(sessionId: string): Promise<boolean>;
  importVevavi(sessionId: string): Promise<RuntimeCommandCompleted | null>;
  createProjectCoverDataUrl(previewUrl: string): Promise<string>;
  loadProjectCovers(): Promise<Record<string, ProjectCover>>;
  saveProjectCover(record: ProjectCover): Promise<void>;
  removeProjectCover(projectId: string): Promise<void>;
  saveArtifact(exportToken: string, suggestedTitle?: string): Promise<boolean>;
  /** Each is a medium with its token, or the text on a card. */
  saveArtifacts(
    items: (({ exportToken: string } | { nodeId: string }) & { suggestedTitle?: string })[],
  ): Promise<number>;
  copyArtifactFile(exportToken: string): Promise<boolean>;
  revealVevaviNodeFile(sessionId: string, nodeId: string): Promise<boolean>;
  subscribe(listener: (event: RuntimeEvent) => void): () => void;
}
