import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from 'react';
import { type AppLocale, DEFAULT_LOCALE } from '../../../shared/copy/locale.js';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';
import { textsEdited } from './message-catalog.js';
import { followRendererLocale, initialRendererLocale, storeRendererLocale } from './renderer-locale.js';
import { type Translate, translate } from './translate.js';

export interface LocaleContextValue {
  locale: AppLocale;
  setLocale(locale: AppLocale): void;
  t: Translate;
  formatDate(date: Date | string, options?: Intl.DateTimeFormatOptions): string;
  formatNumber(value: number, options?: Intl.NumberFormatOptions): string;
}

const dateAndTime: Intl.DateTimeFormatOptions = { dateStyle: 'medium', timeStyle: 'short' };

function localeContextValue(locale: AppLocale, setLocale: (locale: AppLocale) => void): LocaleContextValue {
  return {
    locale,
    setLocale,
    t: (key, values) => translate(locale, key, values),
    formatDate: (date, options = dateAndTime) => new Date(date).toLocaleString(locale, options),
    formatNumber: (value, options) => value.toLocaleString(locale, options),
  };
}

export const LocaleContext = createContext(localeContextValue(DEFAULT_LOCALE, () => {}));

export function useLocale(): LocaleContextValue {
  return useContext(LocaleContext);
}

/** Counts how often texts were edited in development. */
function useEdition(): number {
  const [edition, countOn] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    window.addEventListener(textsEdited, countOn);
    return () => window.removeEventListener(textsEdited, countOn);
  }, []);
  return edition;
}

/** Outermost in every window. The upgrade window does not report its language: there is no runtime yet to hear it. */
export function LocaleProvider({
  children,
  syncRuntimeLocale = true,
}: {
  children: ReactNode;
  syncRuntimeLocale?: boolean;
}): ReactNode {
  const [locale, setLocale] = useState(initialRendererLocale);
  const edition = useEdition();
  const reported = useRef<AppLocale>(undefined);

  useEffect(() => followRendererLocale(setLocale), []);
  // Before the first paint: the language also chooses font sizes and leading.
  useLayoutEffect(() => {
    document.documentElement.lang = locale;
  }, [locale]);
  useEffect(() => {
    if (!syncRuntimeLocale || reported.current === locale) return;
    reported.current = locale;
    // Nobody waits for the answer; a runtime that has not started yet hears the next choice.
    ambrelDesktop()
      ?.invoke({ type: 'app.locale.set', locale })
      .catch(() => {});
  }, [locale, syncRuntimeLocale]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: edited texts are drawn with functions of their own.
  const value = useMemo(
    () =>
      localeContextValue(locale, (next) => {
        setLocale(next);
        storeRendererLocale(next);
      }),
    [locale, edition],
  );
  return <LocaleContext value={value}>{children}</LocaleContext>;
}
