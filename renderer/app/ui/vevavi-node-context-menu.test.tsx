// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { contextMenuPosition, type MenuAction, VevaviNodeContextMenu } from './vevavi-node-context-menu.js';

// First row: the width leaves 1024 - 188 - 8 = 828, and five items are 12 + 5 * 36 = 192 high,
// which leaves 768 - 192 - 8 = 568. In the last row nothing fits, so both axes fall back to the
// margin of 8.
test.each([
  { x: 1000, y: 700, windowWidth: 1024, windowHeight: 768, itemCount: 5, expected: { x: 828, y: 568 } },
  { x: 2, y: 300, windowWidth: 1024, windowHeight: 768, itemCount: 0, expected: { x: 8, y: 300 } },
  { x: 90, y: 90, windowWidth: 150, windowHeight: 100, itemCount: 9, expected: { x: 8, y: 8 } },
])('stays in the window at $x, $y', ({ expected, ...request }) => {
  expect(contextMenuPosition(request)).toEqual(expected);
});

test('the keys move between enabled items, and Escape goes no further than the menu', () => {
  const action = (id: string, change: Partial<MenuAction> = {}): MenuAction => ({
    id,
    icon: 'file',
    label: id,
    onSelect: vi.fn(),
    ...change,
  });
  const copy = action('copy');
  const actions = [
    action('show', { disabled: true }),
    action('open'),
    action('save', { disabled: true }),
    copy,
    action('delete', { intent: 'danger' }),
  ];
  const onDismiss = vi.fn();
  // Stands for whatever else listens for keys on the window while the menu is open.
  const behind = vi.fn();
  window.addEventListener('keydown', behind);
  const page = renderPage(
    <VevaviNodeContextMenu title="Jar" x={0} y={0} actions={actions} autoFocus onDismiss={onDismiss} />,
  );
  const focused = () => document.activeElement?.getAttribute('data-action-id');
  const press = (key: string) =>
    act(() => void document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })));

  expect(page.container.querySelector('[role=menu]')?.getAttribute('aria-label')).toBe('Jar card menu');
  expect(focused()).toBe('open');
  // The start is `open`. Down skips the disabled `save`, and at both ends the focus wraps round
  // past the disabled `show`.
  const visited = ['ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowUp', 'Home', 'End'].map((key) => {
    press(key);
    return focused();
  });
  expect(visited).toEqual(['copy', 'delete', 'open', 'delete', 'open', 'delete']);
  // Arrow keys may have reached the window, so the count starts anew just before Escape.
  behind.mockClear();
  press('Escape');
  expect(onDismiss).toHaveBeenCalledOnce();
  expect(behind).not.toHaveBeenCalled();

  // `onDismiss` is a mock that closes nothing, so the items can still be clicked.
  page.container.querySelector<HTMLElement>('[data-action-id=copy]')?.click();
  expect(copy.onSelect).toHaveBeenCalledOnce();
  window.removeEventListener('keydown', behind);
});
