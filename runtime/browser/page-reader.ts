import type { Locator } from 'playwright-core';

/** Something on a page that can be used. Links stand in the page's text, with their addresses. */
export interface BrowserInteractiveElement {
  role: string;
  name: string;
  tag: string;
  type?: string;
  /** What is written or chosen in it; never a password. */
  value?: string;
  checked?: boolean;
  disabled: boolean;
}

export interface PageReading {
  title: string;
  text: string;
  /** More text follows, or there was no time to read it. */
  isTextCut: boolean;
  elements: BrowserInteractiveElement[];
  areElementsCut: boolean;
}

/** What a user would call an element: `button` and "Buy". */
export interface ElementReading {
  role: string;
  name: string;
}

/** The name of the engine, of which `createPageReader` makes one for each document. */
export const pageReaderName = 'ambrel';

/** Gives what the reader answers about an element. */
export async function askPageReader<T>(element: Locator, command: string, timeout: number): Promise<T> {
  const answer = await element.locator(`${pageReaderName}=${command}`).textContent({ timeout });
  return JSON.parse(answer ?? '') as T;
}

/**
 * Looks at pages from inside, as an engine for selectors: that is the way to run code of our own in a world that pages
 * cannot touch. Its commands are
 * - `read 8000`: the page's title, so much of its text, and its elements
 * - `remember 1`: what the element is called. Notes under this number what it looks like, and what stands around it
 * - `unchanged 1`: finds the element only if it still looks like that, in the same document
 *
 * Answers are the text of an element that is in no document. The function runs inside the page, so it can use nothing from
 * outside itself. Pages can hide members of `document` and of forms behind fields of the same name, so `own` takes them
 * from where they are defined.
 */
export function createPageReader(): { queryAll(root: Element, command: string): Element[] } {
  const longestReadMs = 2_000;
  const mostElements = 60;
  const usable = 'a,button,input,textarea,select,[role],[contenteditable="true"],[tabindex]';
  const withoutText = new Set(
    'script style template noscript title desc defs select textarea video audio canvas iframe object'.split(' '),
  );
  const smallestPicture = 48;
  const longestAddress = 300;
  const remembered = new Map<string, string>();

  const own = <T extends object, Name extends keyof T>(type: { prototype: T }, name: Name, object: T): T[Name] => {
    const member = Reflect.get(type.prototype, name, object);
    return typeof member === 'function' ? member.bind(object) : member;
  };
  const attribute = (element: Element, name: string) => own(Element, 'getAttribute', element)(name) ?? '';
  const matches = (element: Element, selector: string) => own(Element, 'matches', element)(selector);
  const tagOf = (element: Element) => own(Element, 'localName', element).slice(0, 80);
  const oneLine = (text: string, length: number) => text.replace(/\s+/g, ' ').trim().slice(0, length);

  return {
    queryAll(root, command) {
      const [name, argument = ''] = command.trim().split(' ');
      if (name === 'read') return [answer(readPage(root, Number(argument)))];
      if (name === 'remember') {
        remembered.set(argument, surroundingsOf(root));
        return [answer(nameOf(root))];
      }
      return remembered.get(argument) === surroundingsOf(root) ? [root] : [];
    },
  };

  function answer(value: unknown): Element {
    const element = own(Document, 'createElement', document)('p');
    element.textContent = JSON.stringify(value);
    return element;
  }

  function readPage(root: Element, length: number): PageReading {
    const elements: BrowserInteractiveElement[] = [];
    let areElementsCut = false;
    const { text, isCut, isLate } = readText(root, length, (element) => {
      if (elements.length < mostElements) elements.push(describe(element));
      else areElementsCut = true;
      return !areElementsCut;
    });
    const title = own(Document, 'title', document).slice(0, 2_000);
    return { title, text, isTextCut: isCut, elements, areElementsCut: areElementsCut || isLate };
  }

  /**
   * The text as it can be seen, a line for each block. With `meet`, which hears of each usable element and says whether it
   * wants more, also with the addresses of links and pictures, and marks for headings and lists.
   */
  function readText(root: Element, length: number, meet?: (element: Element) => boolean) {
    const deadline = performance.now() + longestReadMs;
    const marks: string[] = [];
    const gaps = ['', ' ', '\t', '\n'];
    let [text, gap, isCut, isLate, wantsElements] = ['', 0, false, false, meet !== undefined];
    const write = (words: string) => {
      text += (text && gaps[gap]) + marks.join('') + words;
      gap = 0;
      marks.length = 0;
    };
    const leaveGap = (size: number) => {
      gap = Math.max(gap, size);
    };
    const writeText = (node: Text, isPreformatted: boolean) => {
      const room = length - text.length;
      // A text can have any length, and much of it can be blank.
      const data = node.substringData(0, 2 * room + 1_000);
      if (data.length < node.length) isCut = true;
      const words = isPreformatted ? data : data.replace(/\s+/g, ' ');
      if (!isPreformatted && words.startsWith(' ')) leaveGap(1);
      if (words.trim()) write((isPreformatted ? words : words.trim()).slice(0, room));
      if (words.trim().length > room) isCut = true;
      if (!isPreformatted && words.endsWith(' ')) leaveGap(1);
    };
    interface Level {
      nodes: ArrayLike<Node>;
      next: number;
      style: CSSStyleDeclaration;
      leave?: () => void;
    }
    const enter = (element: Element): Level | undefined => {
      const style = getComputedStyle(element);
      const { display } = style;
      const tag = tagOf(element);
      if (display === 'none' || withoutText.has(tag)) {
        if (display !== 'none') meetIfUsable(element, style);
        return undefined;
      }
      if (display !== 'contents' && !own(Element, 'checkVisibility', element)()) return undefined;
      meetIfUsable(element, style);
      const size = display === 'table-cell' ? 2 : /^(?:inline|contents|ruby)/.test(display) ? 0 : 3;
      leaveGap(size);
      const level: Level = { nodes: childrenOf(element), next: 0, style, leave: () => leaveGap(size) };
      if (!meet) return level;
      if (tag === 'br') leaveGap(3);
      if (tag === 'img') writePicture(element as HTMLImageElement);
      const address = tag === 'a' ? shortAddress((element as HTMLAnchorElement).href) : '';
      const mark = address ? '[' : tag === 'li' ? '- ' : /^h[1-6]$/.test(tag) ? `${'#'.repeat(Number(tag[1]))} ` : '';
      if (!mark) return level;
      const before = text.length;
      marks.push(mark);
      level.leave = () => {
        const name = address && oneLine(attribute(element, 'aria-label') || attribute(element, 'title'), 160);
        if (text.length === before && name && !isCut) write(name);
        if (text.length === before) marks.pop();
        else if (address) text += `](${address})`;
        leaveGap(size);
      };
      return level;
    };
    const meetIfUsable = (element: Element, { visibility }: CSSStyleDeclaration) => {
      if (!wantsElements || visibility !== 'visible' || !matches(element, usable)) return;
      if (tagOf(element) === 'a' && attribute(element, 'href')) return;
      const { width, height } = own(Element, 'getBoundingClientRect', element)();
      if (width >= 1 && height >= 1) wantsElements = meet!(element);
    };
    const writePicture = (picture: HTMLImageElement) => {
      const name = oneLine(picture.alt, 160);
      const isLarge = Math.min(picture.width, picture.height) >= smallestPicture;
      const address = isLarge ? shortAddress(picture.currentSrc || picture.src) : '';
      if (!isCut && (address || name)) write(address ? `![${name}](${address})` : name);
    };

    // Menus stand first on many pages, and would take the room of what the page is about.
    const main = meet && own(Element, 'querySelector', root)('main,[role="main"]');
    const nodes = main ? [main, root] : [root];
    const levels: Level[] = [{ nodes, next: 0, style: getComputedStyle(root) }];
    for (let level = levels.at(-1); level; level = levels.at(-1)) {
      if (text.length >= length) isCut = true;
      if (isCut && !wantsElements) break;
      if (performance.now() > deadline) {
        isLate = true;
        break;
      }
      const node = level.nodes[level.next];
      level.next += 1;
      if (!node) {
        level.leave?.();
        levels.pop();
      } else if (node instanceof Text) {
        const { visibility, whiteSpace } = level.style;
        if (!isCut && visibility === 'visible') writeText(node, /^(?:pre|break)/.test(whiteSpace));
      } else if (node instanceof Element && !(node === main && levels.length > 1)) {
        const inner = enter(node);
        if (inner) levels.push(inner);
      }
    }
    return { text, isCut: isCut || isLate, isLate };
  }

  /** The children as they are drawn: what a component has built instead of what stands between its tags. */
  function childrenOf(element: Element): ArrayLike<Node> {
    const shadow = own(Element, 'shadowRoot', element);
    if (shadow) return shadow.childNodes;
    if (matches(element, 'details:not([open])')) return own(Element, 'querySelectorAll', element)(':scope > summary');
    const assigned = element instanceof HTMLSlotElement ? element.assignedNodes() : [];
    return assigned.length > 0 ? assigned : own(Node, 'childNodes', element);
  }

  /** Shortens an address on the page's own site by the site's name. */
  function shortAddress(address: string): string {
    if (!/^https?:/.test(address) || address.length > longestAddress) return '';
    const path = address.startsWith(`${location.origin}/`) ? address.slice(location.origin.length) : '';
    // Those would be taken for folders of this machine, and left out.
    return path && !/^\/(?:home|Users|var)\//.test(path) ? path : address;
  }

  function describe(element: Element): BrowserInteractiveElement {
    const type = attribute(element, 'type').toLowerCase().slice(0, 80);
    const role = roleOf(element);
    const value = contentOf(element);
    const isChecked = element instanceof HTMLInputElement && ['checkbox', 'radio'].includes(type) && element.checked;
    return {
      role,
      name: oneLine(accessibleName(element), 160),
      tag: tagOf(element),
      ...(type && { type }),
      ...(value && { value }),
      ...(isChecked && { checked: true }),
      disabled: matches(element, '[disabled],[aria-disabled="true"]'),
    };
  }

  function contentOf(element: Element): string {
    if (element instanceof HTMLSelectElement) return oneLine(element.selectedOptions[0]?.text ?? '', 160);
    const isText =
      element instanceof HTMLTextAreaElement ||
      (element instanceof HTMLInputElement &&
        !['password', 'checkbox', 'radio', 'button', 'submit', 'reset', 'image', 'hidden'].includes(element.type));
    return isText ? element.value.slice(0, 160) : '';
  }

  function roleOf(element: Element): string {
    const role = attribute(element, 'role');
    if (role) return role.slice(0, 80);
    if (element instanceof HTMLAnchorElement && attribute(element, 'href')) return 'link';
    if (element instanceof HTMLButtonElement) return 'button';
    if (element instanceof HTMLTextAreaElement) return 'textbox';
    if (element instanceof HTMLSelectElement) return element.multiple || element.size > 1 ? 'listbox' : 'combobox';
    if (element instanceof HTMLInputElement) return roleOfInput(attribute(element, 'type').toLowerCase());
    const isEditable = element instanceof HTMLElement && own(HTMLElement, 'isContentEditable', element);
    return isEditable ? 'textbox' : tagOf(element);
  }

  function roleOfInput(type: string): string {
    if (['button', 'submit', 'reset', 'image'].includes(type)) return 'button';
    const roles: Record<string, string> = { range: 'slider', number: 'spinbutton', search: 'searchbox' };
    return roles[type] ?? (['checkbox', 'radio'].includes(type) ? type : 'textbox');
  }

  /** The name by which programs know it, and by which the agent can ask for it. */
  function accessibleName(element: Element): string {
    const labelledBy = attribute(element, 'aria-labelledby').trim().split(/\s+/).slice(0, 20);
    const labelling = labelledBy.map((id) => own(Document, 'getElementById', document)(id));
    return (
      textOfAll(labelling) ||
      attribute(element, 'aria-label') ||
      labelOf(element) ||
      attribute(element, 'alt') ||
      textOnButton(element) ||
      attribute(element, 'title') ||
      readText(element, 200).text ||
      attribute(element, 'placeholder')
    );
  }

  /** Who clicks a word on a button uses the button. */
  function nameOf(element: Element): ElementReading {
    if (matches(element, 'body')) return { role: 'page', name: '' };
    const used = own(Element, 'closest', element)(usable) ?? element;
    return { role: roleOf(used), name: visibleName(used) };
  }

  /** The name by which a user knows it. Whatever a page tells programs only comes last. */
  function visibleName(element: Element): string {
    const name =
      readText(element, 200).text ||
      textOnButton(element) ||
      labelOf(element) ||
      attribute(element, 'placeholder') ||
      accessibleName(element);
    return oneLine(name, 80);
  }

  function labelOf(element: Element): string {
    return 'labels' in element ? textOfAll(Array.from((element as HTMLInputElement).labels ?? []).slice(0, 20)) : '';
  }

  function textOnButton(element: Element): string {
    const isButton = element instanceof HTMLInputElement && ['button', 'submit', 'reset'].includes(element.type);
    return isButton ? element.value.slice(0, 200) : '';
  }

  function textOfAll(elements: readonly (Element | null)[]): string {
    return elements.flatMap((element) => (element ? [readText(element, 200).text] : [])).join(' ');
  }

  /** Clocks and banners elsewhere on the page may change, but not what the element belongs to. */
  function surroundingsOf(element: Element): string {
    const enoughText = 300;
    let around = own(Element, 'closest', element)('form, dialog, [role="dialog"], [role="alertdialog"]') ?? element;
    let parent = own(Node, 'parentElement', around);
    while (parent && readText(around, enoughText).text.length < enoughText) {
      around = parent;
      parent = own(Node, 'parentElement', around);
    }
    const fields = Array.from(own(Element, 'querySelectorAll', around)('input, select, textarea')).slice(0, 1_000);
    const attributes = (node: Element | null) =>
      ['href', 'action', 'formaction', 'method', 'type', 'aria-label', 'title', 'alt'].map(
        (name) => node && own(Element, 'getAttribute', node)(name),
      );
    return JSON.stringify([
      location.href,
      [nameOf(element), attributes(element)],
      attributes(own(Element, 'closest', element)('form, a')),
      readText(around, 20_000).text,
      fields.map((field) => {
        const { name, value, checked } = field as HTMLInputElement;
        return [name, value, checked];
      }),
    ]);
  }
}
