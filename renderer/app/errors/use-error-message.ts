import { useCallback } from 'react';
import type { AgentErrorCategory } from '../../../shared/contracts/agent-execution.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import { useLocale } from '../locale/locale-provider.js';
import type { MessageKey } from '../locale/message-catalog.js';
import type { Translate } from '../locale/translate.js';
import { agentErrorCopy } from './agent-error-copy.js';
import { reportClientError } from './report-client-error.js';

export interface ErrorMessageOptions {
  logEvent?: string;
  /** False: do not write to the desktop log. */
  report?: boolean;
  diagnosticDetails?: Record<string, unknown>;
  /** Texts for some categories. They win over every other. */
  categoryMessages?: Partial<Record<AgentErrorCategory, MessageKey>>;
}

/** One line for the user. The third argument is the log event, or more options. */
export type ErrorMessage = (error: unknown, fallbackKey: MessageKey, options?: string | ErrorMessageOptions) => string;

export function userErrorMessage({ translate, ...failure }: Failure & { translate: Translate }): string {
  return reportedFailure(failure)(translate);
}

interface Failure {
  error: unknown;
  fallbackKey: MessageKey;
  options?: string | ErrorMessageOptions;
}

/** Worded whenever it is drawn, because the user may change the language while it is in view. */
export type FailureText = (translate: Translate) => string;

export function reportedFailure({ error, fallbackKey, ...input }: Failure): FailureText {
  const options = typeof input.options === 'string' ? { logEvent: input.options } : (input.options ?? {});
  const failure = presentAgentError(error, 'system');
  const { category } = failure;
  if (options.report !== false) {
    reportClientError(options.logEvent ?? 'renderer.operation-failed', error, {
      category,
      ...options.diagnosticDetails,
    });
  }
  const categoryMessage = options.categoryMessages?.[category];
  if (categoryMessage) return (translate) => translate(categoryMessage);
  // The fallback is only for what no rule recognises: "not enough balance" says more than "saving failed".
  if (category === 'unknown' && !failure.detail) return (translate) => translate(fallbackKey);
  return (translate) => agentErrorCopy(failure, translate).message;
}

/** Changes only with the language. */
export function useErrorMessage(): ErrorMessage {
  const { t } = useLocale();
  return useCallback(
    (error, fallbackKey, options) => userErrorMessage({ error, translate: t, fallbackKey, options }),
    [t],
  );
}

const musicPackageOptions: ErrorMessageOptions = {
  logEvent: 'renderer.music-package.install-failed',
  categoryMessages: {
    timeout: 'musicPackage.error.timeout',
    network_unavailable: 'musicPackage.error.network',
    cancelled: 'musicPackage.error.interrupted',
  },
};

export function musicPackageFailure(error: unknown): FailureText {
  return reportedFailure({ error, fallbackKey: 'musicPackage.error.download', options: musicPackageOptions });
}

export function useMusicPackageErrorMessage(): (error: unknown) => string {
  const { t } = useLocale();
  return useCallback((error) => musicPackageFailure(error)(t), [t]);
}
