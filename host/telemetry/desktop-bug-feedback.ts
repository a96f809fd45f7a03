/*
 * Sends a user's bug report to the service as one JSON POST, with the cleaned end of the current
 * log when the user agrees to it. The input is checked before the log is read, and the report is
 * then built whole and sent with an access token or without one. Log text is cut to size, cleaned
 * of secrets and private names, and cut again if the cleaning made it longer. No state is kept
 * between calls, and any failure to send reaches the caller as a rejection.
 */
import { randomUUID } from 'node:crypto';
import { lstat, readFile } from 'node:fs/promises';
import { release, type, version } from 'node:os';
import { join } from 'node:path';
import type { ShellNetwork } from '../../packages/desktop-shell/index.js';
import type { BugFeedbackInput } from '../../shared/contracts/desktop.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { AuthBroker } from '../account/auth-broker.js';
import { sanitizeDesktopLogText } from '../diagnostics/desktop-log-sanitizer.js';
import type { DistributionConfig } from '../distribution/distribution-config.js';
import { desktopInstallationIdentityPath, resolveDesktopInstallationId } from './desktop-installation-id.js';
import { type PrivatePlaces, withoutPrivateNames } from './without-private-names.js';

export interface DesktopBugFeedbackOptions {
  config: Pick<DistributionConfig, 'openApiBaseUrl' | 'market' | 'buildNumber'>;
  appVersion: string;
  applicationRoot: string;
  /**
   * Serves twice: its path is replaced in the log text, and the installation id sent in the Did
   * header is kept below it.
   */
  applicationDataRoot: string;
  logsRoot: string;
  getAuthBroker(): Pick<AuthBroker, 'getSnapshot' | 'runWithAccessCredential'> | undefined;
  fetchImpl: ShellNetwork['fetch'];
}

/** A report as the service takes it. */
interface DesktopBugFeedback {
  reportId: string;
  description: string;
  includeClientLogs: boolean;
  clientLogs: string;
  clientLogsTruncated: boolean;
  client: ReturnType<typeof describeClient>;
  submittedAt: string;
}

const maxDescriptionCharacters = 4_000;
/**
 * Holds for the log text in UTF-8 bytes. The request body can be larger, because JSON escapes
 * quotes and line breaks.
 */
const maxClientLogBytes = 10 * 1024 ** 2;
const desktopBugFeedbackTimeoutMs = 120_000;

/** Sends one report, with the account where there is one. When it fails nothing is kept, so the page keeps the text. */
export async function submitDesktopBugFeedback(
  options: DesktopBugFeedbackOptions,
  input: BugFeedbackInput,
): Promise<{ reportId: string }> {
  const { includeClientLogs } = input;
  const description = input.description.trim();
  // Spreading counts code points, not UTF-16 units: 4,000 emoji of two units each pass, although
  // their length is 8,000.
  if ([...description].length > maxDescriptionCharacters) {
    throw new Error(`Bug feedback description must contain at most ${maxDescriptionCharacters} characters`);
  }
  if (!description && !includeClientLogs) throw new Error('Bug feedback must include a description or client logs');

  const broker = options.getAuthBroker();
  const isSignedIn = broker?.getSnapshot().status === 'signed_in';
  const { logsRoot, applicationRoot: program, applicationDataRoot: data } = options;
  // Without consent the log file is not even opened, and the report carries an empty text.
  const logs = includeClientLogs ? await collectDesktopClientLogs(logsRoot, { program, data }) : noLogs;
  const report: DesktopBugFeedback = {
    reportId: randomUUID(),
    description,
    includeClientLogs,
    clientLogs: logs.content,
    clientLogsTruncated: logs.truncated,
    client: describeClient(options, input),
    submittedAt: new Date().toISOString(),
  };
  if (broker && isSignedIn) await broker.runWithAccessCredential((accessToken) => send(options, report, accessToken));
  else await send(options, report);
  return { reportId: report.reportId };
}

const noLogs = { content: '', truncated: false };

/** The end of the current log, without secrets, and without what the user calls their files. */
export async function collectDesktopClientLogs(
  logsRoot: string,
  places: PrivatePlaces,
  maxBytes = maxClientLogBytes,
): Promise<{ content: string; truncated: boolean }> {
  const path = join(logsRoot, 'ambrel.log');
  // A missing log does not stop the report. As lstat does not follow links, a symbolic link of
  // this name counts as no log either.
  const status = await lstat(path).catch(() => undefined);
  if (!status?.isFile()) return noLogs;
  const bytes = await readFile(path);
  // Cutting comes first, so the cleaning works on at most maxBytes of input.
  const log = endOf(bytes, maxBytes);
  const content = withoutPrivateNames(sanitizeDesktopLogText(log, log.length), places);
  const cleaned = Buffer.from(content); // may have become longer
  // Either cut counts. With a limit of 10, a log of 12 bytes is marked as truncated even if its
  // cleaned text has only 8.
  const truncated = bytes.length > maxBytes || cleaned.length > maxBytes;
  // A one-letter folder name grows from one byte to three when it becomes an ellipsis, so the
  // limit has to be applied again.
  return { content: cleaned.length > maxBytes ? endOf(cleaned, maxBytes) : content, truncated };
}

/** Begins with a whole line: what is left of a secret whose name was cut off could not be told from other text. */
function endOf(bytes: Buffer, maxBytes: number): string {
  if (bytes.length <= maxBytes) return bytes.toString('utf8');
  const end = bytes.subarray(bytes.length - maxBytes);
  // With a limit of 6, "abc\ndef\ngh" is first cut to "def\ngh" and then gives "gh": the first
  // line goes even when it happens to be whole. Without a line break indexOf gives -1, the sum is
  // 0, and the result is empty.
  return end.toString('utf8', end.indexOf('\n') + 1 || end.length);
}

function describeClient({ config, appVersion }: DesktopBugFeedbackOptions, { locale }: BugFeedbackInput) {
  return {
    version: appVersion,
    buildNumber: config.buildNumber ?? '',
    market: config.market,
    platform: process.platform,
    arch: process.arch,
    osType: type(),
    osRelease: release(),
    osVersion: version(),
    locale,
  };
}

async function send(
  { config, applicationDataRoot, fetchImpl }: DesktopBugFeedbackOptions,
  report: DesktopBugFeedback,
  accessToken?: string,
): Promise<void> {
  const response = await fetchImpl(`${config.openApiBaseUrl.replace(/\/+$/, '')}/v1/desktop/bug-feedback`, {
    method: 'POST',
    headers: {
      Accept: 'application/json',
      'Content-Type': 'application/json',
      Did: resolveDesktopInstallationId(desktopInstallationIdentityPath(applicationDataRoot)),
      ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
    },
    body: JSON.stringify(report),
    signal: AbortSignal.timeout(desktopBugFeedbackTimeoutMs),
  });
  // An answer that is not JSON becomes an empty object, so the error below names the HTTP status
  // and not a parsing problem.
  const answer: unknown = await response.json().catch(() => ({}));
  const { success, data } = isRecord(answer) ? answer : {};
  // Status 200 is not enough: the service must also report success and give back the id of this
  // very report.
  const isTaken = response.ok && success === true && isRecord(data) && data.reportId === report.reportId;
  if (!isTaken) throw new Error(`Bug feedback submission failed with HTTP ${response.status}`);
}
