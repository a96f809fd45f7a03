// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { SearchField } from './search-field.js';

test('searches for words, and not for the letters of which an input method makes them', async () => {
  const onSearch = vi.fn();
  const { container } = renderPage(<SearchField value="" onSearch={onSearch} />);
  const field = container.querySelector('input')!;
  // Sets the text through the prototype's own setter and then reports it, as a browser does when
  // somebody writes.
  const write = (text: string, isComposing = false) =>
    act(async () => {
      // React compares with what was set last, so it must not hear of this.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
      field.dispatchEvent(new InputEvent('input', { bubbles: true, isComposing }));
    });
  await write('龙');
  await write('龙cha', true);
  // The owner's value is still empty here, so the field must be showing the unfinished word from
  // its own state.
  expect(field.value).toBe('龙cha');
  await write('龙茶', true);
  await act(async () => void field.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true })));
  // "龙茶" was first written while composing and is searched for only once, when the composition
  // ends.
  expect(onSearch.mock.calls.flat()).toEqual(['龙', '龙茶']);
});
