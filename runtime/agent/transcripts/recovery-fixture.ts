/*
 * Builds a wired store with one managed project and one run of kernel `pi`, writes the given
 * messages into that session's transcript, and hands back what a recovery test works with. A test
 * may store tool calls with `remember`, lets the recovery work on `run` and `context`, and then
 * looks at `branch` and `recoveryPaths`. It must be called while a test runs, since the spy on
 * `console.warn` is taken off when that test finishes.
 */
import { onTestFinished, vi } from 'vitest';
import { type AgentMessage, SessionManager } from '../../../packages/agent-loop/index.js';
import type { DurableAgentMessage } from '../../modules/agent-execution/domain/durable-agent-context.js';
import { resolvePiSessionTranscript } from '../../modules/conversation/session-storage.js';
import { openWiredServices } from '../../store/wired-services-fixture.js';
import { messagesIn } from './checkpoint-interrupted-pi-tool-result.js';

/** For tests: a run that was cut off, with what is left of it in the database and in its transcript. */
export function openInterruptedRun({ messages = [] }: { messages?: AgentMessage[] } = {}) {
  const { services, folder, database } = openWiredServices();
  const { workspaceCreation, agentRunCreation, agentRuns, sessionTranscripts, projectWorkspaceQueries } = services;
  const { sessionId } = workspaceCreation.createManagedProject('Project');
  const project = projectWorkspaceQueries.get(sessionId).folder!;
  const locations = [
    { id: 'session', label: 'Session', kind: 'session' as const, displayPath: folder },
    { id: project.id, label: 'Project', kind: 'project' as const, displayPath: project.path },
  ];
  const context = { services, agentDataRoot: folder, projectShell: { locations: () => locations } };
  const runId = agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  const { transcriptPath, directory } = resolvePiSessionTranscript(sessionTranscripts, folder, sessionId);
  // Opens the same path anew on each call, so `branch` finds what the recovery has appended
  // through a session manager of its own, and does not depend on the state of `transcript`.
  const open = () => SessionManager.open(transcriptPath, directory);
  const transcript = open();
  for (const message of messages) transcript.appendMessage(message);
  // Placed after the messages are appended, so that `recoveryPaths` starts empty whatever the
  // setup has logged.
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  return {
    services,
    database,
    context,
    sessionId,
    runId,
    run: { sessionId, runId },
    transcript,
    transcriptPath,
    folder,
    /** What the model reads from now on. */
    branch: () => messagesIn(open().activeBranch()).map(({ message }) => message),
    // The given messages become the whole stored context: a second call drops those of the first,
    // so pass them all together.
    remember: (...stored: DurableAgentMessage[]) =>
      agentRuns.replaceContext(runId, JSON.stringify({ messages: stored }), new Date().toISOString()),
    /** Why the log says that it has mended something. */
    recoveryPaths: () => warn.mock.calls.map(([, details]) => (details as { recoveryPath?: string }).recoveryPath),
  };
}
