import type { ShellWindow } from './shell-window.js';

export interface FileFilter {
  name: string;
  extensions: readonly string[]; // without the dot; '*' for all files
}

export interface OpenDialogOptions {
  owner?: ShellWindow;
  title: string;
  choose: 'file' | 'files' | 'folder';
  createFolder?: boolean; // the dialog of Linux desktops always offers it
  buttonLabel?: string; // not on Linux
  defaultPath?: string;
  /** The name under which the dialog finds the folder again from which the user has last chosen. */
  placeName?: string;
  filters?: readonly FileFilter[];
}

export interface SaveDialogOptions {
  owner?: ShellWindow;
  title: string;
  defaultPath: string;
  filters?: readonly FileFilter[];
}

export interface ShellDialogs {
  /** An empty list when the user cancels, or has another dialog of that window open. */
  open(options: OpenDialogOptions): Promise<string[]>;
  /** `undefined` in the same cases. An existing file was confirmed. */
  save(options: SaveDialogOptions): Promise<string | undefined>;
  showError(title: string, message: string): Promise<void>;
}
