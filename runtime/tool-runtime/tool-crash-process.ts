import { openSQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { openToolRuntime } from './tool-runtime-fixture.js';

/** For tests: a runtime that runs every open task, one after the other, and is killed at the given moment. */
const [databasePath = '', file = '', moment] = process.argv.slice(2);

const database = openSQLiteConnection(databasePath);
const { port, run } = openToolRuntime(database, {
  file,
  at: (reached) => {
    if (reached === moment) process.kill(process.pid, 'SIGKILL');
  },
});
port.expireLeases();
process.send?.('started');
for (const id of port.listSingleToolBoundRunIds(['queued', 'running'])) await run(id);
database.close();
process.disconnect?.();
