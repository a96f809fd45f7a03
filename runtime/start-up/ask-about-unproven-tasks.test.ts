/*
 * Takes a task whose outcome is unknown through migration and start-up, on a real SQLite file. The
 * tests differ in the run that the task belongs to: the user is asked in the conversation, a
 * running agent receives the answer as a tool result, or a damaged run leads to a warning and no
 * question.
 */
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { openSQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { WorkspaceMigrationService } from '../infrastructure/sqlite/migrations/workspace-migration-service.js';
import { createWorkspaceStore } from '../store/store.js';
import { toolCallMessages } from '../testing/agent-execution-fixture.js';
import { writeEarlierWorkspace } from '../testing/earlier-workspace.js';
import { askAboutUnprovenTasks } from './ask-about-unproven-tasks.js';

/** A workspace of an earlier release, in which the task "unproven" was under way when the application ended. */
function openUpgraded(changeBefore = '') {
  const folder = temporaryFolder();
  const path = join(folder, 'workspace.sqlite');
  writeEarlierWorkspace(path, { schemaVersion: 4, projectFolder: join(folder, 'Herons') });
  const database = openSQLiteConnection(path);
  onTestFinished(() => void database.close());
  // Must run before the migration, since the changes are written for the tables as the earlier
  // release left them.
  database.exec(changeBefore);
  new WorkspaceMigrationService({ database }).migrate();
  // Each call builds a new store on the same database, which stands for another launch. The first
  // one has already happened when openUpgraded returns.
  const start = () => {
    const store = createWorkspaceStore(database, { schemaReady: true, bootstrap: 'deferred', agentDataRoot: folder });
    store.bootstrapWorkspace();
    askAboutUnprovenTasks(store.services, folder, () => store.startProject('herons'));
    return store.services;
  };
  return { start, services: start(), database };
}

const lastWords = ({ conversationTimeline }: ReturnType<typeof openUpgraded>['services']) =>
  conversationTimeline.listText('talk').map(({ content }) => content);

it('come back as a question in their conversation, once', () => {
  const { services, start, database } = openUpgraded();
  const words = lastWords(services);
  expect(words.at(-1)).toContain('“unproven”');
  // A second start must add nothing to the conversation, so the item that led to the question has
  // to be settled by the first.
  expect(lastWords(start())).toEqual(words);
  const items = database.prepare("SELECT status FROM attention_items WHERE kind = 'durable_task_migration'");
  expect(items.pluck().all()).toEqual(['resolved']);
});

it('are answered for the agent, whose run can then go on', () => {
  const [call] = toolCallMessages('unproven');
  // The JSON goes into a SQL text between single quotes, so quotes inside it are doubled.
  const context = JSON.stringify({ messages: [call] }).replaceAll("'", "''");
  const { services } = openUpgraded(`
    UPDATE operation_runs SET status = 'running', runtime_kind = 'pi', context_json = '${context}' WHERE id = 'run';
    UPDATE workflow_scheduler_v2_bindings SET model_tool_name = 'vevavi_inspect'`);
  expect(services.agentRunReads.get('run')).toMatchObject({ status: 'queued' });
  // The answer follows the call at index 0, which leaves the agent's messages complete enough to
  // go on.
  expect(JSON.parse(services.agentRuns.getContext('run')!).messages[1].content).toMatchObject([
    { type: 'tool-result', output: { value: expect.stringContaining('It may have taken effect') } },
  ]);
});

it('do not keep the application from starting when their run is damaged', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The tool call here has neither an id nor a name.
  const { services } = openUpgraded(`
    UPDATE operation_runs SET status = 'running', runtime_kind = 'pi',
      context_json = '{"messages":[{"role":"assistant","content":[{"type":"tool-call"}]}]}' WHERE id = 'run'`);
  expect(warn).toHaveBeenCalled();
  expect(lastWords(services).join()).not.toContain('“unproven”');
});
