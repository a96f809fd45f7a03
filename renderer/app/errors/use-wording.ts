import { useState } from 'react';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { useLocale } from '../locale/locale-provider.js';
import type { Translate } from '../locale/translate.js';
import { useNewest } from '../ui/use-newest.js';
import { type ErrorMessage, useErrorMessage } from './use-error-message.js';

/** What functions need that outlive a drawing: the same object for good, in the language that the user has by then. */
export interface Wording {
  readonly locale: AppLocale;
  readonly t: Translate;
  readonly errorMessage: ErrorMessage;
}

export function useWording(): Wording {
  const { locale, t } = useLocale();
  const newest = useNewest({ locale, t, errorMessage: useErrorMessage() });
  const [wording] = useState(
    (): Wording => ({
      get locale() {
        return newest.current.locale;
      },
      t: (key, values) => newest.current.t(key, values),
      errorMessage: (...failure) => newest.current.errorMessage(...failure),
    }),
  );
  return wording;
}
