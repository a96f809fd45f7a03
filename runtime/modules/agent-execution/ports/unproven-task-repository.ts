/** A tool call of an earlier release that was under way when the application ended. */
export interface UnprovenTask {
  attentionId: string;
  title: string;
  stepKind: string;
  agentRunId: string;
  sessionId: string;
  toolCallId: string;
  modelToolName: string;
  /** The input of the task as JSON. */
  inputJson: string;
}

/** Everything joins the caller's transaction. */
export interface UnprovenTaskRepository {
  /** The tasks that nobody has asked about yet, and whose conversation is still there. */
  listUnasked(): UnprovenTask[];
  noteQuestion(attentionId: string, question: { messageId: string; timestamp: string }): void;
}
