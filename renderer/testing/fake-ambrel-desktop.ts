/*
 * Stands in for the desktop host. The bridge it builds has one function for each default answer; a
 * call is recorded first and then handed to the answer in force at that moment. Tests replace
 * answers with `answer` or `answerCommand`, and send events with the push methods. The workspace
 * and the account are remembered when pushed, so later reads agree with what listeners were told.
 * App updates and upgrades are only passed on, and reading them gives the default until it is
 * replaced.
 */
import type { AppSnapshot } from '../../shared/contracts/application.js';
import type { AuthSnapshot } from '../../shared/contracts/authentication.js';
import type {
  AmbrelDesktop,
  AppUpdateSnapshot,
  DesktopInvokeResult,
  DesktopUpgradeSnapshot,
  SettingsTarget,
} from '../../shared/contracts/desktop.js';
import type { RuntimeCommand } from '../../shared/contracts/runtime-commands.js';
import {
  isRuntimeFailure,
  type RuntimeEvent,
  runtimeCommandCompleted,
} from '../../shared/contracts/runtime-messages.js';
import { sampleSnapshot } from './sample-snapshot.js';

/**
 * Being a set, it holds a function once even if that is subscribed twice, and the first
 * unsubscribe then removes it.
 */
class Listeners<Value> {
  private readonly all = new Set<(value: Value) => void>();

  /**
   * An arrow function in a field keeps its `this`, as the answers below pass `subscribe` on
   * without its object.
   */
  readonly subscribe = (listener: (value: Value) => void): (() => void) => {
    this.all.add(listener);
    return () => void this.all.delete(listener);
  };

  tell(value: Value): void {
    // Goes through a copy, so a listener that subscribes another while being told does not
    // lengthen the round. One removed during the round is still told this last time.
    for (const listener of [...this.all]) listener(value);
  }
}

/**
 * Also what `signIn` answers, whichever account the fake was started with.
 */
export const sampleAuth: AuthSnapshot = {
  status: 'signed_in',
  account: {
    id: 'account-1',
    market: 'global',
    email: 'lin@example.com',
    powerBalanceAmount: 1280,
    powerTotalAmount: 2000,
  },
};

/** A bridge for unit tests, browser tests and development: records calls, plays answers and events. */
export class FakeAmbrelDesktop {
  /**
   * In the order of the calls, and including those whose answer throws or never comes, since the
   * entry is made before the answer runs.
   */
  readonly calls: { method: keyof AmbrelDesktop; arguments: unknown[] }[] = [];
  readonly commands: RuntimeCommand[] = [];
  readonly bridge: AmbrelDesktop;
  private readonly commandAnswers = new Map<string, (command: RuntimeCommand) => unknown>();
  private readonly events = new Listeners<RuntimeEvent>();
  private readonly auth = new Listeners<AuthSnapshot>();
  private readonly appUpdates = new Listeners<AppUpdateSnapshot>();
  private readonly upgrades = new Listeners<DesktopUpgradeSnapshot>();
  private readonly settingsTargets = new Listeners<SettingsTarget>();
  private readonly assetImports = new Listeners<number>();
  private readonly answers: AmbrelDesktop;
  private snapshot: AppSnapshot;
  private authSnapshot: AuthSnapshot;

  constructor(start: { snapshot?: AppSnapshot; auth?: AuthSnapshot } = {}) {
    this.snapshot = start.snapshot ?? sampleSnapshot();
    this.authSnapshot = start.auth ?? sampleAuth;
    // Has to come before the bridge, which takes its method names from here. The listeners exist
    // by then, because fields are set up before the constructor's body runs.
    this.answers = this.firstAnswers();
    this.bridge = Object.fromEntries(
      Object.keys(this.answers).map((name) => {
        const method = name as keyof AmbrelDesktop;
        const call = (...parameters: unknown[]) => {
          this.calls.push({ method, arguments: parameters });
          // Looked up at each call and not bound once, so an answer replaced while the page is
          // open counts from the next call on.
          return (this.answers[method] as (...parameters: unknown[]) => unknown)(...parameters);
        };
        return [name, call];
      }),
    ) as unknown as AmbrelDesktop;
  }

  /** Makes it the bridge of this page. Answers how to take it away again. */
  install(): () => void {
    window.ambrelDesktop = this.bridge;
    return () => {
      // If another fake has been installed since, that one stays.
      if (window.ambrelDesktop === this.bridge) delete window.ambrelDesktop;
    };
  }

  answer<Method extends keyof AmbrelDesktop>(method: Method, answer: AmbrelDesktop[Method]): void {
    this.answers[method] = answer;
  }

  /** What it throws is answered as the runtime answers a failure, when it is a `RuntimeFailure`. */
  answerCommand(type: RuntimeCommand['type'], answer: (command: RuntimeCommand) => unknown): void {
    this.commandAnswers.set(type, answer);
  }

  push(event: RuntimeEvent): void {
    // Stored before anyone is told, so a listener that asks for `bootstrap` at once gets the new
    // snapshot.
    if (event.type === 'snapshot.changed') this.snapshot = event.snapshot;
    this.events.tell(event);
  }

  pushAuth(snapshot: AuthSnapshot): void {
    this.authSnapshot = snapshot;
    this.auth.tell(snapshot);
  }

  /**
   * Not remembered: getAppUpdateSnapshot goes on answering idle. For a window that is still to
   * open, use `answer` instead.
   */
  pushAppUpdate(snapshot: AppUpdateSnapshot): void {
    this.appUpdates.tell(snapshot);
  }

  /**
   * Reaches only those listening now. The first read still says “preparing”, unless `answer` has
   * changed it.
   */
  pushUpgrade(snapshot: DesktopUpgradeSnapshot): void {
    this.upgrades.tell(snapshot);
  }

  pushSettingsTarget(target: SettingsTarget): void {
    this.settingsTargets.tell(target);
  }

  pushAssetImport(fileCount: number): void {
    this.assetImports.tell(fileCount);
  }

  /**
   * Without an answer of its own a command succeeds: `bootstrap` with the current snapshot, any
   * other with its plain completion.
   */
  private async runCommand(command: RuntimeCommand): Promise<DesktopInvokeResult> {
    this.commands.push(command);
    const answer = this.commandAnswers.get(command.type);
    if (!answer) {
      return { ok: true, data: command.type === 'bootstrap' ? this.snapshot : runtimeCommandCompleted(command.type) };
    }
    try {
      // The `await` inside the `try` matters: a rejected promise is then caught just like an
      // answer that throws at once.
      return { ok: true, data: await answer(command) };
    } catch (failure) {
      if (isRuntimeFailure(failure)) return { ok: false, failure };
      // Any other error rejects the call, so a mistake in a test's own answer is not passed off as
      // a failure of the runtime.
      throw failure;
    }
  }

  /** What the host of a signed-in user answers who cancels every dialog. */
  private firstAnswers(): AmbrelDesktop {
    const done = async () => {};
    // Null stands for a dialog closed without a choice.
    const cancelled = async () => null;
    const noMaterials = async ({ sessionId }: { sessionId: string }) => ({
      sessionId,
      scopes: [],
      sort: 'recent' as const,
      cursor: 0,
      limit: 40,
      collections: [],
      items: [],
    });
    const appUpdate: AppUpdateSnapshot = { state: 'idle', currentVersion: '1.3.0' };
    return {
      reportClientLog: () => {},
      trackTelemetryEvent: () => {},
      getAppInfo: async () => ({ productName: 'Ambrel Vevavi', version: '1.3.0', market: 'global', locale: 'en-US' }),
      getDesktopUpgradeSnapshot: async () => ({ phase: 'preparing', canRetry: false }),
      subscribeDesktopUpgrade: this.upgrades.subscribe,
      retryDesktopUpgrade: done,
      restoreDesktopUpgradeBackup: done,
      openDesktopUpgradeBackupDirectory: done,
      openDesktopUpgradeLogs: done,
      quitDesktopUpgrade: done,
      getAppUpdateSnapshot: async () => appUpdate,
      checkForAppUpdate: async () => appUpdate,
      installAppUpdate: done,
      openAppUpdateDownload: done,
      submitBugFeedback: async () => ({ reportId: 'report-1' }),
      subscribeAppUpdate: this.appUpdates.subscribe,
      getAuthSnapshot: async () => this.authSnapshot,
      signIn: async () => this.moveAuth(sampleAuth),
      signOut: async () => this.moveAuth({ status: 'signed_out', signOutReason: 'user_initiated' }),
      refreshAccount: async () => this.authSnapshot,
      subscribeAuth: this.auth.subscribe,
      openToolsPage: done,
      openCommunityPage: done,
      openMembershipPage: done,
      openSettings: done,
      subscribeAssetImport: this.assetImports.subscribe,
      subscribeSettingsTarget: this.settingsTargets.subscribe,
      getMusicPackageCatalog: async () => ({ installed: false, categories: [], tracks: [] }),
      invoke: (command) => this.runCommand(command),
      persistVevaviViewport: done,
      listArtifactFamilies: async () => ({ cursor: 0, limit: 40, totalFamilies: 0, families: [] }),
      getArtifactFamily: async (_sessionId, familyId) => {
        // An empty default would not do for a single family, so the error names the method that
        // the test has to answer.
        throw new Error(`No artifact family ${familyId}: answer getArtifactFamily`);
      },
      getWorkspaceCapabilities: cancelled,
      importSkillForIntake: cancelled,
      listMaterialLibrary: noMaterials,
      listProjectCoverCandidates: noMaterials,
      selectProjectFolder: cancelled,
      createProject: async () => runtimeCommandCompleted('project.create', { projectId: 'project-new' }),
      revealProjectFolder: async () => true,
      deleteProject: async (projectId) => runtimeCommandCompleted('project.delete', { projectId }),
      selectAssets: cancelled,
      importDroppedAssets: cancelled,
      importGeneratedImage: cancelled,
      exportVevavi: async () => false,
      importVevavi: cancelled,
      createProjectCoverDataUrl: async (previewUrl) => previewUrl,
      loadProjectCovers: async () => ({}),
      saveProjectCover: done,
      removeProjectCover: done,
      saveArtifact: async () => true,
      saveArtifacts: async (items) => items.length,
      copyArtifactFile: async () => true,
      revealVevaviNodeFile: async () => true,
      subscribe: this.events.subscribe,
    };
  }

  /**
   * Listeners are told before the caller of `signIn` or `signOut` has its answer.
   */
  private moveAuth(snapshot: AuthSnapshot): AuthSnapshot {
    this.pushAuth(snapshot);
    return snapshot;
  }
}
