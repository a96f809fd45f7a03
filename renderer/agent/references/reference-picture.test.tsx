// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { renderPage } from '../../testing/render-page.js';
import { sampleNode } from '../../testing/sample-snapshot.js';
import { ReferencePicture } from './reference-picture.js';
import { referencesTo } from './vevavi-references.js';

// The item id doubles as the version of the picture. Both addresses come from the same helper, so
// only that id tells a renewal from a new picture.
test('a reference shows the new picture of its card, and keeps one whose address was only renewed', () => {
  const picture = (version: string, previewUrl: string) => {
    const items = [{ id: version, name: 'boat.png', kind: 'image' as const, previewUrl }];
    const [reference] = referencesTo([sampleNode({ id: 'boat', data: { title: 'Boat', items } })], (key) => key);
    return <ReferencePicture reference={reference!} />;
  };
  const { container, rerender } = renderPage(picture('first', '/first'));
  const address = () => container.querySelector('img')?.getAttribute('src');
  expect(address()).toContain('/first');
  // Same item id, other address: the img must keep "/first".
  rerender(picture('first', '/renewed'));
  expect(address()).toContain('/first');
  // A new id reaches the component as previewItemId and makes it take "/second".
  rerender(picture('second', '/second'));
  expect(address()).toContain('/second');
});
