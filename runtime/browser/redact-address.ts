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

/** The address of a page as the model may read it: without credentials, fragment and the secrets of its query. */
export function redactedUrl(address: string): { text: string; truncated: boolean } {
  const text = sanitizePersistedText(URL.canParse(address) ? withoutSecrets(new URL(address)) : address);
  return { text: text.slice(0, maxReportedUrlChars), truncated: text.length > maxReportedUrlChars };
}

function withoutSecrets(url: URL): string {
  url.username = '';
  url.password = '';
  url.hash = '';
  for (const name of new Set(url.searchParams.keys())) {
    if (isSensitiveQueryKey(name)) url.searchParams.set(name, '[REDACTED]');
  }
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
