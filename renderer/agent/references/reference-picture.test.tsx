// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { ReferencePicture } from './reference-picture.js';

it('shows another picture as soon as its card has one', () => {
  const pictureAt = (previewUrl: string) => <ReferencePicture reference={{ previewUrl, previewKind: 'image' }} />;
  const { container, rerender } = renderPage(pictureAt('ambrel-asset://preview/first'));
  const address = () => container.querySelector('img')?.src;
  expect(address()).toContain('first');
  rerender(pictureAt('ambrel-asset://preview/second'));
  expect(address()).toContain('second');
});
