/** The condition on a run or tool call that can still go on. */
export const isActive = "status IN ('queued', 'running', 'waiting_approval')";
