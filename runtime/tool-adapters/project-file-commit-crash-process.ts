import { openSQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { openProjectFileCommits } from './project-file-commit-fixture.js';

/** For tests: a runtime that is killed when the receipt of its task would enter the given phase. */
const [databasePath = '', folder = '', taskId = '', phase] = process.argv.slice(2);

const { run } = openProjectFileCommits(openSQLiteConnection(databasePath), folder, (transition) => {
  if (transition.phase === phase) process.kill(process.pid, 'SIGKILL');
});
await run(taskId);
