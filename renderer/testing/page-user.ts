import { act } from 'react';

/** Does what a user does, by the names that a screen reader says. */
export function pageUser(page: ParentNode = document) {
  const named = (selector: string, name: string): HTMLElement => {
    const all = [...page.querySelectorAll<HTMLElement>(selector)].filter((element) => !element.closest('[inert]'));
    const nameOf = (element: HTMLElement) => {
      const label = (element as HTMLInputElement).labels?.[0] ?? element;
      return (element.getAttribute('aria-label') ?? label.textContent).trim();
    };
    const found = all.find((element) => nameOf(element) === name) ?? all.find((each) => nameOf(each).startsWith(name));
    if (!found) throw new Error(`No ${selector} "${name}". There are: ${all.map(nameOf).join(' | ')}`);
    return found;
  };
  const button = (name: string) => named('button', name);
  return {
    button,
    /** Waits for what the press sets off. */
    press: (name: string) => act(async () => button(name).click()),
    write: (name: string, text: string) =>
      act(async () => {
        const field = named('input, textarea', name) as HTMLInputElement;
        // React watches the property of the element itself, so the text must go past it.
        Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')?.set?.call(field, text);
        field.dispatchEvent(new Event('input', { bubbles: true }));
      }),
    /** Chooses an entry of a list. */
    choose: (name: string, option: string) =>
      act(async () => {
        const list = named('select', name) as HTMLSelectElement;
        list.selectedIndex = [...list.options].findIndex(({ text }) => text === option);
        list.dispatchEvent(new Event('change', { bubbles: true }));
      }),
    key: (key: string, on: EventTarget = document.activeElement ?? window) =>
      act(async () => void on.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))),
    submit: () => act(async () => page.querySelector('form')?.requestSubmit()),
  };
}
