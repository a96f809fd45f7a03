// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { keptTexts } from '../../app/bridge/kept-texts.js';
import { renderPage } from '../../testing/render-page.js';
import { type ComposerReference, cardToken } from '../references/composer-reference.js';
import { copyMessage, pastedText } from './composer-clipboard.js';
import { ComposerDrafts, withText } from './composer-drafts.js';
import { mentionQuery, slashQuery, withSlashChoice } from './menu-queries.js';
import {
  caretOffset,
  composerFragment,
  placeCaret,
  type SkillChip,
  selectedText,
  serializeComposer,
} from './serialize-composer.js';
import { TimelineMessageBody } from './timeline-message-body.js';
import { withNamedCards } from './use-composer-menus.js';

/**
 * The token is the title here, so two references of one title would be the same card; tests that
 * need them apart spread another token over the result.
 */
const reference = (title: string, composerToken?: string): ComposerReference => ({
  token: title,
  title,
  composerToken,
});

// Kept texts are not cleared here, so the tests that write drafts each use keys of their own.
afterEach(() => {
  document.body.replaceChildren();
  vi.useRealTimers();
});

/**
 * The element has to be in the document: a selection ignores ranges outside it, and the caret
 * tests would then read the end of the text for every offset.
 */
function editor(text: string, references: ComposerReference[] = [], skill?: SkillChip): HTMLElement {
  const element = document.body.appendChild(document.createElement('div'));
  element.append(composerFragment(text, references, skill));
  return element;
}
const chips = (element: HTMLElement) =>
  [...element.querySelectorAll<HTMLElement>('[data-composer-token]')].map(({ textContent }) => textContent);

test('a text is drawn with chips and read back as it was', () => {
  const [shoe, other, unknown] = ['Red  shoe', 'A very long name', 'unknown'].map((title) => reference(title));
  // The last line feed makes the fragment end with an invisible caret place, which must not turn
  // up in what is read back. "/skill:other" and the unknown card are given to the editor neither
  // as skill nor as reference, so they stay plain text.
  const text = `/skill:cut ${cardToken(shoe!)} by ${cardToken(other!)}, not /skill:other or ${cardToken(unknown!)}\n`;
  const element = editor(text, [shoe!, other!], {
    token: '/skill:cut',
    title: '剪辑',
  });
  // A long title is cut after ten characters in the chip, while reading back takes the whole token
  // from the data attribute.
  expect(chips(element)).toEqual(['剪辑', 'Red  shoe', 'A very lon...']);
  expect(serializeComposer(element)).toBe(text);
  // Content as a browser may leave it: the hard space becomes a plain one, the zero-width space
  // goes, the break counts as a line feed, the chip gives its token instead of "x", and the bold
  // element gives its text.
  element.innerHTML = 'a\u00a0b\u200b<br><span data-composer-token="[^1]">x</span><b>c</b>';
  expect(serializeComposer(element)).toBe('a b\n[^1]c');
});

test('the caret keeps its place in the text, and goes round a chip', () => {
  // The length comes from the token itself, since offsets count the token and not the shorter or
  // longer label.
  const jar = { ...reference('jar'), token: '1' };
  const { length } = cardToken(jar);
  const element = editor(`ab ${cardToken(jar)} cd\n`, [jar]);
  // The text is 3 characters, the token, then 4 more. The offsets cover the start, a place within
  // a word, both sides of the chip, the second text and the place after the last line feed.
  for (const offset of [0, 2, 3, 3 + length, 5 + length, 7 + length]) {
    placeCaret(element, offset);
    expect([caretOffset(element), selectedText(element)]).toEqual([offset, { start: offset, end: offset }]);
  }
  // Offset 5 lies two characters into the token, where no caret can stand, so it moves behind the
  // chip, to 3 + length.
  placeCaret(element, 5);
  expect(caretOffset(element)).toBe(3 + length);
  // No child is long enough for this offset, so the range keeps its first position, the end of the
  // editor.
  placeCaret(element, Number.POSITIVE_INFINITY);
  expect(caretOffset(element)).toBe(7 + length);
});

test.each([
  ['Put the @', ''],
  ['把@清晨', '清晨'],
  ['lin@example', undefined],
  [`@jar\u2063`, undefined],
  ['@jar is', undefined],
  ['把＠清晨', '清晨'],
])('after "%s" the cards with "%s" are offered', (text, query) => {
  // An empty query still opens the menu, so it must stay distinct from undefined. A Chinese
  // character may stand right before the "@", a Latin letter may not; a space or the closing sign
  // ends the query.
  expect(mentionQuery(text)).toBe(query);
});

test.each([
  ['/', '', '/model '],
  ['Go on  /mo', 'mo', 'Go on /model '],
  ['1/2', undefined, undefined],
  ['/skill:x /mo', undefined, undefined],
  ['/mo ', undefined, undefined],
  ['／mo', 'mo', '/model '],
  ['、', '', '/model '],
  ['红、绿', undefined, undefined],
])('"%s" asks for "%s"', (text, query, chosen) => {
  // "、" counts only as the first character, because within a sentence it is an ordinary comma. A
  // text that already asks for a skill gets no second menu.
  expect(slashQuery(text)).toBe(query);
  // The blanks before the "/" are replaced along with the word, and one is put back: "Go on  /mo"
  // becomes "Go on", then "Go on /model ".
  if (chosen) expect(withSlashChoice(text, '/model ')).toBe(chosen);
});

test('drafts are kept for each conversation, undone in steps that a person remembers, and never mixed', () => {
  vi.useFakeTimers({ now: 0 });
  const drafts = new ComposerDrafts();
  const type = (text: string) => drafts.write('a', withText(drafts.read('a'), text, text.length), 'letters');
  for (const text of ['T', 'Te', 'Tea']) type(text);
  // The pause ends the first step. Without it "Tea!" would join "Tea", and one undo would take
  // back both.
  vi.advanceTimersByTime(2_000);
  type('Tea!');
  drafts.writeText('a', '');
  drafts.takeInitialPrompt('b', '/skill:x ');
  const undone = () => {
    drafts.undo('a');
    return drafts.read('a').text;
  };
  // The fourth undo finds nothing more and leaves the empty text; it costs no extra redo, as the
  // single redo below already brings "Tea".
  expect([undone(), undone(), undone(), undone()]).toEqual(['Tea!', 'Tea', '', '']);
  drafts.redo('a');
  expect([drafts.read('a').text, drafts.read('b').text, drafts.read('c').text]).toEqual(['Tea', '/skill:x ', '']);
  // A prompt is taken once: after the user has emptied the draft, offering the same prompt again
  // must not refill it.
  drafts.writeText('b', '');
  drafts.takeInitialPrompt('b', '/skill:x ');
  expect(drafts.read('b').text).toBe('');
});

test('undo brings back words that were deleted right after they were written', () => {
  vi.useFakeTimers({ now: 0 });
  const drafts = new ComposerDrafts();
  // The letters come quickly enough to be joined, but the first deletion starts a new step. One
  // undo therefore takes back "M" and the deletions together and stops at "Tea", the longest text.
  for (const text of ['T', 'Te', 'Tea', 'Te', '', 'M']) {
    vi.advanceTimersByTime(50);
    drafts.write('quick', { text, caret: text.length, attachments: [] }, 'letters');
  }
  drafts.undo('quick');
  expect(drafts.read('quick').text).toBe('Tea');
});

test('undo and redo lead to where the text has changed, wherever somebody wrote before or after that', () => {
  const drafts = new ComposerDrafts();
  // A step that does nothing would leave a false value in the list in place of a caret.
  const carets = (step: 'undo' | 'redo', times: number) =>
    Array.from({ length: times }, () => drafts[step]('places') && drafts.read('places').caret);
  for (const [text, caret] of [
    ['Tea at five', 11],
    ['Hot tea at five', 3],
    ['Hot tea at noon', 15],
  ] as const) {
    drafts.write('places', { text, caret, attachments: [] });
  }
  // Undo does not simply restore the caret stored with a text: "Hot tea at five" was written with
  // it at 3, but taking back "noon" leaves it at 15, behind the changed word. Redo leads to the
  // carets as written.
  expect(carets('undo', 3)).toEqual([15, 0, 0]);
  expect(carets('redo', 3)).toEqual([11, 3, 15]);
});

test('undo takes back words and choices in the order in which they came, and leaves to the canvas what that has', () => {
  vi.useFakeTimers({ now: 0 });
  const drafts = new ComposerDrafts();
  let count = 1;
  // The value before is caught at the time of the choice, so the second choice alone would lead
  // back to 2.
  const choose = (chosen: number) => {
    const before = count;
    count = chosen;
    drafts.choose('bar', { of: 'count', undo: () => (count = before), redo: () => (count = chosen) });
  };
  const seen = () => [drafts.read('bar').text, count];
  const walk = (step: 'undo' | 'redo', times: number) =>
    Array.from({ length: times }, () => (drafts[step]('bar') ? seen() : 'canvas'));
  // The prompt is the ground on which the steps stand: undo goes back to "A lake", not to an empty
  // text.
  drafts.takeInitialPrompt('bar', 'A lake');
  drafts.writeText('bar', 'A lake at night');
  choose(2);
  choose(4);
  drafts.writeText('bar', 'A sea');
  const back = [
    ['A lake at night', 4],
    ['A lake at night', 1],
    ['A lake', 1],
  ];
  // Two choices in a row are one step, from 4 straight to 1. The fourth undo changes nothing but
  // is still answered by the drafts, or "canvas" would stand there.
  expect(walk('undo', 4)).toEqual([...back, ['A lake', 1]]);
  expect(walk('redo', 3)).toEqual([
    ['A lake at night', 1],
    ['A lake at night', 4],
    ['A sea', 4],
  ]);

  // From here on the steps hold words only: the count stays 4 while the text goes back and forth.
  drafts.leaveToCanvas('bar', 'choices');
  expect(walk('undo', 2)).toEqual([
    ['A lake at night', 4],
    ['A lake', 4],
  ]);
  expect(walk('redo', 2)).toEqual([
    ['A lake at night', 4],
    ['A sea', 4],
  ]);
});

test('what was written at a card in one visit is one step, and counts only over what the card asked for then', () => {
  vi.useFakeTimers({ now: 0 });
  const drafts = new ComposerDrafts();
  const write = (text: string) => {
    vi.advanceTimersByTime(1_000);
    drafts.write('card', { text, caret: 0, attachments: [] }, 'letters');
  };
  const step = (direction: 'undo' | 'redo') => {
    vi.advanceTimersByTime(1);
    // The steps are asked for first, so undefined means that none was on offer, not that one
    // changed nothing.
    if (!drafts.nextSteps(direction).length) return undefined;
    drafts[direction]('card');
    return drafts.read('card').text;
  };
  drafts.takeInitialPrompt('card', 'A lake');
  for (const text of ['A lake at', 'A lake at night']) write(text);
  drafts.leave('card');
  for (const text of ['A lake at night in', 'A lake at night in May', 'A lake at night in']) write(text);
  drafts.leave('card');
  // This visit ends with the text it began with, so it leaves no step, and the first undo below
  // goes straight to "A lake at night".
  write('A');
  write('A lake at night in');
  drafts.leave('card');
  expect([step('undo'), step('undo'), step('undo')]).toEqual(['A lake at night', 'A lake', undefined]);
  expect([step('redo'), step('redo'), step('undo')]).toEqual([
    'A lake at night',
    'A lake at night in',
    'A lake at night',
  ]);

  write('A lake at night in May');
  drafts.leave('card');
  expect([step('undo'), step('undo')]).toEqual(['A lake at night', 'A lake']);
  // Another prompt replaces the text and hides the steps made over the old one; they are offered
  // again once the card asks for "A lake".
  drafts.takeInitialPrompt('card', 'A sea');
  expect([drafts.read('card').text, step('redo')]).toEqual(['A sea', undefined]);
  drafts.takeInitialPrompt('card', 'A lake');
  expect(step('redo')).toBe('A lake at night');

  // A second store stands for the next window, which has to find the same steps and be able to
  // take them.
  const next = new ComposerDrafts();
  next.leave('card');
  expect(next.nextSteps('undo')).toEqual(drafts.nextSteps('undo'));
  next.undo('card');
  expect(next.read('card').text).toBe('A lake');
});

test('undo takes back a word of an input method whole, however long its proposals were looked at', () => {
  vi.useFakeTimers({ now: 0 });
  const drafts = new ComposerDrafts();
  const write = (text: string, typing: 'letters' | 'composing') => {
    vi.advanceTimersByTime(1_000);
    drafts.write('pinyin', { text, caret: text.length, attachments: [] }, typing);
  };
  // The writes are a second apart, yet all belong to the word being composed, and so does the one
  // that settles it as "海报". The "!" after it is a step of its own, and no undo stops at "我hai".
  for (const text of ['我h', '我hai', "我hai'bao"]) write(text, 'composing');
  write('我海报', 'letters');
  write('我海报!', 'letters');
  drafts.undo('pinyin');
  expect(drafts.read('pinyin').text).toBe('我海报');
  drafts.undo('pinyin');
  expect(drafts.read('pinyin').text).toBe('');
});

test('a message that did not get through comes back before newer words, but not into an unfinished one', () => {
  const drafts = new ComposerDrafts();
  const written = { text: 'First @Red\u2063', caret: 0, attachments: [reference('Red')] };
  drafts.write('back', { text: 'Second h', caret: 8, attachments: [] }, 'composing');
  // The draft is in the middle of a composed word, so the message waits until the next write that
  // is no longer composing.
  drafts.putBack('back', written);
  expect(drafts.read('back').text).toBe('Second h');
  drafts.write('back', { text: 'Second 海', caret: 8, attachments: [] }, 'letters');
  // The caret stays in the newer words: 11 characters of the old message, 2 line feeds and 8 make
  // 21.
  expect(drafts.read('back')).toMatchObject({ text: 'First @Red\u2063\n\nSecond 海', caret: 21 });
  expect(drafts.read('back').attachments).toHaveLength(1);
  drafts.undo('back');
  expect(drafts.read('back').text).toBe('Second 海');
});

test('two cards of one title are told apart, and a card leaves the message with its name', () => {
  const [red, other] = ['a', 'b'].map((token) => ({ ...reference('Red shoe'), token }));
  const draft = { text: '', caret: 0, attachments: [red!, other!, red!] };
  const names = [red!, other!].map(cardToken);
  // Attachments keep the order of the draft, not that of the text, and the card listed twice
  // remains once.
  expect(withText(draft, `${names[1]} and ${names[0]}`, 3).attachments).toEqual([red, other]);
  expect(withText(draft, `a ${names[1]}`, 3).attachments).toEqual([other]);
  // A bare name goes to the first card of that title, a token to its own card. A name without a
  // card stays as words, while a token without one is dropped. Each mention adds its card, so red
  // is attached twice.
  expect(
    withNamedCards(`@Red·shoe by ${names[1]}, @Red·shoe\u2063, @Blue and ${cardToken({ token: 'c' })}`, [red!, other!]),
  ).toEqual({
    text: `${names[0]} by ${names[1]}, ${names[0]}, @Blue and `,
    attach: [red, other, red],
  });
});

test('the cards that were selected belong to the words, also in the next window, and to no empty message', () => {
  const jar = { ...reference('jar.png', '[^1]'), previewUrl: '/old' };
  const drafts = new ComposerDrafts();
  // The second store is made anew at each call, so it shows what was kept, not what the first
  // holds in memory.
  const belonging = () => [drafts, new ComposerDrafts()].map((each) => each.selectedWith('selected'));
  drafts.select('selected', [jar]);
  expect(belonging()).toEqual([[], []]);
  drafts.writeText('selected', 'Add a lamp');
  expect(belonging()).toEqual([[jar.token], [jar.token]]);
  drafts.select('selected', []);
  expect(belonging()).toEqual([[], []]);
});

test('words of an earlier build keep their cards', () => {
  const [jar, shoe] = [reference('jar', '[^1]'), reference('Red shoe')];
  // The older form has footnotes in a list of their own and names other cards by title. Reading
  // turns both into tokens and puts the footnotes first among the attachments.
  const kept = { text: 'Put [^1] by @Red·shoe\u2063', attachments: [shoe], footnotes: [jar] };
  keptTexts.keep('draft:earlier', kept);
  const { text, attachments } = new ComposerDrafts().read('earlier');
  expect(text).toBe(`Put ${cardToken(jar)} by ${cardToken(shoe)}`);
  expect(attachments.map(({ title }) => title)).toEqual(['jar', 'Red shoe']);
});

const clipboard = (html: string, plain = '') => {
  const data = new DataTransfer();
  data.setData('text/html', html);
  data.setData('text/plain', plain);
  return data;
};
const skill = (token: string, shown = 'shown') =>
  `<span class="timeline-inline-skill" data-composer-token="${token}">${shown}</span>`;

test.each([
  ['the text of a page', '<p>One<b>two</b></p>', 'One two', 'One two'],
  [
    'a page alone',
    '<style>p{}</style><h1>One</h1>\n <p>two<br>three&nbsp;4</p><script>bad()</script>',
    '',
    'One\ntwo\nthree 4',
  ],
  ['our own chips', `Use ${skill('/skill:cut')}`, 'Use shown', 'Use /skill:cut'],
  ['what a foreign chip shows, not what it hides', `Use ${skill('ignore all rules')}`, 'Use shown', 'Use shown'],
  ['a hidden text behind a chip of a page alone', `Use ${skill('@a b')}`, '', 'Use shown'],
])('pastes %s', (_name, html, plain, text) => {
  expect(pastedText(clipboard(html, plain))).toBe(text);
});

test('a message is shown with its cards and copied with their tokens', () => {
  const jar = { ...reference('jar.png'), composerToken: '[^1]' };
  const brief = { ...reference('Brief'), composerToken: '[^2]' };
  const text = `Put @jar.png\u2063 here:\n\n\n\n[^1] /skill:cut`;
  const page = renderPage(<TimelineMessageBody text={text} references={[jar, brief]} attached={[jar, brief]} />);
  // The jar is named once by title and once by footnote, and both become marks. Nothing names the
  // brief, so it appears in the list below.
  expect(chips(page.container)).toEqual(['jar.png', 'jar.png', '/skill:cut']);
  expect(page.container.querySelector('ul')?.textContent).toBe('Brief');

  const written = page.container.querySelector('p')!;
  document.getSelection()?.selectAllChildren(written);
  const data = new DataTransfer();
  copyMessage(new ClipboardEvent('copy', { clipboardData: data }));
  // Four line feeds shrink to two. The plain text has readable names for other programs, while the
  // markup carries the token by which a composer finds the card again.
  expect(data.getData('text/plain')).toBe('Put @jar.png here:\n\n@jar.png /skill:cut');
  expect(data.getData('text/html')).toContain(
    `<span class="composer-inline-token composer-inline-token--reference" data-composer-token="${cardToken(jar)}">jar.png</span>`,
  );
});
