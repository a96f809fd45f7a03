import { sanitizePersistedText } from '../kernel/tool-json.js';

const maxReportedUrlChars = 2_048;

const sensitiveQueryKeyParts = new Set([
  ...['access', 'api', 'auth', 'code', 'credential', 'jwt', 'key'],
  ...['password', 'secret', 'session', 'sig', 'signature', 'token'],
]);

/** Written without a break between their words. */
const sensitiveCompactQueryKeys = new Set([
  ...['accesskey', 'accesstoken', 'apikey', 'authkey', 'authtoken', 'clientsecret', 'idtoken'],
  ...['privatekey', 'refreshtoken', 'secretkey', 'sessionid', 'sessionkey', 'sessiontoken'],
]);

/** Pages can make their addresses millions of characters long. Of a query, no more than this is looked through. */
const longestQuery = 4 * maxReportedUrlChars;

/** The address of a page as the model may read it: without credentials, fragment and the secrets of its query. */
export function redactedUrl(address: string): { text: string; truncated: boolean } {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  const isCut = url !== undefined && url.search.length > longestQuery;
  const shown = (url ? withoutSecrets(url) : address).slice(0, maxReportedUrlChars + longestQuery);
  const text = sanitizePersistedText(shown);
  return { text: text.slice(0, maxReportedUrlChars), truncated: isCut || text.length > maxReportedUrlChars };
}

function withoutSecrets(url: URL): string {
  url.username = '';
  url.password = '';
  url.hash = '';
  if (url.search.length > longestQuery) url.search = url.search.slice(0, longestQuery);
  const pairs = [...url.searchParams];
  const hidden = new Set<string>();
  const kept = pairs.flatMap(([name, value]) => {
    if (!isSensitiveQueryKey(name)) return [[name, value]];
    if (hidden.has(name)) return [];
    hidden.add(name);
    return [[name, '[REDACTED]']];
  });
  if (hidden.size > 0) url.search = new URLSearchParams(kept).toString();
  return url.href;
}

/** Whole words count: `client_secret` and `AccessKeyId` are secrets, `keyword` and `tokens` are not. */
export function isSensitiveQueryKey(key: string): boolean {
  if (sensitiveCompactQueryKeys.has(key.toLowerCase().replace(/[^a-z0-9]/g, ''))) return true;
  return key
    .replace(/([A-Z])(?=[A-Z][a-z])/g, '$1 ')
    .replace(/([a-z0-9])(?=[A-Z])/g, '$1 ')
    .split(/[^A-Za-z0-9]+/)
    .some((word) => sensitiveQueryKeyParts.has(word.toLowerCase()));
}
