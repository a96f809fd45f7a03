/*
 * Runs the view persistence service on a fixture canvas whose folder write fails, and expects the
 * view to be stored all the same.
 */
import { expect, it, vi } from 'vitest';
import { openVevavi } from '../../../testing/vevavi-fixture.js';
import { VevaviViewPersistenceService } from './vevavi-view-persistence-service.js';

it('stores where the user looks, and writes the canvas folder only when that has changed', () => {
  const canvas = openVevavi();
  const { host, sessionId, vevaviId, documents, deltas } = canvas;
  const persist = vi.spyOn(host, 'persistVevaviWorkspace').mockImplementation(() => {
    throw new Error('No space left');
  });
  const reported = vi.spyOn(console, 'error').mockImplementation(() => {});
  const views = new VevaviViewPersistenceService(canvas);
  const viewport = { x: -10.5, y: 20, zoom: 3 };
  documents.writeView(vevaviId, { background: 'lines' });
  const stored = { background: 'lines', viewport };
  // `other` must not get through the parser; the second call then finds the same x, y and zoom and
  // returns before it writes, which is why persist is called once.
  expect(views.persistViewport(sessionId, { ...viewport, other: 1 })).toEqual(stored);
  expect(views.persistViewport(vevaviId, viewport)).toEqual(stored);
  expect(documents.readView(vevaviId)).toEqual(stored);
  expect(persist).toHaveBeenCalledOnce();
  expect(reported).toHaveBeenCalledOnce();
  // The view is written inside withoutNews, so no delta may go out.
  expect(deltas).toEqual([]);
  expect(() => views.persistViewport(vevaviId, { ...viewport, zoom: 3.5 })).toThrow('Vevavi viewport is invalid');
  expect(() => views.persistViewport('gone', viewport)).toThrow('Vevavi does not exist');
});
