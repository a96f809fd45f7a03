// @vitest-environment happy-dom
import { act } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { isModalLayerOpen, lockBodyScroll, PresenceLayer } from './presence-layer.js';
import { usePresenceTransition } from './use-presence-transition.js';

let reducedMotion = false;
beforeEach(() => {
  vi.useFakeTimers();
  // The arrow reads the flag at each call, so a test can still set it in its own body, after this
  // hook has run, provided it does so before it renders.
  vi.stubGlobal('matchMedia', () => ({ matches: reducedMotion, addEventListener() {}, removeEventListener() {} }));
});
afterEach(() => {
  // The flag belongs to the module: left at true, it would take the transitions away from the
  // tests that follow.
  reducedMotion = false;
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The timers set React state, and act has it drawn before the next expectation reads the page.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTime(ms));

const phases: string[] = [];
function Probe({ value }: { value?: string }) {
  const presence = usePresenceTransition(value);
  phases.push(`${presence.phase} ${presence.value ?? ''}`.trim());
  return presence.value;
}
/**
 * Empties the log while reading it, so that the next test starts with none. Only neighbours are
 * compared: "closed, closed, open menu, closed" becomes "closed, open menu, closed", and a phase
 * that comes back later still counts.
 */
const seenPhases = () => phases.splice(0).filter((phase, index, all) => phase !== all[index - 1]);

test('a value enters, is replaced without entering again, and stays drawn while it leaves', () => {
  const page = renderPage(<Probe />);
  page.rerender(<Probe value="menu" />);
  pass(50);
  page.rerender(<Probe value="other" />);
  page.rerender(<Probe />);
  // Together with the 1 ms below this makes 180: at 179 the layer must still draw "other", though
  // the prop is already gone, and at 180 nothing.
  pass(179);
  expect(page.container.textContent).toBe('other');
  pass(1);
  expect(page.container.textContent).toBe('');
  expect(seenPhases()).toEqual(['closed', 'opening menu', 'open menu', 'open other', 'closing other', 'closed']);
});

test('a value that comes back while leaving enters again; one that was there from the start is open', () => {
  const page = renderPage(<Probe value="menu" />);
  page.rerender(<Probe />);
  // Stops short of the 180 ms that leaving takes. The long wait further down would show a "closed"
  // if the timer of the interrupted leaving still fired.
  pass(100);
  page.rerender(<Probe value="menu" />);
  pass(500);
  expect(seenPhases()).toEqual(['open menu', 'closing menu', 'opening menu', 'open menu']);
});

test('with reduced motion nothing enters or leaves', () => {
  reducedMotion = true;
  const page = renderPage(<Probe />);
  page.rerender(<Probe value="menu" />);
  page.rerender(<Probe />);
  // No time has passed in this test, so both changes must come without a timer.
  expect(seenPhases()).toEqual(['closed', 'open menu', 'closed']);
});

test('the body scrolls again when every lock is released, each only once', () => {
  document.body.style.overflow = 'scroll';
  const first = lockBodyScroll();
  const second = lockBodyScroll();
  first();
  // If this repeated call counted as the release of the second lock, the body would be back at
  // "scroll" on the next line.
  first();
  expect(document.body.style.overflow).toBe('hidden');
  second();
  expect(document.body.style.overflow).toBe('scroll');
});

function Dialog({ open, buttons = ['First', 'Last'] }: { open: boolean; buttons?: string[] }) {
  return (
    <>
      <button type="button" id="opener">
        Open
      </button>
      <PresenceLayer value={open || undefined} modal>
        {() =>
          buttons.map((name) => (
            <button key={name} type="button">
              {name}
            </button>
          ))
        }
      </PresenceLayer>
    </>
  );
}

test('a modal layer takes the focus, keeps Tab and what is marked inside, and gives the focus back', () => {
  const page = renderPage(<Dialog open={false} />);
  const focused = () => document.activeElement?.textContent;
  // Sends the key to whatever has the focus and answers whether a handler has claimed it. Without
  // cancelable, defaultPrevented would stay false.
  const press = (key: string, modifiers: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent('keydown', { key, ...modifiers, bubbles: true, cancelable: true });
    act(() => void document.activeElement?.dispatchEvent(event));
    return event.defaultPrevented;
  };
  const tab = (shiftKey = false) => press('Tab', { shiftKey });
  page.container.querySelector<HTMLElement>('#opener')?.focus();
  expect(isModalLayerOpen()).toBe(false);
  page.rerender(<Dialog open />);
  expect(isModalLayerOpen()).toBe(true);
  pass(100);
  expect(focused()).toBe('First');
  // A dispatched event moves no focus by itself. From the first button Tab is left to the browser,
  // and only a step over either end is claimed and led round to the other.
  expect(tab()).toBe(false);
  expect(tab(true)).toBe(true);
  expect(focused()).toBe('Last');
  expect(tab()).toBe(true);
  expect(focused()).toBe('First');
  expect(press('a', { ctrlKey: true })).toBe(true);
  // The opener's "Open" is missing here, so the selection was kept to the layer.
  expect(String(getSelection())).toBe('FirstLast');

  page.rerender(<Dialog open={false} />);
  expect(page.container.querySelector('.is-closing')?.hasAttribute('inert')).toBe(true);
  pass(200);
  expect(focused()).toBe('Open');
  expect(isModalLayerOpen()).toBe(false);

  // Nothing had it before, and an earlier opener is none now.
  page.container.querySelector<HTMLElement>('#opener')?.blur();
  page.rerender(<Dialog open />);
  pass(100);
  page.rerender(<Dialog open={false} />);
  pass(200);
  expect(document.activeElement).toBe(document.body);
});

function Note({ open }: { open: boolean }) {
  return (
    <PresenceLayer value={open || undefined} modal>
      {() => (
        <>
          <button type="button">Close</button>
          {/* biome-ignore lint/a11y/noAutofocus: as in a dialog for writing. */}
          <textarea autoFocus />
        </>
      )}
    </PresenceLayer>
  );
}

test('a dialog that opens again while it leaves has its focus where it begins', () => {
  const page = renderPage(<Note open />);
  // Takes the focus away from the text area, so that it can only be there at the end if opening
  // again has put it there.
  page.container.querySelector('button')?.focus();
  page.rerender(<Note open={false} />);
  pass(100);
  page.rerender(<Note open />);
  pass(100);
  expect(document.activeElement?.tagName).toBe('TEXTAREA');
});
