/*
 * Checks where the view of the canvas goes while the agent works. The first test wants new cards
 * to be in sight and readable, yet leaves the view alone when the user already sees their cards.
 * The second wants it to stay still while the user is busy with a form, a drag or the mouse. look
 * measures what is seen from the page itself, while the style of the viewport serves to tell
 * whether the view has moved.
 */
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

/** How many cards lie on the canvas, how many of them are seen as a whole, and how high their writing is in pixels. */
function look(user: User) {
  // The function runs inside the page, so it cannot use variables of the test and has to return
  // plain values.
  return user.page.evaluate(() => {
    const stage = document.querySelector('.vevavi-flow')!.getBoundingClientRect();
    const cards = [...document.querySelectorAll('.react-flow__node')].map((card) => card.getBoundingClientRect());
    // A card that is cut off at an edge does not count as seen.
    const isSeen = ({ left, top, right, bottom }: DOMRect) =>
      left >= stage.left && top >= stage.top && right <= stage.right && bottom <= stage.bottom;
    const text = document.querySelector<HTMLElement>('.creative-node__text p');
    // The bounding box includes the zoom and offsetHeight does not, so their quotient is the zoom.
    // Without a text card it is 0.
    const zoom = text ? text.getBoundingClientRect().height / text.offsetHeight : 0;
    // At a zoom of 0.6, for example, 13 becomes 7.8 and is rounded to 8.
    return { cards: cards.length, seen: cards.filter(isSeen).length, letterHeight: Math.round(13 * zoom) };
  });
}

test('what the agent makes is seen at once and can be read, also after the project was opened again', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  await user.createProject('Bakery');
  await user.say('A 30 second film about a baker who opens before dawn.');
  await user.page.getByText('The film is on the canvas').waitFor();
  // The height is already rounded, so 8 is reached from a zoom of about 0.58.
  const all = { cards: 10, seen: 10, letterHeight: expect.toSatisfy((height: number) => height >= 8) };
  await expect.poll(() => look(user)).toEqual(all);

  // Somewhere without any card.
  await user.page.locator('.vevavi-flow').hover();
  for (let turn = 0; turn < 20; turn += 1) await user.page.mouse.wheel(400, 400);
  await expect.poll(async () => (await look(user)).seen).toBe(0);
  await user.leaveProject('Bakery');
  await user.openProject('Bakery');
  await expect.poll(() => look(user)).toEqual(all);

  // From too far away to read anything, with a card on another one.
  await user.cards('Look').first().dragTo(user.cards('Script').first());
  await user.page.locator('.vevavi-flow').hover();
  await user.page.keyboard.down('Control');
  for (let turn = 0; turn < 10; turn += 1) await user.page.mouse.wheel(0, 200);
  await user.page.keyboard.up('Control');
  await expect.poll(async () => (await look(user)).letterHeight).toBeLessThan(4);
  await user.say('Tidy up the canvas');
  // Whoever sees their cards keeps the view as it is, and undo moves cards alone.
  await user.page.getByText('in order').last().waitFor();
  // The first entry tells the pan and zoom of the view, the second the place of one card; undo has
  // to change the second without the first.
  const readPlaces = async () => [
    await user.page.locator('.react-flow__viewport').getAttribute('style'),
    await user.cards('Look').first().getAttribute('style'),
  ];
  const [view, look1] = await readPlaces();
  await user.press('vevavi.undoShortcutLabel');
  await expect.poll(async () => (await readPlaces())[1]).not.toBe(look1);
  // That nothing moves cannot be polled for, so the view gets time in which it could have moved.
  await user.page.waitForTimeout(400);
  expect((await readPlaces())[0]).toBe(view);

  // Its pictures come in sight, beside the cards.
  await user.say('Make a picture of a red fox in the snow');
  await user.press('agent.interaction.createAutomatic');
  await user.press('agent.approval.allowOnce');
  await user.cards('a red fox in the snow').locator('img').waitFor({ timeout: 40_000 });
  // A height of 1 means that the view is still zoomed far out: the new card came in sight without
  // the view going closer.
  await expect.poll(() => look(user)).toEqual({ cards: 11, seen: 11, letterHeight: 1 });
  expect(application.readTroubles()).toEqual([]);
});

test('the view stays with whoever has a form open, carries files or moves the hand over cards while the agent works', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  await user.createProject('Ferry');
  const readView = () => user.page.locator('.react-flow__viewport').getAttribute('style');
  // A view that stays gives no sign to wait for, so a second passes before it is compared.
  const rest = () => user.page.waitForTimeout(1_000);
  await user.draftCard('image', 'a ferry at dawn');
  // The measure for all three parts of this test; the view has to be the same after each.
  const before = await readView();
  await user.say('Make a board of ideas for the last scene');
  await user.press('agent.interaction.continue');
  await user.page.getByText('The board is ready').waitFor();
  await rest();
  expect(await readView()).toBe(before);

  await user.page.locator('.react-flow__pane').click({ position: { x: 20, y: 120 } });
  await user.say('A 30 second film about a baker who opens before dawn.');
  const session = await user.page.context().newCDPSession(user.page);
  // The drag enters and is not dropped, so the files hover over the canvas until the film is
  // there; dragCancel then ends it.
  const drag = { x: 500, y: 500, data: { items: [], files: [application.home], dragOperationsMask: 1 } };
  await session.send('Input.dispatchDragEvent', { type: 'dragEnter', ...drag });
  await user.page.getByText('The film is on the canvas').waitFor();
  await rest();
  expect(await readView()).toBe(before);
  await session.send('Input.dispatchDragEvent', { type: 'dragCancel', ...drag });

  await user.say('Make a board of ideas for the first scene');
  await user.press('agent.interaction.continue');
  // Several steps send a series of mouse movements instead of a single jump.
  await user.page.mouse.move(600, 600, { steps: 4 });
  // The first board was announced in the same words, so the second answer is recognised by the
  // count.
  await expect.poll(() => user.page.getByText('The board is ready').count()).toBe(2);
  await rest();
  expect(await readView()).toBe(before);
});
