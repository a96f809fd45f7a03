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

export function userErrorMessage(input: {
  error: unknown;
  translate: Translate;
  fallbackKey: MessageKey;
  options?: string | ErrorMessageOptions;
}): string {
  const { error, translate, fallbackKey } = input;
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
  if (categoryMessage) return translate(categoryMessage);
  // The fallback is only for what no rule recognises: "not enough balance" says more than "saving failed".
  if (category === 'unknown' && !failure.detail) return translate(fallbackKey);
  return agentErrorCopy(failure, translate).message;
}

/** Changes only with the language. */
export function useErrorMessage(): ErrorMessage {
  const { t } = useLocale();
  return useCallback(
    (error, fallbackKey, options) => userErrorMessage({ error, translate: t, fallbackKey, options }),
    [t],
  );
}

const musicPackageFailure: ErrorMessageOptions = {
  logEvent: 'renderer.music-package.install-failed',
  categoryMessages: {
    timeout: 'musicPackage.error.timeout',
    network_unavailable: 'musicPackage.error.network',
    cancelled: 'musicPackage.error.interrupted',
  },
};

export function useMusicPackageErrorMessage(): (error: unknown) => string {
  const errorMessage = useErrorMessage();
  return useCallback(
    (error) => errorMessage(error, 'musicPackage.error.download', musicPackageFailure),
    [errorMessage],
  );
}
