/*
 * Makes single host calls throw around the commit of a change, then checks who hears of the
 * failure and what pages show. `open` prepares a canvas per test, `changes` holds changes that
 * touch files, and the tests compare `shown()`, what pages have been told, with `stored()`, what
 * the database holds. A failure after the commit reaches the caller or the log while the change
 * stays; one before it ends the change.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';

afterEach(() => void vi.restoreAllMocks());

type Canvas = ReturnType<typeof openVevaviContent>;

/**
 * Each of these touches a file, which is why a failure after the commit is thrown at the caller
 * instead of being logged.
 */
const changes: Record<string, (canvas: Canvas) => unknown> = {
  'a new text': ({ creations, vevaviId }) =>
    creations.addNode({ sessionOrVevaviId: vevaviId, kind: 'instruction', data: { title: '' } }),
  'a new description': ({ content, vevaviId }) =>
    content.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId: 'a', description: 'Two' }] }),
  'a filled draft': ({ content, vevaviId }) => content.fillText(vevaviId, { nodeId: 'a', text: 'Two' }),
  'a card in the trash': ({ trash, vevaviId }) => trash.remove(vevaviId, ['a']),
  'a card from the trash': ({ trashRestore, vevaviId }) => trashRestore.restore(vevaviId, ['b']),
};

function open(): Canvas {
  const canvas = openVevaviContent();
  canvas.addNodes({ id: 'a', kind: 'instruction', text: 'One' }, { id: 'b', text: 'One' });
  // `b` has to lie in the trash already, or the last of the changes would have nothing to restore.
  canvas.trash.remove(canvas.vevaviId, ['b']);
  return canvas;
}

it.each(Object.entries(changes))('pages hear of %s although the canvas folder cannot be written', (_name, change) => {
  const canvas = open();
  const { host, shown, stored } = canvas;
  const before = stored();
  vi.spyOn(host, 'persistVevaviWorkspace').mockImplementation(() => {
    throw new Error('The disk is full');
  });
  expect(() => change(canvas)).toThrow('The disk is full');
  // One revision further in spite of the error, since the folder is written only after the commit.
  expect(stored().documentRevision).toBe(before.documentRevision + 1);
  expect(shown()).toEqual(stored());
});

it('pages hear of a change whose earlier files cannot be removed', () => {
  const canvas = open();
  vi.spyOn(canvas.host, 'commitVevaviFileJournal').mockImplementation(() => {
    throw new Error('The file is locked');
  });
  expect(() => changes['a new description']!(canvas)).toThrow('The file is locked');
  expect(canvas.shown()).toEqual(canvas.stored());
});

it('a change of the database alone succeeds, and the folder that stays behind is logged', () => {
  const { creations, vevaviId, host, shown, stored } = open();
  vi.spyOn(host, 'persistVevaviWorkspace').mockImplementation(() => {
    throw new Error('The disk is full');
  });
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // A draft has no file, so `noteFailure` logs here instead of throwing.
  creations.addDraft({ sessionOrVevaviId: vevaviId });
  expect(log).toHaveBeenCalledOnce();
  expect(shown()).toEqual(stored());
});

it('everybody hears of a part of a larger unit of work once that has committed', () => {
  const { creations, vevaviId, unitOfWork, deltas } = open();
  const published = deltas.length;
  unitOfWork.run(() => {
    creations.addDraft({ sessionOrVevaviId: vevaviId });
    expect(deltas).toHaveLength(published);
  });
  expect(deltas).toHaveLength(published + 1);
});

it('the cause of a failure reaches the caller also when files cannot be put back', () => {
  const canvas = open();
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(canvas.host, 'rollbackVevaviFileJournal').mockImplementation(() => {
    throw new Error('The file is locked');
  });
  // The revision is compared after `write`, so the new file already stands there when the change
  // fails.
  vi.spyOn(canvas.documents, 'compareAndSetDocumentRevision').mockReturnValue(false);
  expect(() => changes['a new description']!(canvas)).toThrow('Aggregate revision conflict');
  expect(log).toHaveBeenCalledOnce();
});
