/**
 * The context menu of text fields and selected text, in place of the browser's, which offers to inspect the page. A page that
 * prevents the `contextmenu` event shows its own. This function travels to the page as text and may use nothing from outside.
 */
export function offerTextMenu(): void {
  type Action = 'cut' | 'copy' | 'paste' | 'selectAll';
  const english: Record<Action, string> = { cut: 'Cut', copy: 'Copy', paste: 'Paste', selectAll: 'Select all' };
  const chinese: Record<Action, string> = { cut: '剪切', copy: '复制', paste: '粘贴', selectAll: '全选' };
  // The one open menu, or undefined. The `contextmenu` listener closes it before it opens another.
  let menu: HTMLElement | undefined;

  function close(): void {
    menu?.remove();
    menu = undefined;
  }

  function hasSelection(field: Element | null): boolean {
    if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
      // Text in a field is not part of the document's selection, so its offsets are compared: 2
      // and 5 mean a selection, 3 and 3 only a caret. Input types without offsets give null twice
      // and count as unselected.
      return field.selectionStart !== field.selectionEnd;
    }
    return getSelection()?.isCollapsed === false;
  }

  async function run(action: Action): Promise<void> {
    close();
    if (action !== 'paste') document.execCommand(action);
    else document.execCommand('insertText', false, await navigator.clipboard.readText());
  }

  function item(action: Action, label: string): HTMLElement {
    const button = document.createElement('div');
    button.setAttribute('role', 'menuitem');
    button.textContent = label;
    button.style.cssText = 'padding: 6px 24px 6px 12px; border-radius: 4px; cursor: default';
    button.onpointerenter = () => {
      button.style.background = 'color-mix(in srgb, CanvasText 12%, transparent)';
    };
    button.onpointerleave = () => {
      button.style.background = '';
    };
    button.onclick = () => void run(action);
    return button;
  }

  function open(actions: Action[], x: number, y: number): void {
    // The document's language wins over the browser's: `zh-CN` gives Chinese labels, `en` English
    // ones even in a Chinese browser.
    const labels = /^zh/i.test(document.documentElement.lang || navigator.language) ? chinese : english;
    menu = document.createElement('div');
    menu.setAttribute('role', 'menu');
    menu.style.cssText =
      'position: fixed; z-index: 2147483647; padding: 4px; border-radius: 8px; font: 13px system-ui; user-select: none;' +
      'background: Canvas; color: CanvasText; box-shadow: 0 0 0 1px rgb(128 128 128 / 35%), 0 8px 24px rgb(0 0 0 / 35%)';
    menu.append(...actions.map((action) => item(action, labels[action])));
    menu.onpointerdown = (event) => event.preventDefault(); // the field keeps its focus and selection
    menu.onmousedown = (event) => event.preventDefault();
    // The menu has no size until it is in the document, so this comes before the placing.
    document.body.append(menu);
    // In a window 800 wide, a menu of 120 asked for at 780 moves to 676. If the window is narrower
    // than the menu, it starts at 0.
    menu.style.left = `${Math.max(0, Math.min(x, innerWidth - menu.offsetWidth - 4))}px`;
    menu.style.top = `${Math.max(0, Math.min(y, innerHeight - menu.offsetHeight - 4))}px`;
  }

  // Without capture, this runs after the handlers on the page's elements, which may have prevented
  // the event.
  addEventListener('contextmenu', (event) => {
    close();
    if (event.defaultPrevented || !(event.target instanceof Element)) return;
    const field = event.target.closest('input, textarea, [contenteditable]');
    // A field with a selection offers all four actions, one without only paste and select all.
    // Selected text elsewhere offers copy, and with nothing selected no menu opens.
    const selected: Action[] = hasSelection(field) ? (field ? ['cut', 'copy'] : ['copy']) : [];
    const actions: Action[] = field ? [...selected, 'paste', 'selectAll'] : selected;
    if (actions.length) open(actions, event.clientX, event.clientY);
  });
  // A press inside the menu must leave it in place, or the click would never reach its item.
  addEventListener('pointerdown', (event) => menu?.contains(event.target as Node) || close(), { capture: true });
  // `blur` does not bubble, but capture lets the window hear it from its elements too.
  for (const type of ['keydown', 'blur', 'resize', 'wheel'])
    addEventListener(type, close, { capture: true, passive: true });
}
