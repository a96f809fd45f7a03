import { checkpointInterruptedPiToolResult } from '../agent/transcripts/checkpoint-interrupted-pi-tool-result.js';
import { findPiTranscript } from '../agent/transcripts/open-pi-transcript.js';
import { reconcileSessionTranscriptFile } from '../modules/conversation/session-storage.js';
import type { StoreServices } from '../store/store-services.js';

/**
 * Asks once after an upgrade. Whoever answers speaks to an agent that knows what the question is about. Its memory lies in the
 * folder of the project, so that `startProjectOf` is called with each conversation before.
 */
export function askAboutUnprovenTasks(
  services: StoreServices,
  agentDataRoot: string,
  startProjectOf: (sessionId: string) => void,
): void {
  const transcripts = { services, agentDataRoot };
  services.unprovenTaskQuestions.askUsers((task, result) => {
    const { sessionId, agentRunId: runId, toolCallId, modelToolName: toolName, inputJson } = task;
    startProjectOf(sessionId);
    if (!findPiTranscript(sessionId, transcripts)) return;
    const toolInput: unknown = JSON.parse(inputJson);
    const call = { sessionId, runId, toolCallId, toolName, toolInput };
    checkpointInterruptedPiToolResult({ ...call, result, isError: true, repairBranch: true }, transcripts);
    reconcileSessionTranscriptFile(services.sessionTranscripts, agentDataRoot, sessionId);
  });
}
