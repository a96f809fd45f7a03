/*
 * Drops files from outside onto the canvas, imports one more, and saves first one card and then
 * several through the context menu. Card counts and the first saved file are checked; the rest is
 * left to a person, who gets screenshots in /tmp and listings on the console.
 */
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

test('files', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject('Spring tea');
  const own = join(application.home, 'Pictures');
  mkdirSync(join(own, 'more'), { recursive: true });
  const png = await sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } }).png().toBuffer();
  writeFileSync(join(own, 'teal.png'), png);
  writeFileSync(join(own, 'more', 'notes.txt'), 'Some notes');
  writeFileSync(join(own, 'more', 'page.html'), '<h1>Hello</h1>');
  // The drop holds four entries, but three cards are expected: teal.png, notes.txt and page.html.
  // The link must not become a card.
  symlinkSync('/etc/passwd', join(own, 'more', 'link.txt'));
  // Files dragged in from the system are beyond the ordinary mouse functions, so the drag is sent
  // through the browser's debugging protocol.
  const session = await user.page.context().newCDPSession(user.page);
  // The events follow the order of a real drag; the mask 1 allows copying.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', {
      type, x: 500, y: 400,
      data: { items: [], files: [join(own, 'teal.png'), join(own, 'more')], dragOperationsMask: 1 },
    });
  }
  await expect.poll(() => user.cards().count()).toBe(3);
  await user.page.waitForTimeout(1500);
  await user.page.screenshot({ path: '/tmp/travel-1.png' });
  application.willChoose(join(own, 'teal.png'));
  // A failing press is just logged here; the count of four below still fails if no card was added.
  await user.press('vevavi.importNode' as never).catch((e) => console.error(String(e).slice(0, 300)));
  await expect.poll(() => user.cards().count()).toBe(4);
  await user.page.locator('.react-flow__pane').click({ position: { x: 300, y: 160 } });
  await user.cards('teal').first().click({ button: 'right' });
  await user.page.waitForTimeout(300);
  await user.page.screenshot({ path: '/tmp/travel-2.png' });
  const out = join(application.home, 'out');
  mkdirSync(out);
  // The dialog is answered with a file that does not exist yet, in a folder made just before.
  application.willChoose(join(out, 'saved.png'));
  await user.page.getByRole('menuitem', { name: user.reads('vevavi.menu.saveAs') }).click();
  await expect.poll(() => readdirSync(out)).toEqual(['saved.png']);
  await user.page.keyboard.press('Escape');
  await user.page.locator('.react-flow__pane').click({ position: { x: 300, y: 60 } });
  // With everything selected, the menu of one card offers to save many.
  await user.page.keyboard.press('Control+a');
  await user.cards('teal').first().click({ button: 'right' });
  await user.page.waitForTimeout(300);
  await user.page.screenshot({ path: '/tmp/travel-3.png' });
  // Both rounds save into the same folder, so the second meets the names left by the first.
  for (let i = 0; i < 2; i += 1) {
    application.willChoose(out);
    await user.page.getByRole('menuitem', { name: user.reads('vevavi.menu.saveMany') }).click();
    await user.page.waitForTimeout(1500);
    console.error(readdirSync(out));
    // Opens the menu again for the next round.
    await user.cards('teal').first().click({ button: 'right' });
  }
  // Drops paths that begin with a dot, which covers hidden entries at the top together with their
  // contents, but not hidden ones deeper down.
  console.error(readdirSync(folder, { recursive: true }).filter((x) => !String(x).startsWith('.')));
  console.error(application.readTroubles());
});
