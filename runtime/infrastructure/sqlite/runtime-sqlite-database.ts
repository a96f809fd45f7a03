import { openSQLiteConnection, type SQLiteConnection, type SQLiteOpenOptions } from './connection.js';

/** Owns the one connection of the Agent Runtime, from its start to its shutdown. */
export class RuntimeSQLiteDatabase {
  readonly connection: SQLiteConnection;

  constructor(databasePath: string, options?: SQLiteOpenOptions) {
    this.connection = openSQLiteConnection(databasePath, options);
  }

  /** A second call does nothing. */
  close(): void {
    this.connection.close();
  }
}
