import { type CopyValues, interpolateMessage } from '../../../shared/copy/interpolate-message.js';
import { type AppLocale, supportedLocales } from '../../../shared/copy/locale.js';
import { type MessageKey, messages } from './message-catalog.js';

export type MessageValues = CopyValues;
/** Words a message whose key is known when the code is written; `translate` takes keys that come as data. */
export type Translate = (key: MessageKey, values?: MessageValues) => string;

export function translate(locale: AppLocale, key: string, values?: MessageValues): string {
  const texts = Object.hasOwn(messages, key) ? messages[key] : undefined;
  return interpolateMessage(texts?.[supportedLocales.indexOf(locale)] ?? key, values);
}
