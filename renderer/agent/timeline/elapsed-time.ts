/*
 * Turns times and costs into text in the reader's locale. A start and an end, or the present for a
 * running step, become seconds, which the formatters put into a translated phrase chosen by size.
 * Costs go their own way through `powerAmount`, whose number the delta text wraps.
 */
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { translate } from '../../app/locale/translate.js';

/** Seconds count up to an hour; after that nobody needs them. */
export function formatElapsed(seconds: number, locale: AppLocale): string {
  const whole = Math.max(0, Math.floor(seconds));
  // 3725 gives 1, 2 and 5, shown as hours and minutes without the 5; 3600 gives 1, 0 and 0, and
  // names hours alone.
  const [hours, minutes, rest] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60];
  if (hours) {
    return minutes
      ? translate(locale, 'agent.elapsed.hoursMinutes', { hours, minutes })
      : translate(locale, 'agent.elapsed.hours', { count: hours });
  }
  if (!minutes) return translate(locale, 'agent.elapsed.seconds', { count: rest });
  return rest
    ? translate(locale, 'agent.elapsed.minutesSeconds', { minutes, seconds: rest })
    : translate(locale, 'agent.elapsed.minutes', { count: minutes });
}

/** Steps may be quick, but none takes no time at all. */
export function formatStepElapsed(seconds: number, locale: AppLocale): string {
  if (seconds >= 1) return formatElapsed(seconds, locale);
  // 0.02 rounds to 0 and is raised to 1; 0.97 rounds to 10 and is held at 9, so a full second is
  // left to `formatElapsed`.
  const tenths = Math.max(1, Math.min(9, Math.round(seconds * 10)));
  const value = (tenths / 10).toLocaleString(locale, { minimumFractionDigits: 1 });
  return translate(locale, 'agent.elapsed.tenths', { value });
}

export function secondsBetween(start: string, end: string | number): number {
  const milliseconds = (typeof end === 'number' ? end : Date.parse(end)) - Date.parse(start);
  // An unreadable date counts as 0, as does an end before its start.
  return Number.isNaN(milliseconds) ? 0 : Math.max(0, milliseconds / 1000);
}

export function activityElapsedSeconds(activity: AgentActivity, now: number): number {
  const { status, createdAt, updatedAt } = activity;
  return secondsBetween(createdAt, status === 'running' ? now : updatedAt);
}

/** What something cost, as it leaves the account. */
export function powerDeltaText(amount: number, locale: AppLocale): string {
  return translate(locale, 'agent.power.delta', { amount: powerAmount(amount, locale) });
}

export function powerAmount(amount: number, locale: AppLocale): string {
  return amount.toLocaleString(locale, { maximumFractionDigits: 2 });
}
