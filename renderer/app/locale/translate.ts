import { type CopyValues, interpolateMessage } from '../../../shared/copy/interpolate-message.js';
import { type AppLocale, DEFAULT_LOCALE } from '../../../shared/copy/locale.js';
import { type MessageKey, messageCatalog } from './message-catalog.js';

export type MessageValues = CopyValues;
/** Words a message whose key is known when the code is written; `translate` takes keys that come as data. */
export type Translate = (key: MessageKey, values?: MessageValues) => string;

export function translate(locale: AppLocale, key: string, values?: MessageValues): string {
  const held = [locale, DEFAULT_LOCALE].find((candidate) => Object.hasOwn(messageCatalog[candidate], key));
  return interpolateMessage(held ? messageCatalog[held][key as MessageKey] : key, values);
}
