// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test } from 'vitest';
import { openVevavi } from '../../testing/open-vevavi.js';
import { sampleNode } from '../../testing/sample-snapshot.js';

// One selection is followed through a command, messages and a failed send; each step compares the
// cards shown with the ids that went.
test('a message takes along exactly the cards that the composer shows', async () => {
  const card = (id: string) => sampleNode({ id, data: { title: id } });
  const page = await openVevavi({ nodes: [card('jar'), card('lamp')] });
  const shown = () =>
    [...page.container.querySelectorAll('.composer__references li')].map(({ textContent }) => textContent);
  const editor = page.container.querySelector<HTMLElement>('.composer__editor')!;
  /** The cards that are shown before the message goes, and those that have gone with it. */
  const send = async (text: string) => {
    // Within `act` the draft is drawn before Enter is pressed.
    await act(async () => {
      editor.textContent = text;
      editor.dispatchEvent(new Event('input', { bubbles: true }));
    });
    // Read before Enter, because sending takes the cards out of the composer.
    const before = shown();
    await page.key('Enter', {}, editor);
    // The first match is taken, so each text may be used only once in this test.
    const last = [...page.sent('agent.run'), ...page.sent('agent.command')].find(
      (command) => ('prompt' in command ? command.prompt : command.command) === text,
    );
    return [before, last?.selectedNodeIds];
  };
  const both = (...ids: string[]) => [ids, ids];

  await page.click('jar');
  // A command does not use the card up: the next message still takes 'jar' along.
  expect(await send('/help')).toEqual(both('jar'));
  expect(await send('Make it blue')).toEqual(both('jar'));
  // 'jar' is still selected on the canvas but has gone with a message already, so `both()` expects
  // two empty lists.
  expect([page.selected(), await send('Now a lake')]).toEqual([['jar'], both()]);
  // Whoever presses the card again means it again.
  await page.click('jar');
  expect(await send('Make it green')).toEqual(both('jar'));
  await page.click('lamp', { shiftKey: true });
  expect(await send('Put them side by side')).toEqual(both('jar', 'lamp'));
  page.desktop.answerCommand('agent.run', () => {
    throw new Error('Offline');
  });
  await page.click('lamp');
  expect(await send('Light it')).toEqual(both('lamp'));
  // After the failed send, text and card are both back.
  expect([editor.textContent, shown()]).toEqual(['Light it', ['lamp']]);
});
