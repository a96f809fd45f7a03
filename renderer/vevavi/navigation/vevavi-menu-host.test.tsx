// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { ContextMenuProps } from '../../app/ui/vevavi-node-context-menu.js';
import { renderPage } from '../../testing/render-page.js';
import { VevaviMenuHost } from './vevavi-menu-host.js';

test('the menu gives the focus back to its own card, also when it follows that of another one', () => {
  // Reports which element holds the focus at the moment the entry acts.
  const onSelect = vi.fn(() => document.activeElement?.id);
  const menuAt = (x: number): ContextMenuProps => ({
    title: 'Card',
    x,
    y: 0,
    actions: [{ id: 'act', icon: 'file', label: 'Act', onSelect }],
  });
  const drawn = (menu?: ContextMenuProps) => (
    <>
      <button type="button" id="jar" />
      <button type="button" id="sky" />
      <VevaviMenuHost menu={menu} onCreateNode={() => {}} />
    </>
  );
  const { container, rerender } = renderPage(drawn());
  const card = (id: string) => container.querySelector<HTMLElement>(`#${id}`);
  card('jar')?.focus();
  rerender(drawn(menuAt(1)));
  // The first menu is taken away and the second opened with no wait in between. The other x, 2
  // after 1, gives the second a key of its own, so it notes its opener afresh: 'sky', where a kept
  // instance would still hold 'jar'.
  rerender(drawn());
  card('sky')?.focus();
  rerender(drawn(menuAt(2)));
  container.querySelector<HTMLElement>('[data-action-id=act]')?.click();
  expect(onSelect).toHaveReturnedWith('sky');
});
