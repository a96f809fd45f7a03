/*
 * Tests against a workspace database that an effect and its bookkeeping succeed together or leave
 * nothing behind, and that a repeated request gets the stored outcome. The first test damages one
 * condition while the effect is under way; the second repeats the request from inside invoke and
 * tampers with the records in between. Both use setUp, whose SQL function works on the same
 * connection as the runtime.
 */
import { expect, it, onTestFinished } from 'vitest';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { openToolRuntime, type ToolRuntimeFixtureOptions } from './tool-runtime-fixture.js';

/**
 * Takes a function because the options need to run SQL on a connection that does not exist until
 * setUp has made it.
 */
function setUp(options: (execute: (sql: string) => void) => ToolRuntimeFixtureOptions) {
  const { connection, dispose } = createWorkspaceDatabase();
  // Registered before the runtime opens, so the database is disposed of even if opening throws.
  onTestFinished(dispose);
  return {
    database: connection,
    ...openToolRuntime(
      connection,
      options((sql) => void connection.exec(sql)),
    ),
  };
}

it.each([
  ['item lease', 'UPDATE durable_task_items SET resource_keys_json = \'["canvas","a note"]\''],
  ['item lease', "UPDATE durable_task_items SET lease_token = 'other'"],
  ['active task', 'UPDATE durable_tasks SET cancel_requested = 1'],
  ['resources', "DELETE FROM durable_resource_leases WHERE resource_key = 'canvas'"],
  ['binding', "UPDATE agent_runs SET status = 'cancelled'"],
  ['binding', 'UPDATE durable_task_bindings SET agent_tool_call_id = NULL'],
  ['Note effect Receipt atomic completion failed', 'UPDATE tool_receipts SET revision = revision + 1'],
  ['Note effect Receipt atomic completion failed', "UPDATE tool_receipts SET approval_id = 'approval'"],
  [
    'Note effect Agent Tool Call projection atomic completion failed',
    "UPDATE agent_tool_calls SET status = 'cancelled'",
  ],
])('does not happen, or not at all, without its fence: %s', async (message, sabotage) => {
  const { add, run, notes, database } = setUp((execute) => ({
    at: (moment) => {
      if (moment === 'in the middle of the effect') execute(sabotage);
    },
  }));
  await add('task', 'test.note', 'a text');
  expect(await run('task')).toMatchObject({ status: 'failed', error: message, receipt: 'failed' });
  expect(notes()).toEqual([]);
  // The last row had set this call to cancelled, yet it reads running: the sabotage was rolled
  // back with the effect.
  expect(database.prepare('SELECT status, output_json FROM agent_tool_calls').raw().all()).toEqual([['running', null]]);
});

it('gives the same outcome when it is asked for again, and refuses what differs', async () => {
  const answers: unknown[] = [];
  const { add, run, notes } = setUp((execute) => ({
    adapters: {
      'test.note': {
        invoke: async ({ input }, { executeEffect }) => {
          // Makes the note; the requests below find its record.
          const outcome = await executeEffect(1, input);
          const ask = async (request = input) =>
            answers.push(await executeEffect(1, request).catch((error: Error) => error.message.replace(/\w{64}/, '…')));
          await ask();
          await ask('another text');
          execute('UPDATE tool_receipts SET result_json = \'{"value":1}\'');
          await ask();
          // The receipt is still wrong as well, but the result is checked against its hash first.
          execute("UPDATE test_notes SET record_json = json_set(record_json, '$.resultJson', '2')");
          await ask();
          execute("UPDATE test_notes SET record_json = json_set(record_json, '$.effectKey', 'other')");
          // Request and effectKey both differ now. The key is reported, because the identity is
          // compared before the request.
          await ask('another text');
          return outcome;
        },
      },
    },
  }));
  await add('task', 'test.note', 'a text');
  expect((await run('task')).output).toEqual({ noted: 'a text' });
  // Six requests in total have left a single note.
  expect(notes()).toHaveLength(1);
  expect(answers).toEqual([
    { value: { noted: 'a text' } },
    'Note effect … has a conflicting request',
    'Note effect … is missing an atomic completed Receipt',
    'Note effect … result is corrupted',
    'Note effect … has a conflicting effectKey',
  ]);
});
