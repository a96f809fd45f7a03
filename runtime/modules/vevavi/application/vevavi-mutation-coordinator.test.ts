import { describe, expect, it, vi } from 'vitest';
import { openVevavi } from '../../../testing/vevavi-fixture.js';

function open() {
  const canvas = openVevavi();
  const { database, vevaviId, revisions } = canvas;
  return {
    ...canvas,
    look: () => ({
      entries: revisions.listHistory(vevaviId).map(({ reason }) => reason),
      touched: database
        .prepare('SELECT canvases.updated_at, projects.updated_at FROM canvases JOIN projects')
        .raw()
        .get(),
    }),
  };
}

describe('a change of a canvas', () => {
  it('can be undone, and counts as use of the canvas and its project', () => {
    const { mutations, sessionId, look, clock } = open();
    clock.time = Date.UTC(2031, 0, 1);
    expect(mutations.mutateDatabase({ vevaviId: sessionId, reason: 'Draw', mutation: () => 'drawn' })).toBe('drawn');
    const now = new Date(clock.time).toISOString();
    expect(look()).toEqual({ entries: ['Draw'], touched: [now, now] });
  });

  it('leaves no undo entry when it asks for none', () => {
    const { mutations, vevaviId, look } = open();
    const { touched } = look();
    mutations.mutateDatabase({ vevaviId, reason: 'Draw', mutation: () => {}, recordHistory: false });
    expect(look()).toEqual({ entries: [], touched: expect.not.arrayContaining(touched as string[]) });
  });

  it('leaves nothing at all when it fails', () => {
    const { mutations, vevaviId, look } = open();
    const before = look();
    const mutation = () => {
      throw new Error('No');
    };
    expect(() => mutations.mutateDatabase({ vevaviId, reason: 'Draw', mutation })).toThrow('No');
    expect(look()).toEqual(before);
  });

  it('writes the canvas folder only after the commit', () => {
    const { mutations, sessionId, vevaviId, database, host, look } = open();
    const persist = vi.spyOn(host, 'persistVevaviWorkspace').mockImplementation(() => {
      expect(database.inTransaction).toBe(false);
      throw new Error('Disk is full');
    });
    expect(() => mutations.mutate({ vevaviId: sessionId, reason: 'Draw', mutation: () => {} })).toThrow('Disk is full');
    expect(persist).toHaveBeenCalledWith(vevaviId);
    expect(look().entries).toEqual(['Draw']);
  });
});
