import type { AgentActivity, AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';

export interface AgentActivityEvent {
  /** The place in the sequence over all sessions. */
  sequence: number;
  /** The event before it in the same session; 0: there is none. */
  previousSequence: number;
  /** Counts the events of the run, from 1. */
  runSequence: number;
  eventId: string;
  sessionId: string;
  runId: string;
  activity: AgentActivity;
  createdAt: string;
}

export interface AgentActivityEventRepository {
  /** False when there is an event of this id, or no such run in this session. */
  append(event: {
    eventId: string;
    sessionId: string;
    runId: string;
    activityId: string;
    activityJson: string;
    createdAt: string;
  }): boolean;
  findByEventId(eventId: string): { event: AgentActivityEvent; activityJson: string } | undefined;
  /** The events of the conversation after the given sequence, the oldest first. */
  listSession(sessionId: string, afterSequence: number): AgentActivityEvent[];
  /** The runs whose detail is one of these, the longest unchanged first. */
  listRunsWithDetail(
    details: readonly string[],
  ): { runId: string; sessionId: string; status: AgentRunStatus; detail: string; updatedAt: string }[];
}
