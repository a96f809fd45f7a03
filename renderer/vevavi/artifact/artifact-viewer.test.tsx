// @vitest-environment happy-dom
import { act } from 'react';
import { createPortal } from 'react-dom';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { assetTokenOutdated } from '../../../shared/contracts/desktop.js';
import type { RuntimeFailure } from '../../../shared/contracts/runtime-messages.js';
import { openVevavi } from '../../testing/open-vevavi.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import { unsavedTexts } from '../context/unsaved-texts.js';
import { ArtifactContentPane } from './artifact-content-pane.js';

/**
 * The name doubles as the id and as the end of the address. `previewUrl: undefined` in `more`
 * takes the address away again.
 */
const asset = (name: string, kind: ArtifactItem['kind'], more: Partial<ArtifactItem> = {}): ArtifactItem => ({
  id: name,
  name,
  kind,
  previewUrl: `ambrel-asset://preview/${name}`,
  ...more,
});
const withItem = (id: string, item: ArtifactItem) => sampleNode({ id, data: { title: id, items: [item] } });
const text = (id: string, description: string) =>
  sampleNode({ id, kind: 'instruction', data: { title: id, contentKind: 'text', items: undefined, description } });

/**
 * The picture is the source of the edge that `open` draws to `brief`, so its id is expected among
 * the sources of that text. Its token `old` is the one that expires in the last test.
 */
const nodes = [
  text('brief', 'One jar.'),
  text('story', 'The keeper.'),
  withItem('picture', asset('picture.png', 'image', { width: 400, height: 300, exportToken: 'old' })),
  withItem('film', asset('film.mp4', 'video')),
];
const refusal: RuntimeFailure = {
  diagnostic: 'The canvas has changed since',
  error: { category: 'runtime_conflict', source: 'system' },
};

// Unsaved texts outlive a page, and some tests rest on that. Without this reset, what one test
// leaves behind would open in the next.
beforeEach(() => {
  for (const { id } of nodes) unsavedTexts.keep(id, { text: '', over: '' });
});

async function open() {
  const page = await openVevavi({ nodes, edges: [{ id: 'edge', source: 'picture', target: 'brief' }] });
  // A layer that is fading out is inert and does not count, so this is null as soon as the viewer
  // begins to close.
  const viewer = () => page.container.querySelector<HTMLElement>('.renderer-presence-layer:not([inert]) .viewer');
  // Undefined both without a viewer and for a viewer that has no field to write in.
  const field = () => viewer()?.querySelector('textarea') ?? undefined;
  return {
    ...page,
    viewer,
    field,
    // The click selects the card; Enter goes to the body, as a key of the canvas.
    async view(nodeId: string) {
      await page.click(nodeId);
      await page.key('Enter', {}, document.body);
    },
    write: (written: string) => page.user.write('Edit Text Node content', written),
    // The viewer may still be open afterwards: a refused save keeps it there, and some tests
    // expect just that.
    async leave() {
      await page.user.press('Close the preview');
      // Keys belong to the canvas again when the viewer has faded.
      await act(() => new Promise((resolve) => setTimeout(resolve, 250)));
    },
    // Gathers all such commands since the page was opened, so later checks look at the last one or
    // at the whole list.
    written: () => page.sent('vevavi.node.fillText').map((command) => [command.nodeId, command.text]),
    fillElsewhere: (nodeId: string, filled: string) =>
      page.changeElsewhere({
        type: 'vevavi.node.fillText',
        sessionId: 'session-1',
        nodeId,
        text: filled,
        sourceNodeIds: [],
      }),
  };
}

test('a text is written into its card, with the cards that it rests on', async () => {
  const page = await open();
  await page.view('brief');
  // The field has the focus at once, without another click.
  expect(document.activeElement).toBe(page.field());
  // The size matters for the key below: maximized, saving leaves the viewer open.
  await page.user.press('Maximize the viewer');
  await page.write('One jar, three places. ');
  await page.key('Enter', { ctrlKey: true });
  // The space at the end is cut off in the command, and the source comes from the edge between
  // picture and text.
  expect(page.sent('vevavi.node.fillText')).toEqual([
    {
      type: 'vevavi.node.fillText',
      sessionId: 'session-1',
      nodeId: 'brief',
      text: 'One jar, three places.',
      sourceNodeIds: ['picture'],
    },
  ]);
  expect(page.viewer()?.textContent).toContain('Saved');
  // Who goes on writing does not lose the space before the next word.
  expect(page.field()?.value).toBe('One jar, three places. ');
  // At the card, saving ends the writing. A text that the card has already is no step for undo.
  await page.user.press('Restore the viewer size');
  await page.key('Enter', { ctrlKey: true });
  expect(page.viewer()).toBeNull();
  // Trimmed, the field equals the description of the card, so `writeText` reports success without
  // a second command.
  expect(page.sent('vevavi.node.fillText')).toHaveLength(1);
});

test('a text that is again as before it was saved last takes that step back', async () => {
  const page = await open();
  await page.view('brief');
  await page.user.press('Maximize the viewer');
  await page.write('One jar. Two.');
  await page.key('Enter', { ctrlKey: true });
  await page.write('One jar.');
  await page.leave();
  expect(page.viewer()).toBeNull();
  // The second text equals the one before the last save, and that save is still the next step to
  // undo. So `writeText` sends a restore instead of filling the card again.
  expect(page.written()).toEqual([['brief', 'One jar. Two.']]);
  expect(page.sent('vevavi.history.restore')).toMatchObject([{ direction: 'undo' }]);
});

test('whoever writes on a card that the agent moves to the trash hears where it went', async () => {
  const page = await open();
  await page.view('story');
  await page.write('The keeper wak');
  // The card goes while words are unsaved. The viewer closes without a press, and the notice is
  // the only hint to where the text can be found.
  await page.changeElsewhere({ type: 'vevavi.node.remove', sessionId: 'session-1', nodeIds: ['story'] });
  expect(page.viewer()).toBeNull();
  expect(page.container.textContent).toContain('has been moved to the trash');
});

test('whoever deletes all words of a card and leaves hears that they stay', async () => {
  const page = await open();
  await page.view('story');
  await page.write('');
  await page.leave();
  // An emptied field is not sent. The dialog closes all the same and then tells that the old words
  // stay.
  expect(page.written()).toEqual([]);
  expect(page.container.textContent).toContain('An empty text is not saved');
});

test('closing the viewer saves what was written, and sends nothing when nothing was', async () => {
  const page = await open();
  await page.view('brief');
  await page.leave();
  expect(page.viewer()).toBeNull();
  expect(page.written()).toEqual([]);
  await page.view('brief');
  await page.write('Two jars.');
  // In the field the space bar belongs to the text; elsewhere in the viewer it would close it.
  await page.key(' ', {}, page.field());
  expect(page.viewer()).not.toBeNull();
  await page.key('Escape', {}, page.field());
  expect(page.viewer()).toBeNull();
  // Only the second visit sent something. Escape saves just as the button does.
  expect(page.written()).toEqual([['brief', 'Two jars.']]);
});

test('whoever has begun a new line goes on there, unless the card says something else by then', async () => {
  const page = await open();
  await page.view('brief');
  await page.write('Mugs 12\n');
  await page.leave();
  await page.view('brief');
  // The card holds the trimmed `Mugs 12`, yet the field returns with its line break, so writing
  // goes on where it stopped.
  expect(page.field()?.value).toBe('Mugs 12\n');
  await page.leave();
  // The second leaving adds no command, since the line break alone is no change.
  expect(page.written()).toEqual([['brief', 'Mugs 12']]);
  await page.fillElsewhere('brief', 'Bowls 20');
  await page.view('brief');
  expect(page.field()?.value).toBe('Bowls 20');
  // The words had been saved before the card changed, so there is nothing to bring back.
  expect(page.container.textContent).not.toContain('Bring it back');
});

test('what is being written stays while the card changes elsewhere, and neither text replaces the other by itself', async () => {
  const page = await open();
  await page.view('brief');
  await page.fillElsewhere('brief', 'The first of the agent.');
  // As long as nobody has written, the field follows the card. After `Mine.` it no longer does.
  expect(page.field()?.value).toBe('The first of the agent.');
  await page.write('Mine.');
  await page.fillElsewhere('brief', 'The second of the agent.');
  expect(page.field()?.value).toBe('Mine.');
  // Switches between the two texts without saving either.
  await page.user.press('Show the other text');
  expect(page.field()?.value).toBe('The second of the agent.');
  await page.user.press('Bring it back');
  expect(page.field()?.value).toBe('Mine.');
  // The card changes once more after `Mine.` was brought back, so this newest text has not been
  // seen when the viewer closes.
  await page.fillElsewhere('brief', 'The third of the agent.');
  await page.leave();
  // The last command still carries the agent's text: leaving did not send `Mine.` over it.
  expect(page.written().at(-1)).toEqual(['brief', 'The third of the agent.']);

  await page.view('brief');
  expect(page.field()?.value).toBe('The third of the agent.');
  // Now the third text has been on screen, so bringing `Mine.` back is a choice against it, and
  // leaving saves it.
  await page.user.press('Bring it back');
  expect(page.field()?.value).toBe('Mine.');
  await page.leave();
  expect(page.written().at(-1)).toEqual(['brief', 'Mine.']);
});

test('a text that cannot be saved is kept, also when the window closes', async () => {
  const page = await open();
  page.desktop.answerCommand('vevavi.node.fillText', () => {
    throw refusal;
  });
  await page.view('brief');
  await page.write('Kept.');
  await page.leave();
  // The first attempt to leave fails and keeps the viewer open with the words in it.
  expect(page.field()?.value).toBe('Kept.');
  await page.leave();
  expect(page.viewer()).toBeNull();
  // The second attempt closes without sending again, so the count stays at one.
  expect(page.written()).toHaveLength(1);
  page.unmount();

  // A new page with a desktop that does not refuse. The text survives because the store of unsaved
  // texts is not part of the page.
  const next = await open();
  await next.view('story');
  // The kept text belongs to `brief` alone and must not turn up in another card.
  expect(next.field()?.value).toBe('The keeper.');
  await next.leave();
  await next.view('brief');
  expect(next.field()?.value).toBe('Kept.');
  await next.leave();
  // Opening and leaving is enough to save the kept text, once the host accepts it.
  expect(next.written()).toEqual([['brief', 'Kept.']]);
  await next.view('brief');
  expect(next.field()?.value).toBe('Kept.');
  expect(next.container.textContent).not.toContain('Bring it back');
});

test('an unsaved text stands on its card, and outlasts what is written there after the card has changed', async () => {
  const page = await open();
  // `over` is the text that the words were written on. It equals the card here, so the card shows
  // the unsaved words. The change runs in `act` because the card renders anew.
  await act(async () => unsavedTexts.keep('brief', { text: 'Many pages.', over: 'One jar.' }));
  expect(page.card('brief').textContent).toContain('UnsavedMany pages.');
  await page.fillElsewhere('brief', 'Two jars.');
  // The card has moved on from `One jar.`, so it shows its own new text but keeps the mark.
  expect(page.card('brief').textContent).toContain('UnsavedTwo jars.');
  await page.view('brief');
  await page.write('Two jars!');
  // The page goes without a leaving, so `Two jars!` has not been saved to the card.
  page.unmount();

  const next = await open();
  // The new page starts from `One jar.` again. The card must first say `Two jars.`, the text that
  // `Two jars!` was written on.
  await next.fillElsewhere('brief', 'Two jars.');
  await next.view('brief');
  expect(next.field()?.value).toBe('Two jars!');
  // The older `Many pages.` was kept behind the newer words, and it can be fetched or discarded by
  // itself.
  await next.user.press('Bring it back');
  expect(next.field()?.value).toBe('Many pages.');
  await next.user.press('Discard it');
  expect(next.container.textContent).not.toContain('Bring it back');
});

test('a text that the user has not seen is replaced only by a second save', async () => {
  const page = await open();
  await page.view('brief');
  await page.write('Mine.');
  const file = (currentRevisionId: string) => ({ vevaviRelativePath: 'brief.md', currentRevisionId, revisions: [] });
  // Acts as a host whose card was changed by another program just before the save. The new node is
  // pushed before the answer, so the description differs when `writeText` compares it, and it does
  // not try again by itself.
  page.desktop.answerCommand('vevavi.node.fillText', async () => {
    const node = { ...text('brief', 'Written by another program.'), file: file('second') };
    const value = { vevaviId: 'vevavi-1', fromRevision: 1, toRevision: 2 };
    const changes = [{ type: 'node.upsert' as const, node }];
    page.desktop.push({ type: 'snapshot.delta', delta: { domain: 'vevavi.document', value: { ...value, changes } } });
    // Completed, but without `brief` among the ids: the text was not written.
    return { type: 'completed', nodeIds: [] };
  });
  await page.user.press('Save text');
  expect(page.viewer()?.textContent).toContain('The card has changed elsewhere');
  expect(page.field()?.value).toBe('Mine.');
  page.desktop.answerCommand('vevavi.node.fillText', () => ({ type: 'completed', nodeIds: ['brief'] }));
  await page.user.press('Save text');
  // The first command names no revision, as the card had no file yet. The second names the
  // revision that came with the other text, which the user has been told about by then.
  expect(page.sent('vevavi.node.fillText').map(({ overRevisionId }) => overRevisionId)).toEqual([undefined, 'second']);
});

test('a text that became a file when another program changed it can be written again, and other files only read', async () => {
  // A card whose text became a file: the newest revision comes from outside, and only the first
  // one tells by its `contentKind` what the card once was.
  const changedFile = (id: string, contentKind: string) => {
    const revision = (number: number) => ({
      id: `${id}-${number}`,
      nodeId: id,
      number,
      origin: 'external' as const,
      availability: 'managed' as const,
      sourceRevisionIds: [],
      createdAt: '2026-01-01T00:00:00.000Z',
    });
    const revisions = [revision(2), { ...revision(1), contentKind }];
    const items = [asset(`${id}.md`, 'file', { previewUrl: undefined })];
    const data = { title: id, items, contentKind: undefined, description: 'By another program' };
    const file = { vevaviRelativePath: `${id}.md`, currentRevisionId: `${id}-2`, revisions };
    return { ...sampleNode({ id, kind: 'instruction', data }), file };
  };
  const page = await openVevavi({ nodes: [changedFile('written', 'text'), changedFile('imported', 'file')] });
  // Both cards hold a Markdown file of the same shape, so the kind of the first revision alone
  // decides between the editor and mere reading.
  for (const [id, isWritable] of [
    ['written', true],
    ['imported', false],
  ] as const) {
    await page.click(id);
    await page.key('Enter', {}, document.body);
    expect(page.container.querySelector('.viewer')).not.toBeNull();
    // The viewer opens in both cases; the field is what makes the difference.
    expect(page.container.querySelector('.viewer textarea') !== null).toBe(isWritable);
    await page.user.press('Close the preview');
    await act(() => new Promise((resolve) => setTimeout(resolve, 250)));
  }
});

test('a text that another program has put into the folder can be read', () => {
  const item = asset('todo.txt', 'file', { previewUrl: undefined, previewText: 'Buy tea' });
  const node = sampleNode({
    id: 'todo',
    kind: 'instruction',
    data: { title: 'todo.txt', items: [item], description: 'Local file' },
  });
  const page = renderPage(<ArtifactContentPane item={item} node={node} />);
  // The exact match shows that the text of the file wins over the description, and that neither
  // name nor note is added.
  expect(page.container.textContent).toBe('Buy tea');
});

test('a picture that cannot be read says so at once', async () => {
  const item = asset('torn.png', 'image');
  const page = renderPage(<ArtifactContentPane item={item} />);
  // The event is sent by hand, so the test does not depend on a picture really being loaded.
  await act(async () => void page.container.querySelector('img')?.dispatchEvent(new Event('error')));
  // Name and note are two paragraphs, which `textContent` joins without a space. With no node, the
  // name comes from the item.
  expect(page.container.textContent).toBe(
    'torn.pngThis file cannot be shown. It may be damaged, or in a format that is unknown here.',
  );
});

test('a page of the agent gets no rights at all', () => {
  // Outside the document, because the test page complains of every frame that it shall load.
  const place = document.createElement('div');
  const pane = <ArtifactContentPane item={asset('launch.html', 'html')} />;
  renderPage(createPortal(pane, place));
  const frame = place.querySelector('iframe');
  // An empty attribute is the strictest sandbox. A missing one would give null here and mean no
  // sandbox at all.
  expect(frame?.getAttribute('sandbox')).toBe('');
  expect(frame?.src).toBe('https://ambrel-asset.invalid/preview/launch.html');
});

test('a press on the sign for playing opens the film, and there the space bar plays and stops it', async () => {
  const toggled: string[] = [];
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async () => void toggled.push('play'));
  const page = await open();
  await page.user.press('Play film.mp4');
  const film = page.viewer()!.querySelector('video')!;
  // The viewer waits for the metadata before it plays, so the event is sent by hand.
  await act(async () => film.dispatchEvent(new Event('loadedmetadata')));
  expect(toggled).toEqual(['play']);
  // The key lands on a button, and still it has to reach the film instead of pressing that button.
  await page.key(' ', {}, page.viewer()!.querySelector('.icon-btn')!);
  // The film still counts as paused, because `play` was replaced. So the second toggle is another
  // `play` and no pause.
  expect(toggled).toEqual(['play', 'play']);
  await page.key('Escape');
  expect(page.viewer()).toBeNull();
});

test('the space bar closes the viewer once, and a viewer whose card is deleted closes by itself', async () => {
  const page = await open();
  await page.view('picture');
  // A held key repeats, and with Ctrl it means something else; neither may close the viewer.
  await page.key(' ', { repeat: true });
  await page.key(' ', { ctrlKey: true });
  expect(page.viewer()).not.toBeNull();
  const maximize = page.user.button('Maximize the viewer');
  // The event is built here so that it can be asked afterwards whether its default was prevented.
  const press = new KeyboardEvent('keydown', { key: ' ', bubbles: true, cancelable: true });
  await act(async () => void maximize.dispatchEvent(press));
  // Otherwise the browser would also press the focused button, and the viewer would be maximized
  // while it closes.
  expect(press.defaultPrevented).toBe(true);
  await page.settle();
  expect(page.viewer()).toBeNull();

  await page.view('picture');
  // No key or button is involved: the viewer has to notice by itself that its card is gone.
  await page.changeElsewhere({ type: 'vevavi.node.remove', sessionId: 'session-1', nodeIds: ['picture'] });
  expect(page.viewer()).toBeNull();
});

test('keys bring a picture closer, but those of the window are left alone', async () => {
  const page = await open();
  await page.view('picture');
  const scale = () => page.viewer()?.querySelector('output')?.textContent;
  // Sends the key to whatever has the focus and tells whether the viewer claimed it by preventing
  // the default.
  const press = async (key: string, more: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more });
    await act(async () => void document.activeElement?.dispatchEvent(event));
    return event.defaultPrevented;
  };
  expect(await press('+')).toBe(true);
  expect(scale()).toBe('120%');
  // Three held keys with three keys each: none of the nine may be claimed, and the scale stays at
  // 120%.
  for (const held of [{ ctrlKey: true }, { metaKey: true }, { altKey: true }]) {
    for (const key of ['0', '+', 'r']) expect(await press(key, held)).toBe(false);
  }
  expect(scale()).toBe('120%');
  await press('0');
  expect(scale()).toBe('100%');
});

test('a file is saved with a new token when the old one has expired', async () => {
  const page = await open();
  // Refuses the old token with the code that marks it as outdated; any other token succeeds.
  const save = vi.fn(async (exportToken: string) => {
    if (exportToken === 'old') throw Object.assign(new Error('Too late'), { code: assetTokenOutdated });
    return true;
  });
  page.desktop.answer('saveArtifact', save);
  // The renewed token comes with a fresh snapshot, in which the same card holds the same picture.
  page.desktop.answerCommand('bootstrap', () => {
    const renewed = withItem('picture', asset('picture.png', 'image', { exportToken: 'new' }));
    return sampleSnapshot({ nodes: [renewed] });
  });
  await page.view('picture');
  await page.mouse('contextmenu', page.viewer()!, { x: 50, y: 50 });
  await page.user.press('Save as…');
  await page.settle();
  // One refused and one successful call, both with the same suggested name. A third would mean
  // that the retry does not stop.
  expect(save.mock.calls).toEqual([
    ['old', 'picture'],
    ['new', 'picture'],
  ]);
  expect(page.viewer()?.textContent).toContain('Saved to the chosen location');
});
