const redacted = '[REDACTED]';
const maxTextCharacters = 16_384;
const maxDepth = 7;
const maxItems = 100;

/**
 * Members that hold secrets, without separators and in lower case, so that `Set-Cookie` and `ID_TOKEN` are known too.
 */
const secretKeys = new Set([
  'authorization',
  'cookie',
  'setcookie',
  'credential',
  'credentials',
  'password',
  'passwd',
  'secret',
  'clientsecret',
  'token',
  'accesstoken',
  'refreshtoken',
  'idtoken',
  'apikey',
]);

const secretName = '(?:(?:access|refresh|id)[-_]?token|token|api[-_]?key|client[-_]?secret|secret|password|passwd)';

/**
 * `name=value`, `name: value` and JSON, escaped JSON included. A value in quotes ends with them, any other one at a
 * blank or "&". What says nothing (`token: null`) or was redacted before stays, so that cleaning twice changes nothing.
 */
const assignedSecret = new RegExp(
  String.raw`(?<![a-z0-9])(${secretName}\\*["']?[ \t]*[=:][ \t]*)(?!(?:null|undefined)(?![^\s,;}\]])|\\*["']?\[REDACTED\])` +
    String.raw`(?:(\\*["'])(?:(?!\2)(?:\\.|.))+|[^\s&"'\\][^\s&]*)`,
  'gi',
);

const textRedactions: readonly (readonly [RegExp, string])[] = [
  [/\bbearer\s+[\w.~+/-]+=*/gi, `Bearer ${redacted}`],
  [assignedSecret, `$1$2${redacted}`],
  // Whoever has the address of a preview may read the user's file, at the scheme's own address or where pages find it.
  [/(\bambrel-asset(?::\/|\.invalid)\/preview\/)[\w%.~-]+/gi, `$1${redacted}`],
];

export function sanitizeDesktopLogText(text: string, maxCharacters = maxTextCharacters): string {
  return textRedactions.reduce(
    (result, [pattern, replacement]) => result.replace(pattern, replacement),
    text.slice(0, maxCharacters),
  );
}

/** A small copy without secrets and cycles, which `JSON.stringify` can always write. */
export function sanitizeDesktopLogValue(value: unknown): unknown {
  return sanitizeValue(value, 0, new Set());
}

function sanitizeValue(value: unknown, depth: number, seen: Set<object>): unknown {
  switch (typeof value) {
    case 'string':
      return sanitizeDesktopLogText(value);
    case 'number':
    case 'boolean':
    case 'undefined':
      return value;
    case 'bigint':
      return value.toString();
    case 'function':
      return `[Function ${value.name || 'anonymous'}]`;
    case 'symbol':
      return depth > maxDepth ? '[MaxDepth]' : sanitizeDesktopLogText(String(value));
    case 'object':
      return value === null ? null : sanitizeObject(value, depth, seen);
  }
}

function sanitizeObject(value: object, depth: number, seen: Set<object>): unknown {
  if (depth > maxDepth) return '[MaxDepth]';
  if (value instanceof Error) return sanitizeError(value, depth, seen);
  if (seen.has(value)) return '[Circular]';
  seen.add(value);
  if (Array.isArray(value)) return value.slice(0, maxItems).map((item) => sanitizeValue(item, depth + 1, seen));
  const fields = Object.entries(value).slice(0, maxItems);
  return Object.fromEntries(
    fields.map(([key, field]) => [key, isSecretKey(key) ? redacted : sanitizeValue(field, depth + 1, seen)]),
  );
}

function sanitizeError(error: Error, depth: number, seen: Set<object>): unknown {
  return {
    name: error.name,
    message: sanitizeDesktopLogText(error.message),
    ...(error.stack ? { stack: sanitizeDesktopLogText(error.stack) } : {}),
    ...(error.cause ? { cause: sanitizeValue(error.cause, depth + 1, seen) } : {}),
  };
}

const isSecretKey = (key: string): boolean => secretKeys.has(key.replace(/[-_.]/g, '').toLowerCase());
