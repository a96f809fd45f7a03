/*
 * Drives the slash command handler against the services of a recovery fixture, with a mock in
 * place of the run executor. Each test opens its own conversation and enters command texts through
 * `enter`. It then reads the last message, the stored records or the calls of the mock. A command
 * that only answers shows up in the messages, while one with a task shows up as a call that
 * carries its prompt.
 */
import { expect, it, vi } from 'vitest';
import type { RuntimeCommandOf } from '../../../shared/contracts/runtime-commands.js';
import { loadCredentials, toProviderStatus } from '../../gateway/load-credentials.js';
import { openInterruptedRun } from '../transcripts/recovery-fixture.js';
import { answer, question } from '../transcripts/transcript-fixture.js';
import type { ExecutePiRun } from './execute-pi-run.js';
import { createHandlePiSessionCommand } from './handle-pi-session-command.js';

/** A conversation with something in it, on a canvas of its own, and a gateway with two models. */
function openConversation() {
  const {
    context: transcripts,
    services,
    database,
    sessionId,
    runId,
  } = openInterruptedRun({
    messages: [question('Hello'), answer('Hello to you')],
  });
  // An unfinished run of kernel `pi` would make `/fork` refuse, so the fixture's run is completed
  // before any command is entered.
  services.agentRunUpdates.update(runId, { status: 'completed' });
  services.sessionSettings.prepareTitle(sessionId, 'Hello');
  const credentials = loadCredentials({});
  const providers = toProviderStatus(credentials);
  // The answers below spell out these ids and labels, and `/model` accepts nothing outside this
  // list.
  providers.tovin.models = [
    { id: 'deepseek-v4-flash', label: 'DeepSeek' },
    { id: 'hy3', label: 'HY3' },
  ];
  const executePiRun = vi.fn<ExecutePiRun>(async () => 'run');
  const handle = createHandlePiSessionCommand({
    services,
    transcripts,
    offer: { credentials, providers },
    executePiRun,
  });
  const { vevaviId } = services.sessions.findNavigationRecord(sessionId)!;
  return {
    services,
    database,
    sessionId,
    executePiRun,
    runId,
    // `more` is spread last, so a test can add fields such as `workspaceContext` to the command.
    enter: (command: string, from = sessionId, more: Partial<RuntimeCommandOf<'agent.command'>> = {}) =>
      handle({ type: 'agent.command', sessionId: from, command, ...more }),
    conversations: () => services.sessionNavigation.listForVevavi(vevaviId),
    said: (id = sessionId) => services.activeSessionQueries.read(id).messages.at(-1)?.content,
  };
}

it('answers in the conversation', async () => {
  const { enter, said, services, sessionId } = openConversation();
  // The command name is recognised in capitals too.
  await enter('/HELP');
  expect(said()).toMatch(/^Conversation commands:/);
  await enter('/sessions');
  expect(said()).toMatch(/^Conversations on this Vevavi:\n1\. .* \(current\)\n/);
  await enter('/models');
  expect(said()).toBe(
    'Current model: DeepSeek\nAvailable models:\n- DeepSeek (deepseek-v4-flash)\n- HY3 (hy3)\n\nEnter /model MODEL_ID to switch models.',
  );
  await enter('/model hy3');
  expect(said()).toBe('Switched to HY3.');
  expect(services.sessions.findNavigationRecord(sessionId)).toMatchObject({ modelId: 'hy3' });
  // An unknown model is thrown as an error and not answered in the conversation. Its details list
  // the models that would have been accepted.
  await expect(enter('/model gpt')).rejects.toMatchObject({
    code: 'conversation_model_not_found',
    details: { models: '- DeepSeek (deepseek-v4-flash)\n- HY3 (hy3)' },
  });
  await expect(enter('/dance')).rejects.toThrow('Unsupported conversation command');
});

it('leads only to conversations with the same agent, which hears what the user looks at', async () => {
  const { enter, said, executePiRun, sessionId, services } = openConversation();
  const { vevaviId } = services.sessions.findNavigationRecord(sessionId)!;
  const title = 'About materials';
  // This conversation is on the same Vevavi and differs in its agent, so only the agent can keep
  // it out of the list.
  const ofLibrary = services.sessionCreation.create({
    vevaviId,
    title,
    options: { agentDefinitionId: 'material-library-agent', agentDefinitionVersion: '1.1.0' },
  });
  await enter('/sessions');
  expect(said()).not.toContain(title);
  // Two conversations exist, but the sender's own list has one entry, so the number 2 points at
  // nothing.
  await expect(enter('/resume 2')).rejects.toMatchObject({ code: 'conversation_not_found' });
  await enter('/sessions', ofLibrary);
  expect(said(ofLibrary)).toContain(`1. ${title} (current)`);

  const workspaceContext = { type: 'material_library' } as never;
  await enter('/new Find the soft ones', ofLibrary, { workspaceContext });
  expect(executePiRun.mock.lastCall).toMatchObject([{ prompt: 'Find the soft ones', workspaceContext }]);
});

it('begins, takes up and forks conversations, with a task if there is one', async () => {
  const { enter, said, conversations, executePiRun, sessionId, services, runId, database } = openConversation();
  await enter('/clear Draw a cat');
  // The listing puts the first conversation at index 0 and the one made by `/clear` at index 1,
  // which is why `/resume 1` leads back to the first.
  const [, fresh] = conversations();
  expect(executePiRun.mock.lastCall).toMatchObject([{ sessionId: fresh!.id, prompt: 'Draw a cat' }]);
  await enter('/resume 1 Draw a dog', fresh!.id);
  expect(executePiRun.mock.lastCall).toMatchObject([{ sessionId, prompt: 'Draw a dog' }]);

  await enter('/fork');
  // The count stays at the two runs started above, because a fork without a task starts none.
  expect(executePiRun).toHaveBeenCalledTimes(2);
  const fork = conversations().at(-1)!;
  expect(fork).toMatchObject({ forkedFromSessionId: sessionId, title: 'Branch · Hello' });
  // The notice is written into the fork and not into the conversation it came from.
  expect(said(fork.id)).toBe('Created a new conversation from “Hello”.');

  const atWork = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  await expect(enter('/fork')).rejects.toMatchObject({ code: 'conversation_task_active' });
  // The status is set directly in the database, to show that a run waiting for approval blocks a
  // fork just as the newly created one does.
  database.prepare("UPDATE agent_runs SET status = 'waiting_approval' WHERE id = ?").run(atWork);
  await expect(enter('/fork')).rejects.toMatchObject({ code: 'conversation_task_active' });
  // The earlier run is still completed, so it is the second run that stood in the way.
  expect(services.agentRuns.getStatus(runId)).toBe('completed');
});
