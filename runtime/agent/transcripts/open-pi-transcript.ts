/*
 * Finds the transcript file of a conversation and opens it as a SessionManager. Both functions
 * take the same path through findPiTranscript and differ only in how they treat a missing file.
 */
import { existsSync } from 'node:fs';
import { SessionManager } from '../../../packages/agent-loop/index.js';
import { prepareSessionTranscript } from '../../modules/conversation/session-storage.js';
import type { Services } from '../../store/store-services.js';

/** What it takes to find, mend and fork the transcript of a conversation. */
export interface PiTranscriptContext {
  services: Services<
    | 'sessionTranscripts'
    | 'sessionNavigation'
    | 'sessionSettings'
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

/**
 * For callers that cannot go on without a transcript, such as those that add a result to it.
 */
export function openPiTranscript(sessionId: string, context: PiTranscriptContext): SessionManager {
  const transcript = findPiTranscript(sessionId, context);
  if (!transcript) throw new Error('Current conversation transcript is unavailable');
  return transcript;
}

/** Nothing when no agent has heard anything in the conversation yet. */
export function findPiTranscript(sessionId: string, context: PiTranscriptContext): SessionManager | undefined {
  const { services, agentDataRoot } = context;
  const location = prepareSessionTranscript(services.sessionTranscripts, agentDataRoot, sessionId);
  const { directory, transcriptPath } = location;
  // The file is looked for first, so a conversation without one gives undefined and SessionManager
  // is not asked to open it.
  return existsSync(transcriptPath) ? SessionManager.open(transcriptPath, directory) : undefined;
}
