/** What somebody tells the makers of the application about a problem. */
export interface FeedbackReport {
  description: string;
  includeClientLogs: boolean;
}

export type FeedbackStatus = 'idle' | 'submitting' | 'success' | 'error';

export const blankReport: FeedbackReport = { description: '', includeClientLogs: true };

/** The host takes no shorter description. */
const shortestDescription = 2;

export const isDescription = (text: string): boolean => [...text.trim()].length >= shortestDescription;
