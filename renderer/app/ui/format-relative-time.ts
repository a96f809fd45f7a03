/*
 * Turns an ISO time into words for how long ago it was. Both formatters count whole minutes first,
 * pick the unit from that count, and fall back to a date; a time that cannot be parsed gives an
 * empty text.
 */
import type { AppLocale } from '../../../shared/copy/locale.js';
import { translate } from '../locale/translate.js';

/** `time` is ISO-8601 text, `now` epoch milliseconds. */
export function formatRelativeTime(time: string, locale: AppLocale, now: number = Date.now()): string {
  const then = Date.parse(time);
  if (Number.isNaN(then)) return '';
  const minutes = minutesBetween(then, now);
  if (minutes < 1) return translate(locale, 'time.justNow');
  if (minutes < 60) return translate(locale, 'time.minutesAgo', { count: minutes });
  // Each step rounds down: 1439 minutes are still 23 hours, 1440 make 24 and so 1 day.
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return translate(locale, 'time.hoursAgo', { count: hours });
  const days = Math.floor(hours / 24);
  if (days < 30) return translate(locale, 'time.daysAgo', { count: days });
  return dayText(then, locale);
}

/** Says the time in few letters, for narrow lists. What is older than a day shows its date. */
export function formatCompactRelativeTime(time: string, now: number, locale: AppLocale): string {
  const then = Date.parse(time);
  if (Number.isNaN(then)) return '';
  const minutes = minutesBetween(then, now);
  if (minutes < 1) return translate(locale, 'time.justNow');
  if (minutes < 60) return translate(locale, 'time.minutesAgoCompact', { count: minutes });
  if (minutes < 1_440) return translate(locale, 'time.hoursAgoCompact', { count: Math.floor(minutes / 60) });
  return dayText(then, locale);
}

/**
 * A time after `now` counts as 0 minutes and reads as just now.
 */
const minutesBetween = (then: number, now: number) => Math.floor(Math.max(0, now - then) / 60_000);

/**
 * The day is that of the local time zone, and no year is shown.
 */
const dayText = (time: number, locale: AppLocale) =>
  new Date(time).toLocaleDateString(locale, { month: 'short', day: 'numeric' });
