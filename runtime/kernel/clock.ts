/** A point in time as callers have it: a date, epoch milliseconds or a date-time text. */
export type Instant = Date | number | string;

/** Handed to whatever needs the time, so that tests can set it. */
export interface Clock {
  now(): Date;
}

export const systemClock: Clock = Object.freeze({ now: () => new Date() });

export function fixedClock(instant: Instant): Clock {
  const time = epochMilliseconds(instant);
  if (time === undefined) throw new Error('Clock instant is invalid');
  // A new date each time: a caller may change the one it got.
  return Object.freeze({ now: () => new Date(time) });
}

export function epochMilliseconds(instant: Instant): number | undefined {
  const time = new Date(instant).getTime();
  return Number.isNaN(time) ? undefined : time;
}

/** The one form in which times are stored, so that comparing the texts compares the instants. */
export function instantText(instant: Instant): string | undefined {
  const time = epochMilliseconds(instant);
  return time === undefined ? undefined : new Date(time).toISOString();
}
