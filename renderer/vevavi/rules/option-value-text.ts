/*
 * Turns the raw value of a model's option into the text shown for it. Counts and seconds are
 * formatted directly, and other values are looked up as message keys and translated. Undefined
 * means that there is no special wording.
 */
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';

type ValueTexts = Readonly<Record<string, MessageKey>>;

const usualTexts: ValueTexts = {
  auto: 'common.auto',
  low: 'directModel.value.low',
  medium: 'directModel.value.medium',
  high: 'directModel.value.high',
  none: 'directModel.value.none',
  web_search: 'directModel.value.web_search',
};
const textsOfOptions: Readonly<Record<string, ValueTexts>> = {
  'generate-audio': { true: 'directModel.value.withSound', false: 'directModel.value.withoutSound' },
  'aspect-ratio': { auto: 'common.auto', adaptive: 'common.auto' },
  duration: { auto: 'common.auto', '-1': 'common.auto' },
};

/** What a value of a model's option is called, unless it is called what it is: "16:9". */
export function optionValueText(option: string | undefined, value: string, t: Translate): string | undefined {
  if (option === 'batch') return `×${value}`;
  // "8s" gives "8". Without a match `exec` returns null, hence the empty list.
  const [, seconds] = /^(\d+)s$/.exec(value) ?? [];
  if (option === 'duration' && seconds) return t('agent.elapsed.seconds', { count: seconds });
  // An option's own table replaces the usual one, so "low" for `aspect-ratio` finds nothing.
  const texts = (option && textsOfOptions[option]) || usualTexts;
  const key = Object.hasOwn(texts, value) ? texts[value] : undefined;
  return key && t(key);
}
