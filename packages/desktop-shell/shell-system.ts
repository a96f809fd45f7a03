export interface ShellSystem {
  /** Opens a file or folder with the program that the user has chosen for it. Gives the system's words when that fails. */
  openPath(path: string): Promise<string | undefined>;
  /** Opens a web page in the user's browser. */
  openUrl(url: string): Promise<void>;
  /** Shows a file or folder in the file manager. */
  revealPath(path: string): Promise<void>;
  moveToTrash(path: string): Promise<void>;
}
