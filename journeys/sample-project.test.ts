/*
 * Covers ready-made and received projects. The first test runs in two languages: a newcomer plays
 * the film of the sample and then makes a picture with a featured skill. The second copies a
 * project folder while the application runs, opens the copy beside the original, lets the agent
 * add to it and carries it on to a second application. Snapshots of the canvas taken before a copy
 * are compared with what the copy shows.
 */
import { cpSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

// Within three minutes, which is what a journey may take.
test.each([
  {
    locale: 'en-US',
    skill: 'Generate images',
    project: 'Sample Workflows',
    canvases: { scenes: 'Product Scenes', film: 'Product Ad Video', casting: 'Casting' },
    wish: 'A fox under a lantern in the snow',
    campaign: 'Autumn campaign',
    film: 'Lane Lantern, 20s cut',
    keyPicture: 'Ona, Lantern Lane',
  },
  {
    locale: 'zh-CN',
    skill: '生成图片',
    project: '示例流程',
    canvases: { scenes: '产品场景', film: '产品广告片', casting: '角色选定' },
    wish: '雪地里灯笼下的一只狐狸',
    campaign: '秋季宣传图',
    film: '巷灯，20 秒成片',
    keyPicture: '奥娜，灯笼巷',
  },
] as const)(
  'a newcomer plays the film of the sample and makes a picture with a featured skill, in $locale',
  async ({ locale, skill, project, canvases, wish, campaign, film, keyPicture }) => {
    const application = await openApplication({ locale });
    const user = new User(application);
    const { page } = user;
    // Reads the text of the element marked aria-current, by which the test tells the open canvas.
    const openVevavi = () => page.locator('[aria-current]').innerText();
    await user.press('auth.signIn');
    await user.press('projects.discovery.openVevavi');
    await user.cards(campaign).waitFor();
    expect(await openVevavi()).toContain(canvases.scenes);

    await page.getByRole('button', { name: canvases.film, exact: true }).click();
    await user.press('vevaviView.fitView');
    await user.cards(film).dblclick();
    const player = page.getByLabel(user.reads('videoViewer.preview', { name: film }));
    await player.click();
    // A paused video counts as 0, so a value above 1 means that it is playing and has passed its
    // first second.
    const playedTo = () => player.evaluate((video: HTMLVideoElement) => (video.paused ? 0 : video.currentTime));
    await expect.poll(playedTo).toBeGreaterThan(1);
    await user.press('artifact.closePreview');

    await user.leaveProject(project);
    await page.getByRole('button', { name: skill }).click();
    await user.press('skills.library.use');
    await user.cards(keyPicture).waitFor();
    // Using the skill leads to another canvas of the sample than the one opened at first.
    expect(await openVevavi()).toContain(canvases.casting);
    const composer = page.getByRole('textbox', { name: user.reads('agent.composer.inputLabel') });
    // The wish is typed at the keyboard, not filled into the field, so it goes wherever the focus
    // is. Waiting for the skill in the composer keeps the typing from coming too early.
    await expect.poll(() => composer.innerText()).toContain(skill);
    await page.keyboard.type(wish);
    await page.keyboard.press('Enter');
    await user.press('agent.interaction.createAutomatic');
    await user.press('agent.approval.allowOnce');
    // The card of the new picture is found by the words of the wish.
    await user.cards(wish).locator('img').waitFor({ timeout: 40_000 });
    expect(application.readTroubles()).toEqual([]);
  },
);

test('a copied project folder opens with all that was in it, beside the first and on another machine', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject('Spring tea');
  await user.writeCard('A jar by the window');
  await user.say('What do you see?');
  // Taken before the copy is made and used as the measure for the copy once it is open.
  const canvas = await user.readCanvas();
  const copy = join(application.home, 'From a friend');
  // Nobody has a folder copied in the quarter of a second that the canvas takes to be written there.
  const manifest = join(folder, 'Vevavies', user.reads('vevavi.untitled'), '.ambrel-vevavi.json');
  // The card has to be in the manifest on disk before copying, since a copy takes the files and
  // not what the application still holds in memory.
  await expect.poll(() => readFileSync(manifest, 'utf8')).toContain('A jar by the window');
  // While the application runs, and the agent may still be at work.
  cpSync(folder, copy, { recursive: true });
  await user.leaveProject('Spring tea');
  await user.openFolder(copy);
  await user.cards('A jar by the window').waitFor();
  await expect.poll(() => user.readCanvas()).toEqual(canvas);

  await user.say('Add a card: sort the mail');
  await user.page.getByText('The card is on the canvas').waitFor();
  await user.cards('sort the mail').waitFor();
  // A second measure, now with the card that the agent added; the canvas on the other machine has
  // to equal this one, not the first.
  const grown = await user.readCanvas();
  await application.close();
  expect(application.readTroubles()).toEqual([]);

  // A second application with its own home folder stands for the other machine.
  const elsewhere = await openApplication();
  const friend = new User(elsewhere);
  const received = join(elsewhere.home, 'Tea');
  // The copy that has grown is passed on, not the original folder, which lacks the new card.
  cpSync(copy, received, { recursive: true });
  await friend.press('auth.signIn');
  await friend.openFolder(received);
  await friend.cards('sort the mail').waitFor();
  await expect.poll(() => friend.readCanvas()).toEqual(grown);
  // The answer of the agent is read here without any message having been sent, so the conversation
  // travels within the folder.
  await friend.page.getByText('The card is on the canvas').waitFor();
  expect(elsewhere.readTroubles()).toEqual([]);
});
