/**
 * Turns elements into short plain records, in the order given, skipping those that cannot be seen.
 * The helpers are nested because only the outer function's own source reaches the page; as hoisted
 * declarations they work although they stand after the return. Role and name each come from a
 * chain in which the first usable source wins, and both are cut to a fixed length.
 */
export interface BrowserInteractiveElement {
  role: string;
  name: string;
  tag: string;
  /**
   * The attribute as written, in lower case; a button without one has no `type` here, though the
   * DOM property says 'submit'.
   */
  type?: string;
  disabled: boolean;
}

export const interactiveSelector = 'a,button,input,textarea,select,[role],[contenteditable="true"],[tabindex]';

/** Runs inside the page, so it can use nothing from outside itself. Hidden elements do not count. */
export function describeInteractiveElements(
  elements: Element[],
  limit: number,
): { elements: BrowserInteractiveElement[]; truncated: boolean } {
  const described: BrowserInteractiveElement[] = [];
  for (const element of elements) {
    if (!isVisible(element)) continue;
    // Checked only once a further visible element turns up: with a limit of 2, two visible
    // elements and a hidden third give `truncated: false`.
    if (described.length === limit) return { elements: described, truncated: true };
    const type = element.getAttribute('type')?.toLowerCase().slice(0, 80);
    described.push({
      role: roleOf(element).slice(0, 80),
      name: nameOf(element).replace(/\s+/g, ' ').trim().slice(0, 160),
      tag: element.tagName.toLowerCase(),
      ...(type ? { type } : {}),
      disabled: element.hasAttribute('disabled') || element.getAttribute('aria-disabled') === 'true',
    });
  }
  return { elements: described, truncated: false };

  // A child of a `display: none` parent keeps its own computed display, so only its empty
  // rectangle gives it away.
  function isVisible(element: Element): boolean {
    const { visibility, display } = getComputedStyle(element);
    if (visibility === 'hidden' || display === 'none') return false;
    const { width, height } = element.getBoundingClientRect();
    return width >= 1 && height >= 1;
  }

  function roleOf(element: Element): string {
    const role = element.getAttribute('role');
    if (role) return role;
    if (element instanceof HTMLAnchorElement && element.hasAttribute('href')) return 'link';
    if (element instanceof HTMLButtonElement) return 'button';
    if (element instanceof HTMLTextAreaElement) return 'textbox';
    if (element instanceof HTMLSelectElement) return element.multiple || element.size > 1 ? 'listbox' : 'combobox';
    if (element instanceof HTMLInputElement) return roleOfInput(element.getAttribute('type')?.toLowerCase());
    return element instanceof HTMLElement && element.isContentEditable ? 'textbox' : element.tagName.toLowerCase();
  }

  // A missing type counts as text: '' and 'email' both give 'textbox', 'checkbox' gives itself.
  function roleOfInput(type = ''): string {
    if (['button', 'submit', 'reset', 'image'].includes(type)) return 'button';
    const roles: Record<string, string> = { range: 'slider', number: 'spinbutton', search: 'searchbox' };
    return roles[type] ?? (['checkbox', 'radio'].includes(type) ? type : 'textbox');
  }

  function nameOf(element: Element): string {
    const textOf = (nodes: Iterable<Element | null>) => Array.from(nodes, (node) => node?.textContent ?? '').join(' ');
    const labelledBy = element.getAttribute('aria-labelledby')?.trim().split(/\s+/) ?? [];
    // Only form controls have labels; elsewhere this is undefined, hence the guard below.
    const { labels } = element as HTMLInputElement;
    // In other inputs the value is what was entered or would be submitted, not a name.
    const isNamedByValue = element instanceof HTMLInputElement && ['button', 'submit', 'reset'].includes(element.type);
    return (
      textOf(labelledBy.map((id) => document.getElementById(id))) ||
      element.getAttribute('aria-label') ||
      (labels && textOf(labels)) ||
      element.getAttribute('alt') ||
      (isNamedByValue && element.getAttribute('value')) ||
      element.getAttribute('title') ||
      // biome-ignore lint/performance/useDomNodeTextContent: hidden text names nothing.
      (element as HTMLElement).innerText ||
      element.textContent ||
      ''
    );
  }
}
