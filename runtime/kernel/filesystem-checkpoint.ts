/**
 * The exceptional boundary for a change of both the database and files: the caller chooses the one point at which the
 * database commits. Undoing the files is the caller's task; it keeps a journal of them.
 */
export interface FilesystemCheckpoint {
  /** Commits at the end unless the operation has; a failure after the commit rolls nothing back. */
  run<T>(operation: (transaction: { commit(): void }) => T): T;
}
