import { type AppLocale, isAppLocale, resolveLocale } from '../../../shared/copy/locale.js';
import { pageStorage } from '../bridge/page-storage.js';

const storageKey = 'ambrel-desktop-locale';

/** The user's choice, else what the host named in the page address, else the languages of the system. */
export function initialRendererLocale(): AppLocale {
  const hostLocale = new URLSearchParams(window.location.search).get('locale');
  return resolveLocale({
    preferred: pageStorage.read(storageKey),
    systemLanguages: isAppLocale(hostLocale) ? [hostLocale] : environmentLanguages(),
  });
}

function environmentLanguages(): readonly string[] {
  const { languages, language } = window.navigator;
  if (languages?.length) return languages;
  return language ? [language] : [];
}

/** Stores the language. When the storage refuses, the page keeps its new one while it is open. */
export function storeRendererLocale(locale: AppLocale): void {
  pageStorage.write(storageKey, locale);
}

/** Tells of a choice made in another window. */
export function followRendererLocale(listener: (locale: AppLocale) => void): () => void {
  return pageStorage.follow(storageKey, (value) => {
    if (isAppLocale(value)) listener(value);
  });
}
