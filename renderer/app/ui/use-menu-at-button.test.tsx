// @vitest-environment happy-dom
import { act, type ReactNode, useState } from 'react';
import { expect, test } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { Menu } from './menu.js';
import { useMenuAtButton } from './use-menu-at-button.js';

/**
 * Card and More share the container, so neither counts as outside the menu.
 */
function Tools(): ReactNode {
  const [isOpen, setOpen] = useState(false);
  const { container, button } = useMenuAtButton(isOpen, () => setOpen(false));
  return (
    <div ref={container}>
      <button type="button">Card</button>
      <button type="button" ref={button} onClick={() => setOpen(true)}>
        More
      </button>
      {isOpen && (
        <Menu label="Tools">
          <button type="button">Crop</button>
        </Menu>
      )}
    </div>
  );
}

test('Escape goes from the menu back to where the user was, also where the press has left the focus there', () => {
  const page = renderPage(<Tools />);
  const [card, more] = page.container.querySelectorAll('button');
  // Each pair names what has the focus before the menu opens and where Escape must lead. With
  // nothing focused, that is the button.
  for (const [focused, back] of [
    [more, more],
    [card, card],
    [undefined, more],
  ]) {
    (document.activeElement as HTMLElement).blur();
    focused?.focus();
    // Calling click() moves no focus, so in the second round it is still on the card when the menu
    // opens.
    act(() => more!.click());
    // The menu has taken the focus by now, so the place to go back to must have been noted
    // earlier.
    expect(document.activeElement?.textContent).toBe('Crop');
    act(() => void window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })));
    expect(document.activeElement).toBe(back);
  }
});
