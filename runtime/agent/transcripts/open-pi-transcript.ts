import { existsSync } from 'node:fs';
import { SessionManager } from '../../../packages/agent-loop/index.js';
import { agentUsesProjectWorkspace } from '../../../shared/agents/agent-definitions.js';
import type { WorkspaceCapabilities } from '../../../shared/contracts/workspace.js';
import { prepareSessionTranscript } from '../../modules/conversation/session-storage.js';
import type { Services } from '../../store/store-services.js';

/** What it takes to find, mend and fork the transcript of a conversation. */
export interface PiTranscriptContext extends WorkingDirectoryContext {
  services: WorkingDirectoryContext['services'] &
    Services<
      | 'sessionTranscripts'
      | 'sessionNavigation'
      | 'agentRuns'
      | 'agentRunUpdates'
      | 'agentApprovalService'
      | 'agentToolCallReads'
      | 'agentToolCallLifecycle'
      | 'conversationCopy'
      | 'unitOfWork'
    >;
  agentDataRoot: string;
}

export interface WorkingDirectoryContext {
  services: Services<'projectWorkspaceQueries' | 'sessionSettings'>;
  /** ← ProjectShellService */
  projectShell: { locations(sessionId: string): WorkspaceCapabilities['shell']['locations'] };
}

/** The folder in which the conversation's agent works. */
export function agentWorkingDirectory(sessionId: string, { services, projectShell }: WorkingDirectoryContext): string {
  const { folder } = services.projectWorkspaceQueries.get(sessionId);
  const usesProject = agentUsesProjectWorkspace(services.sessionSettings.getAgentDefinition(sessionId));
  if (usesProject && !folder) throw new Error('Project has no bound working directory');
  const locationId = usesProject ? folder?.id : 'session';
  const location = projectShell.locations(sessionId).find(({ id }) => id === locationId);
  if (!location) throw new Error('Agent working directory is unavailable');
  return location.displayPath;
}

export function openPiTranscript(
  sessionId: string,
  context: PiTranscriptContext,
  messageWhenMissing = 'Current conversation transcript is unavailable',
): SessionManager {
  const transcript = findPiTranscript(sessionId, context);
  if (!transcript) throw new Error(messageWhenMissing);
  return transcript;
}

/** Nothing when no agent has heard anything in the conversation yet. */
export function findPiTranscript(sessionId: string, context: PiTranscriptContext): SessionManager | undefined {
  const { services, agentDataRoot } = context;
  const location = prepareSessionTranscript(services.sessionTranscripts, agentDataRoot, sessionId);
  const { directory, transcriptPath } = location;
  return existsSync(transcriptPath) ? SessionManager.open(transcriptPath, directory) : undefined;
}
