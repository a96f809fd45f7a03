// @vitest-environment happy-dom
import { act, type ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FeaturedSkillSummary } from '../../../shared/contracts/skills.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { wrappedCarouselOffset } from './featured-carousel.js';
import { featuredSkillCopy, hasCustomSkillCover } from './featured-skill-copy.js';
import { FeaturedSkillDialog } from './featured-skill-dialog.js';
import { FeaturedSkills } from './featured-skills.js';
import { previewImageAddress, SkillCover } from './skill-cover.js';
import { useFeaturedSkills } from './use-featured-skills.js';

/**
 * The stub below reads this through a getter, so a test can change it after the stub is in place.
 */
let reducedMotion = false;
beforeEach(() => {
  reducedMotion = false;
  // Every media query gets the same answer, and the listeners do nothing: a change is seen only
  // when `matches` is read again.
  vi.stubGlobal('matchMedia', () => ({
    get matches() {
      return reducedMotion;
    },
    addEventListener() {},
    removeEventListener() {},
  }));
});
// Fake timers and stubbed globals would otherwise leak into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

// All cases ask for en-US. The last one has texts for zh-CN only, so they are ignored, and as the
// name `--` leaves no words once its hyphens are gone, it is returned as it stands.
test.each([
  [
    { name: 'night-from_day', description: 'd' },
    { title: 'Night from day', description: 'd' },
  ],
  [
    { name: 'x', title: 'Night', description: 'd' },
    { title: 'Night', description: 'd' },
  ],
  [
    { name: 'x', title: 'Night', description: 'd', locales: { 'en-US': { displayName: 'Night from day' } } },
    { title: 'Night from day', description: 'd' },
  ],
  [
    { name: '--', description: '', locales: { 'zh-CN': { displayName: '夜', description: '夜景' } } },
    { title: '--', description: '' },
  ],
])('%o is called %o', (skill, copy) => {
  expect(featuredSkillCopy(skill, 'en-US')).toEqual(copy);
});

// Letter case, a query and a hash make no difference to the placeholder, but `.svg.png` does not
// count as one, because the match must end right after `.svg`.
test.each([
  [undefined, false],
  ['', false],
  ['https://example.com/default-skill.svg', false],
  ['https://example.com/Default-Skill.SVG?v=2', false],
  ['https://example.com/default-skill.svg#a', false],
  ['https://example.com/default-skill.svg.png', true],
])('the cover %s is its own: %s', (cover, own) => {
  expect(hasCustomSkillCover(cover)).toBe(own);
});

// Traced for 4 cards around card 3: card 0 is at -3, below -2, so it lies at 1; card 1 is at
// exactly -2 and stays there.
test.each([
  [5, 0, [0, 1, 2, -2, -1]],
  [4, 0, [0, 1, 2, -1]],
  [4, 3, [1, -2, -1, 0]],
  [2, 1, [-1, 0]],
  [1, 0, [0]],
])('on a ring of %s around %s the cards lie at %j', (count, active, offsets) => {
  // The expected list also supplies the indexes, so its length must equal `count`.
  expect(offsets.map((_, index) => wrappedCarouselOffset(index, active, count))).toEqual(offsets);
});

const skills = ['one', 'two', 'three'].map((name): FeaturedSkillSummary => ({ name, title: name, description: '' }));

/**
 * Stands in for the home screen: an open skill replaces the whole section, so the carousel is
 * unmounted until it is closed.
 */
function Home({ shown = skills }: { shown?: FeaturedSkillSummary[] }): ReactNode {
  const { openSkill, closeSkill, ...featured } = useFeaturedSkills(shown);
  return openSkill ? (
    <button type="button" onClick={closeSkill}>
      close {openSkill.name}
    </button>
  ) : (
    <FeaturedSkills {...featured} />
  );
}

test('the carousel moves on by itself, but not under the hand, hidden or while a skill is open', async () => {
  vi.useFakeTimers();
  const { container, rerender } = renderPage(<Home />);
  const user = pageUser();
  const active = () => container.querySelector('.slide.is-active strong')?.textContent;
  // Runs the timers inside `act`, so that the state they set is rendered before the next check.
  const pass = (ms: number) => act(async () => void vi.advanceTimersByTime(ms));
  const carousel = () => container.querySelector('.carousel')!;
  // The section starts expanded. These ten seconds must not count: after the collapse a full wait
  // of 5 seconds is still needed.
  await pass(10_000);
  await user.press('Collapse');
  await pass(4_999);
  expect(active()).toBe('one');
  await pass(1);
  expect(active()).toBe('two');

  // A step by hand starts the wait anew. Had the old timer gone on, the next move would come after
  // 2 seconds instead of 5.
  await pass(3_000);
  await user.press('Next Skill');
  expect(active()).toBe('three');
  await pass(4_999);
  expect(active()).toBe('three');
  await pass(1);
  expect(active()).toBe('one');
  // The ring closes at both ends: the timer went from three to one, and the arrow goes back from
  // one to three.
  await user.key('ArrowLeft', carousel());
  expect(active()).toBe('three');

  // React builds its enter and leave events from `pointerover` and `pointerout`, so these are the
  // ones to dispatch.
  const point = (type: string) =>
    act(async () => void carousel().dispatchEvent(new PointerEvent(type, { bubbles: true })));
  await point('pointerover');
  await pass(20_000);
  expect(active()).toBe('three');
  await point('pointerout');
  await pass(5_000);
  expect(active()).toBe('one');

  // No `visibilitychange` event is sent: the mocked value alone has to hold the carousel.
  const hidden = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  await pass(20_000);
  expect(active()).toBe('one');
  hidden.mockRestore();
  await pass(5_000);
  expect(active()).toBe('two');

  // This slide is already in the middle, so the press opens the skill instead of moving the ring.
  await user.press('two, image 2 of 3');
  await pass(20_000);
  await user.press('close two');
  // The active index outlives the unmounted carousel, and the time spent in the open skill moved
  // nothing.
  expect(active()).toBe('two');

  rerender(<Home shown={[]} />);
  expect(container.textContent).toBe('');
});

test('with reduced motion the carousel only moves by hand', async () => {
  reducedMotion = true;
  vi.useFakeTimers();
  const { container } = renderPage(<Home />);
  const user = pageUser();
  await user.press('Collapse');
  await act(async () => void vi.advanceTimersByTime(60_000));
  // The ticks and the slider hold no text, so the counter is all that the ruler reads.
  expect(container.querySelector('.carousel__ruler')?.textContent).toBe('01 / 03');
  await user.press('two, image 2 of 3');
  expect(container.querySelector('.carousel__ruler')?.textContent).toBe('02 / 03');
});

test.each([undefined, 'sample'])('a skill is tried in the sample project (%s)', async (sampleProjectId) => {
  const handlers = { onClose: vi.fn(), onStartSampleSkill: vi.fn() };
  const { container } = renderPage(
    <FeaturedSkillDialog
      skill={skills[0]!}
      locale="en-US"
      phase="open"
      {...handlers}
      sampleProjectId={sampleProjectId}
    />,
  );
  // The skill's description is empty, so the dialog falls back to its general sentence.
  expect(container.textContent).toContain('Use this Skill to start creating.');
  await pageUser().press('Use Skill');
  // Without a project the button is disabled and nothing starts. With one, the arguments are
  // project, canvas title and skill name; `one` has no canvas listed, so its title serves.
  expect(handlers.onStartSampleSkill.mock.calls).toEqual(sampleProjectId ? [['sample', 'one', 'one']] : []);
});

const hosted = 'https://cdn.example.com';
// The suffix goes behind the file extension and before the query. Another folder, an svg or plain
// http has no small version.
test.each([
  [`${hosted}/coverImage/night-1.png`, `${hosted}/coverImage/night-1.png_preview.webp`],
  [`${hosted}/desktop/sourceImage/a.JPG?v=2`, `${hosted}/desktop/sourceImage/a.JPG_preview.webp?v=2`],
  [`${hosted}/other/a.png`, undefined],
  [`${hosted}/coverImage/a.svg`, undefined],
  ['http://cdn.example.com/coverImage/a.png', undefined],
])('the small version of %s is %s', (address, small) => {
  expect(previewImageAddress(address)).toBe(small);
});

test('a cover comes through the host, tries its small version first, and drops pictures that cannot be loaded', async () => {
  const onCoverError = vi.fn();
  // The form in which the page sees the two pictures: the media host is gone, and folder and file
  // name remain.
  const [cover, source] = ['coverImage/a.png', 'sourceImage/b.png'].map(
    (path) => `https://ambrel-asset.invalid/skill-media/${path}`,
  );
  const { container } = renderPage(
    <SkillCover
      cover={`${hosted}/coverImage/a.png`}
      sourceCovers={[`${hosted}/sourceImage/b.png`]}
      previewImages
      onCoverError={onCoverError}
    />,
  );
  const shown = () => [...container.querySelectorAll('img')].map(({ src }) => src);
  const fail = (index: number) =>
    act(async () => void container.querySelectorAll('img')[index]?.dispatchEvent(new Event('error')));
  // Sources are drawn before the cover, so index 0 is the source and index 1 the cover.
  expect(shown()).toEqual([`${source}_preview.webp`, `${cover}_preview.webp`]);
  await fail(1);
  expect(shown()).toEqual([`${source}_preview.webp`, cover]);
  // The first failure swaps the small version for the full one, the second drops the picture.
  await fail(0);
  await fail(0);
  expect(shown()).toEqual([cover]);
  // Neither a lost source nor a lost small version counts as a lost cover.
  expect(onCoverError).not.toHaveBeenCalled();
  // The cover is now the only picture and already at full size, so one more failure removes it and
  // is reported.
  await fail(0);
  expect(shown()).toEqual([]);
  expect(onCoverError).toHaveBeenCalledOnce();
});

test('the motion of a cover plays in view, unless nobody wants it to', () => {
  // Unmounts after each look, so that no state passes from one case to the next.
  const plays = (change: object) => {
    const { container, unmount } = renderPage(
      <SkillCover cover="cover.png" coverMotion="motion.mp4" sourceCovers={['source.png']} {...change} />,
    );
    const found = container.querySelector('video') !== null;
    unmount();
    return found;
  };
  expect(plays({})).toBe(true);
  // Without automatic motion the video waits for a pointer or focus, and none comes here.
  expect(plays({ autoMotion: false })).toBe(false);
  expect(plays({ cover: undefined })).toBe(false);
  reducedMotion = true;
  expect(plays({})).toBe(false);
});
