import type { UserFolder } from './system/user-environment.js';

export type { UserFolder } from './system/user-environment.js';

export interface ProcessGone {
  reason: string;
  exitCode?: number;
}

export interface ApplicationFolders {
  profile: string; // of the browser; one running instance at a time
  session: string; // the browser keeps both in the profile
  crashDumps: string;
  logs: string;
  cache: string;
}

export interface ApplicationEvents {
  activate: []; // macOS only
  'all-windows-closed': [];
  'quit-for-update': []; // where the platform has an update framework
}

export interface ShellApplication {
  readonly packaged: boolean;
  readonly version: string;
  readonly applicationRoot: string;
  readonly resourcesRoot: string;
  readonly executablePath: string;
  setName(name: string): void;
  setProcessTitle(title: string): void;
  /**
   * Sets the icon, on Linux also that of the lists of windows, where menus then offer the application if `launcher`
   * tells the command that starts it. Needs the name.
   */
  setDockIcon(path: string, launcher?: readonly string[]): void;
  /** Call it before `whenReady`. */
  setFolders(folders: ApplicationFolders): void;
  /**
   * False: another instance runs and was told. When its listener answers false, it is about to end, and this one waits to
   * take its place. Needs the name and the folders.
   */
  acquireSingleInstance(onSecondInstance: () => unknown): Promise<boolean>;
  /**
   * Lets crash dumps of the browser's processes be written into the folder for them; nothing is uploaded. Call it
   * before `whenReady`.
   */
  startCrashDumps(options: { productName: string; extra: Record<string, string> }): void;
  /**
   * Starts the browser. Rejects with words for the user when there is none, or no display, or no writable profile; what shows
   * later, such as a missing sandbox, is the first window's error.
   */
  whenReady(): Promise<void>;
  isReady(): boolean;
  userFolder(name: UserFolder): string;
  systemLanguages(): string[];
  on(event: keyof ApplicationEvents, listener: () => void): () => void;
  /** `false` holds this quit back. */
  onBeforeQuit(listener: () => boolean): () => void;
  /** The browser ended by itself; its windows close, and none opens any more. */
  onChildGone(listener: (details: ProcessGone) => void): () => void;
  quit(): void;
  /** Ends the application without asking `onBeforeQuit`. */
  exit(code: number): void;
  /** A new process starts once this one has ended. */
  relaunch(): void;
}
