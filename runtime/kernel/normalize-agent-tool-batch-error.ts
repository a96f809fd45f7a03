const maxLength = 1_000;

/** A value ends at the next white space, comma or semicolon; one in quotes, escaped ones included, not before they close. */
const value = String.raw`(?:(?<quote>\\*["']).*?\k<quote>[^\s,;]*|[^\s,;]+)`;
const assignedSecret = String.raw`(?:api[_-]?key|access[_-]?token|token|password|secret)\\*["']?\s*[:=]\s*`;

/** The order matters: each rule sees what the ones before it have written. */
const redactions: readonly (readonly [RegExp, string])[] = [
  [/authorization\s*:\s*bearer\s+[^\s,;]+/gi, 'Authorization: Bearer [redacted]'],
  [new RegExp(String.raw`(?:\bbearer\s+)?(?:sk-|${assignedSecret})${value}`, 'gi'), '[redacted]'],
  [/\bbearer\s+(?!\[redacted\](?:[\s,;]|$))[^\s,;]+/gi, 'Bearer [redacted]'],
  [
    /([?&](?:x-amz-signature|x-amz-credential|x-amz-security-token|signature|sig|token|access_token|api_key|key)=)[^&#\s]+/gi,
    '$1[redacted]',
  ],
  [/[a-z]:\\(?:[^\\\s]+\\){2,}[^\\\s]*/gi, '[local-path]'],
  [/(?:\/[a-z0-9._-]+){3,}/gi, '[local-path]'],
];

/**
 * Makes the text of a failure fit to be shown, stored and handed to the model: without credentials and local paths, and
 * short.
 */
export function normalizeAgentToolBatchError(message: string): string {
  const redacted = redactions.reduce((text, [pattern, replacement]) => text.replace(pattern, replacement), message);
  return redacted.slice(0, maxLength) || 'Tool execution failed';
}
