import type { AppLocale } from '../../../shared/copy/locale.js';
import { translate } from '../locale/translate.js';

/** `time` is ISO-8601 text, `now` epoch milliseconds. */
export function formatRelativeTime(time: string, locale: AppLocale, now: number = Date.now()): string {
  const then = Date.parse(time);
  if (Number.isNaN(then)) return '';
  const minutes = Math.floor(Math.max(0, now - then) / 60_000);
  if (minutes < 1) return translate(locale, 'time.justNow');
  if (minutes < 60) return translate(locale, 'time.minutesAgo', { count: minutes });
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return translate(locale, 'time.hoursAgo', { count: hours });
  const days = Math.floor(hours / 24);
  if (days < 30) return translate(locale, 'time.daysAgo', { count: days });
  return new Date(then).toLocaleDateString(locale, { month: 'short', day: 'numeric' });
}
