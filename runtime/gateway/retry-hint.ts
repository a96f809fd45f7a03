const separator = '[-_ ]?';
const assignment = `["']?\\s*[:=]\\s*`;
const key = `retry${separator}after`;
const httpDate = '[a-z]{3},\\s*\\d{1,2}\\s+[a-z]{3}\\s+\\d{4}\\s+\\d{2}:\\d{2}:\\d{2}\\s+gmt';

const milliseconds = new RegExp(`${key}${separator}ms${assignment}["']?(\\d+)`, 'i');
const seconds = new RegExp(`${key}${assignment}["']?(\\d+(?:\\.\\d+)?)`, 'i');
const date = new RegExp(`${key}${assignment}(?:"([^"]*)"|'([^']*)'|(${httpDate}))`, 'i');

/** How many milliseconds a failure's text asks to wait: services say it in headers and in bodies of many forms. */
export function readRetryHint(text: string, now: () => number): number | undefined {
  const delayMs = milliseconds.exec(text)?.[1];
  if (delayMs !== undefined) return Number(delayMs);
  const delaySeconds = seconds.exec(text)?.[1];
  if (delaySeconds !== undefined) return Number(delaySeconds) * 1_000;
  const [, ...dates] = date.exec(text) ?? [];
  const time = Date.parse(dates.find((found) => found !== undefined) ?? '');
  return Number.isNaN(time) ? undefined : Math.max(0, time - now());
}
