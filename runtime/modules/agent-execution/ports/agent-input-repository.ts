/** What a user adds while a run is at work. */
export interface AgentInput {
  id: string;
  runId: string;
  sessionId: string;
  /** The text as the agent reads it. */
  content: string;
  /** `injected`: the agent has taken it. */
  status: 'queued' | 'injected';
  createdAt: string;
  injectedAt?: string;
}

/** Everything joins the caller's transaction. */
export interface AgentInputRepository {
  insert(input: Omit<AgentInput, 'status' | 'injectedAt'>): void;
  hasQueued(runId: string): boolean;
  /** False when the run has no such queued input. */
  markInjected(runId: string, inputId: string, injectedAt: string): boolean;
  /** The oldest first. */
  listQueued(runId: string): AgentInput[];
  /** Lists all inputs, also those that the agent has taken. */
  listAll(runId: string): AgentInput[];
  /** False unless all of them were queued. */
  markManyInjected(runId: string, inputIds: readonly string[], injectedAt: string): boolean;
}
