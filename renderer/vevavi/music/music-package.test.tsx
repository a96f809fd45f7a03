// @vitest-environment happy-dom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { HeldReplica, InWindow } from '../../testing/in-window.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode, sampleSnapshot } from '../../testing/sample-snapshot.js';
import { VevaviAudioGenerationBar } from './vevavi-audio-generation-bar.js';

/**
 * Only "Wind" counts as generated by AI, so that one list holds a line with that mark and one
 * without.
 */
const track = (title: string, category: string) => ({
  id: title.toLowerCase(),
  title,
  category,
  durationSeconds: 75.4,
  license: 'CC0-1.0',
  aiGenerated: title === 'Wind',
  previewUrl: `ambrel-music://track/${title.toLowerCase()}`,
});
/**
 * "Tense" claims 7 tracks but none is listed. So the count in a heading can be told from the
 * number of lines under it.
 */
const catalog = {
  installed: true as const,
  version: '2.0.0',
  categories: [
    { slug: 'calm', label: 'Calm', trackCount: 2 },
    { slug: 'tense', label: 'Tense', trackCount: 7 },
  ],
  tracks: [track('Rain', 'calm'), track('Wind', 'calm')],
};

/**
 * A file whose current revision was made from the given track; this is how a card comes to show
 * that track as added.
 */
const withTrack = (trackId: string) => {
  const revision = { id: trackId, createdAt: '', recipe: { provider: 'local.music-package', parameters: { trackId } } };
  return { currentRevisionId: trackId, revisions: [revision] } as VevaviNode['file'];
};

async function openBar(bridge: FakeAmbrelDesktop, locale?: AppLocale, file?: VevaviNode['file']) {
  const node = sampleNode({ id: 'card', file });
  const bar = <VevaviAudioGenerationBar sessionId="session" node={node} onDismiss={() => {}} />;
  const page = renderPage(<InWindow replica={new HeldReplica(sampleSnapshot())}>{bar}</InWindow>, { bridge, locale });
  // Lets the reading of the catalog, which starts in an effect, settle. Before that the browser
  // draws nothing.
  await act(async () => {});
  return { ...pageUser(page.container), container: page.container, text: () => page.container.textContent };
}

test('offers the package, and its tracks once it is there', async () => {
  const bridge = new FakeAmbrelDesktop();
  const bar = await openBar(bridge);
  expect(bar.text()).toContain('Download to browse');
  // Fails for the first call only. The second press gets undefined, which counts as success.
  const install = vi.fn().mockImplementationOnce(() => {
    throw { diagnostic: '', error: { category: 'timeout' } };
  });
  bridge.answerCommand('music.package.install', install);
  await bar.press('Download music package');
  expect(bar.text()).toContain('The music package download timed out');
  // Answered only now, so the tracks can appear only if the catalog is read again after the second
  // press.
  bridge.answer('getMusicPackageCatalog', async () => catalog);
  await bar.press('Download music package');
  expect(bar.text()).toContain('Calm2 tracks');
});

test('names the categories in the language of the user, and as the package does where it has new ones', async () => {
  const bridge = new FakeAmbrelDesktop();
  const categories = [...catalog.categories, { slug: 'festive', label: 'Festive', trackCount: 1 }];
  bridge.answer('getMusicPackageCatalog', async () => ({ ...catalog, categories }));
  const bar = await openBar(bridge, 'zh-CN');
  // The package labels are "Calm" and "Tense", yet the known slugs appear in Chinese. "Festive"
  // has no wording of its own and keeps the label of the package.
  expect(bar.text()).toMatch(/平静2 首.*紧张7 首.*Festive1 首/);
});

test('plays one track at a time, and puts another one into the card', async () => {
  const bridge = new FakeAmbrelDesktop();
  bridge.answer('getMusicPackageCatalog', async () => catalog);
  const bar = await openBar(bridge, 'en-US', withTrack('wind'));
  await bar.press('Tense');
  expect(bar.container.querySelectorAll('.tracks li')).toHaveLength(0);
  await bar.press('Calm');
  // 75.4 seconds are rounded to 75, which reads 1:15.
  expect(bar.text()).toContain('Wind1:15 · CC0-1.0 · AI-generated');
  expect(bar.container.querySelector('audio')).toBeNull();
  await bar.press('Play Rain');
  await bar.press('Play Wind');
  // One element is left after two presses: starting Wind has taken away the player of Rain.
  expect([...bar.container.querySelectorAll('audio')].map(({ src }) => src)).toEqual([
    'https://ambrel-music.invalid/track/wind',
  ]);

  // Wind is already in the card and its button says "Added", so the button named "Use" is that of
  // Rain.
  await bar.press('Use');
  expect(bridge.commands).toEqual([
    { type: 'music.track.use', sessionId: 'session', trackId: 'rain', targetNodeId: 'card' },
  ]);
  expect([...bar.container.querySelectorAll('.tracks .btn')].map(({ textContent }) => textContent)).toEqual([
    'Use',
    'Added',
  ]);
});
