import { type AppLocale, DEFAULT_LOCALE } from '../../../shared/copy/locale.js';
import { type MessageKey, messageCatalog } from './message-catalog.js';

export type MessageValues = Readonly<Record<string, string | number | undefined>>;
/** Words a message whose key is known when the code is written; `translate` takes keys that come as data. */
export type Translate = (key: MessageKey, values?: MessageValues) => string;

const placeholder = /\{\{\s*([\w.-]+)\s*\}\}/g;

/** A placeholder without a value stays as written, and inserted text is not searched again. */
export function interpolateMessage(text: string, values: MessageValues = {}): string {
  return text.replace(placeholder, (whole, name: string) =>
    Object.hasOwn(values, name) ? String(values[name] ?? whole) : whole,
  );
}

export function translate(locale: AppLocale, key: string, values?: MessageValues): string {
  const held = [locale, DEFAULT_LOCALE].find((candidate) => Object.hasOwn(messageCatalog[candidate], key));
  return interpolateMessage(held ? messageCatalog[held][key as MessageKey] : key, values);
}
