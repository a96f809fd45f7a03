/** The languages of the application, in this order of preference. */
export const supportedLocales = Object.freeze(['zh-CN', 'en-US'] as const);
export type AppLocale = (typeof supportedLocales)[number];
export const DEFAULT_LOCALE: AppLocale = 'zh-CN';

export function isAppLocale(value: unknown): value is AppLocale {
  return supportedLocales.includes(value as AppLocale);
}

/**
 * The locale of the first tag whose language we speak, whatever its region or script. Null rather than a default,
 * so that the caller can ask its next source.
 */
export function matchSupportedLocale(languageTags: readonly string[]): AppLocale | null {
  for (const tag of languageTags) {
    const [language] = tag.trim().replaceAll('_', '-').toLowerCase().split('-');
    if (language === 'zh') return 'zh-CN';
    if (language === 'en') return 'en-US';
  }
  return null;
}

export function resolveLocale(sources: {
  preferred?: unknown;
  systemLanguages?: readonly string[];
  fallbackLocale?: unknown;
}): AppLocale {
  const { preferred, systemLanguages = [], fallbackLocale } = sources;
  if (isAppLocale(preferred)) return preferred;
  return matchSupportedLocale(systemLanguages) ?? (isAppLocale(fallbackLocale) ? fallbackLocale : DEFAULT_LOCALE);
}
