/*
 * Opens the durable tools on a given database and folder, makes one call and sends itself SIGKILL
 * at the chosen moment, so no finally block or exit handler can tidy up. The moments are hooked in
 * by replacing service methods before the call starts. If the chosen moment is not reached, the
 * call simply runs to its end.
 */
import { openSQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { callDurableTool, type DurableToolsOptions, openDurableTools } from './durable-tools-fixture.js';

/** For tests: a runtime that carries out one call of a tool, and is killed at the given moment. */
const [databasePath = '', folder = '', moment, call = '', environment = '{}'] = process.argv.slice(2);

const at = (reached: string) => {
  if (reached === moment) process.kill(process.pid, 'SIGKILL');
};
const options: DurableToolsOptions = {
  environment: JSON.parse(environment),
  onVevaviDocumentDelta: () => at('after the change'),
};
const runtime = openDurableTools(openSQLiteConnection(databasePath), folder, options);
const { toolEffectGuards: guards, toolEffectLedger: ledger, projectArtifactDeliveryService: copies } = runtime.services;
const { requireRunningReceipt } = guards;
guards.requireRunningReceipt = (...check) => {
  at('before the change');
  return requireRunningReceipt.apply(guards, check);
};
const { completeReceipt } = ledger;
ledger.completeReceipt = (completion) => {
  at('in the middle of the change');
  return completeReceipt.call(ledger, completion);
};
const { syncGeneratedArtifactsToProject } = copies;
copies.syncGeneratedArtifactsToProject = (...files) => {
  // Strikes before the copying starts, so the project folder lacks these files.
  at('after the change');
  return syncGeneratedArtifactsToProject.apply(copies, files);
};
await callDurableTool(runtime, JSON.parse(call));
