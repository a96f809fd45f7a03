/** The id by which live updates and the transcript tell of the same answer. */
export const assistantActivityId = (timestamp: number): string => `assistant:${timestamp}`;
export const toolActivityId = (toolCallId: string): string => `tool:${toolCallId}`;

/** Messages count milliseconds, entries hold texts, and a damaged one may hold anything. */
export function activityTime(value: unknown, fallback: string): string {
  if (typeof value !== 'number' && typeof value !== 'string') return fallback;
  const date = new Date(value);
  return Number.isNaN(date.getTime()) ? fallback : date.toISOString();
}
