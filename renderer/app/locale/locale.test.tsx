// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { agentDefinitionRegistry } from '../../../shared/agents/agent-definitions.js';
import { interpolateMessage } from '../../../shared/copy/interpolate-message.js';
import { agentErrorCategories } from '../../../shared/failures/agent-error-category.js';
import { directImageModels } from '../../../shared/generation/direct-image-models.js';
import { directVideoModels } from '../../../shared/generation/direct-video-models.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { type LocaleContextValue, LocaleProvider, useLocale } from './locale-provider.js';
import { messages } from './message-catalog.js';
import { initialRendererLocale } from './renderer-locale.js';
import { translate } from './translate.js';

/**
 * Has to equal the key in `renderer-locale.ts`, which does not export it. With another key the
 * stored choices below would not be found.
 */
const storageKey = 'ambrel-desktop-locale';

/**
 * `CancelText` puts the context value here at each render, so that a test can call `setLocale`
 * from outside and compare values by identity.
 */
let locale: LocaleContextValue;
function CancelText(): ReactNode {
  locale = useLocale();
  return locale.t('common.cancel');
}

// React expects this flag wherever `act` is used and warns without it. The storage is emptied
// because a stored language would decide where the next test starts.
beforeEach(() => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  localStorage.clear();
});
// A `?locale=` left in the address would be read as the host's language by the tests that follow.
afterEach(() => {
  vi.unstubAllGlobals();
  history.replaceState(null, '', '/');
});

test('both languages name the same placeholders, so that no value is lost in one of them', () => {
  // A plural choice such as `{{count:node|nodes}}` does not match because of its colon, so one
  // language may do without it. The set drops repeats and sorting ignores word order; a text
  // without placeholders gives an empty list.
  const placeholders = (text: string) => [...new Set(text.match(/\{\{[^:}]*\}\}/g))].sort();
  const different = Object.keys(messages).filter(
    (key) => String(placeholders(translate('zh-CN', key))) !== String(placeholders(translate('en-US', key))),
  );
  // The English buttons are too short for the address.
  expect(different).toEqual([
    'approval.browser.allowFormInput',
    'approval.browser.allowLinkNavigation',
    'approval.browser.allowKeyboardInput',
  ]);
});

// These keys are read from registries or put together, as in
// `agentError.network_unavailable.message`, and `translate` accepts them as plain strings. A
// missing one would show up in the page as the key itself.
test('every key that comes as data has a text', () => {
  const definitions = agentDefinitionRegistry
    .list()
    .flatMap(({ ui }) => [
      ui.ariaLabelKey,
      ui.placeholderKey,
      ui.emptyTitleKey,
      ui.emptyDescriptionKey,
      ...ui.starters.flatMap(({ labelKey }) => [labelKey, `${labelKey}.prompt`]),
    ]);
  const models = [...directImageModels, ...directVideoModels].flatMap(({ descriptionKey, options }) => [
    descriptionKey,
    ...options.map(({ name }) => `directModel.option.${name}`),
  ]);
  const failures = [...agentErrorCategories].map((category) => `agentError.${category}.message`);
  // Asks for the key and not for its text, since an empty text is allowed. A failure lists the
  // missing keys.
  expect([...definitions, ...models, ...failures].filter((key) => !Object.hasOwn(messages, key))).toEqual([]);
});

// The fourth row shows that a filled-in value is not searched for placeholders again, the fifth
// that names inherited from `Object.prototype` do not count as values. In the last, a count that
// is already formatted as text still gets the plural.
test.each([
  ['{{count}} h ago', { count: 3 }, '3 h ago'],
  ['{{ count }} h ago', { count: 1234 }, '1234 h ago'],
  ['{{count}} h ago', {}, '{{count}} h ago'],
  ['{{name}} by {{author}}', { name: '{{author}}', author: 'Lin' }, '{{author}} by Lin'],
  ['{{toString}}', {}, '{{toString}}'],
  ['{{count}} {{count:node|nodes}}', { count: 1 }, '1 node'],
  ['{{count}} {{count:node|nodes}}', { count: '1,000' }, '1,000 nodes'],
])('fills %s with %o', (text, values, expected) => {
  expect(interpolateMessage(text, values)).toBe(expected);
});

// The `??` in `translate` lets an empty string through where `||` would show the key. An unknown
// key is interpolated like a text, so its placeholder is filled too.
test('an empty text is a text, and an unknown key shows itself', () => {
  expect(translate('en-US', 'agentError.cancelled.guidance')).toBe('');
  expect(translate('en-US', 'no.such.{{key}}', { key: 'message' })).toBe('no.such.message');
});

// The first row sets all three sources against each other and the stored one wins. The third shows
// the address going before the system, and the last falls back to Chinese because nothing offered
// is supported.
test.each([
  { stored: 'en-US', query: 'zh-CN', languages: ['zh-TW'], expected: 'en-US' },
  { stored: 'EN-US', query: 'en', languages: ['fr-FR', 'en_GB'], expected: 'en-US' },
  { query: 'en-US', languages: ['zh-CN'], expected: 'en-US' },
  { languages: ['fr-FR'], expected: 'zh-CN' },
])('starts in $expected: %o', ({ stored, query, languages, expected }) => {
  if (stored) localStorage.setItem(storageKey, stored);
  history.replaceState(null, '', query ? `/?locale=${query}` : '/');
  vi.spyOn(navigator, 'languages', 'get').mockReturnValue(languages);
  expect(initialRendererLocale()).toBe(expected);
});

test('a choice is stored, reported once and followed by the other windows', () => {
  localStorage.setItem(storageKey, 'zh-CN');
  const desktop = new FakeAmbrelDesktop();
  const removeBridge = desktop.install();
  const container = document.createElement('div');
  const root = createRoot(container);
  const page = (
    <LocaleProvider>
      <CancelText />
    </LocaleProvider>
  );
  act(() => root.render(page));
  expect(container.textContent).toBe('取消');
  expect(document.documentElement.lang).toBe('zh-CN');

  act(() => locale.setLocale('en-US'));
  // Choosing the same language again must leave the very same context value. A new object would
  // redraw every component that reads it.
  const afterChoice = locale;
  act(() => locale.setLocale('en-US'));
  expect(locale).toBe(afterChoice);
  expect(container.textContent).toBe('Cancel');
  expect(localStorage.getItem(storageKey)).toBe('en-US');

  // Browsers send `storage` events to the other windows and not to the one that wrote, so the test
  // plays the other window and sends the event itself.
  const storageChange = (newValue: string | null) =>
    act(() => void window.dispatchEvent(new StorageEvent('storage', { key: storageKey, newValue })));
  // Neither an unknown language nor `null`, which stands for a removed key, may reach the state.
  storageChange('nonsense');
  storageChange(null);
  expect(locale.locale).toBe('en-US');
  storageChange('zh-CN');
  expect(container.textContent).toBe('取消');

  // The first report is the language at the start. The repeated choice and the two ignored changes
  // add nothing, which leaves three commands.
  expect(desktop.commands).toEqual(['zh-CN', 'en-US', 'zh-CN'].map((to) => ({ type: 'app.locale.set', locale: to })));
  act(() => root.unmount());
  removeBridge();
});
