/*
 * Checks the read service against the canvas of the shared fixture, with fakes only for the folder
 * scan and the lookup of project files. Each test calls `open` for its own canvas, fills it
 * through `addNodes` and then compares what the service answers. Between them they cover the
 * projection of cards and edges, the scan that comes before the read, the choice of session for
 * file locations, and the filter of card ids.
 */
import { expect, it, vi } from 'vitest';
import type { ArtifactItem } from '../../../../shared/contracts/assets.js';
import { openVevavi } from '../../../testing/vevavi-fixture.js';
import { VevaviStateReadService } from './vevavi-state-read-service.js';

function open() {
  const canvas = openVevavi();
  const files = { scan: vi.fn((_vevaviId: string) => false) };
  // Knows a place for `sky v1` alone. Another version is absent from the map, which the service
  // takes as having no file in the project.
  const projectFiles = {
    projectFilesForVersions: vi.fn((_sessionId: string, versionIds: readonly string[]) => {
      const file = { cwdId: 'folder', projectRelativePath: 'sky.png' };
      return new Map(versionIds.includes('sky v1') ? [['sky v1', file]] : []);
    }),
  };
  return { ...canvas, files, projectFiles, states: new VevaviStateReadService({ ...canvas, files, projectFiles }) };
}

it('shows the cards with what they were made from, or everything as it is stored', () => {
  const { addNodes, host, vevaviId, states, change, documents } = open();
  addNodes({ id: 'group', kind: 'group' }, { id: 'member', groupId: 'group' }, { id: 'a', text: 'One' });
  addNodes({ id: 'work', kind: 'operation' }, { id: 'b' });
  host.insertEdge(vevaviId, 'a', 'work');
  host.insertEdge(vevaviId, 'work', 'b');
  const place = { nodeId: 'a', x: 1, y: 0 };
  const move = () => {
    documents.updateNodePositions(vevaviId, [place]);
    return [place];
  };
  change(move, { reason: 'Moved' });

  const content = states.getVevavi(vevaviId);
  expect(content).toMatchObject({ id: vevaviId, documentRevision: 3, nodeCount: 3, sessionCount: 1 });
  expect(content.nodes.map(({ id }) => id)).toEqual(['member', 'a', 'b']);
  // Index 1 is `a`, the card with text. Its move changed the position and added no version.
  expect(content.nodes[1]!.file!.revisions).toHaveLength(1);
  // The stored path a → work → b shrinks to one edge, because `work` is an operation and is not
  // among the listed cards.
  expect(content.edges).toEqual([{ id: 'projected:a:b', source: 'a', target: 'b' }]);
  expect(content.vevaviHistory).toMatchObject({ undoAvailable: true, redoAvailable: false, lastChange: 'Moved' });

  const complete = states.getVevavi(vevaviId, { includeStructureNodes: true });
  expect(complete.nodes.map(({ id }) => id)).toEqual(['group', 'member', 'a', 'work', 'b']);
  expect(complete.edges).toMatchObject([
    { source: 'a', target: 'work' },
    { source: 'work', target: 'b' },
  ]);
});

it('reads what is on disk now', () => {
  const { addNodes, states, vevaviId, files } = open();
  // The card appears during the scan, so it is in the answer only if the rows are read afterwards.
  files.scan.mockImplementation(() => {
    addNodes({ id: 'found' });
    return true;
  });
  expect(states.getVevavi(vevaviId).nodes).toMatchObject([{ id: 'found' }]);
  // Forgets the calls but keeps the implementation, so the last check counts only the read of the
  // unknown canvas, which must fail before the scan.
  files.scan.mockClear();
  expect(() => states.getVevavi('unknown')).toThrow('Vevavi does not exist');
  expect(files.scan).not.toHaveBeenCalled();
});

it('says where the files of items lie in the project, for whoever reads', () => {
  const { addNodes, states, vevaviId, sessionId, database, projectFiles } = open();
  const item = (id: string, shape: string): ArtifactItem => ({
    id,
    name: id,
    kind: 'image',
    assetRef: { assetId: id, versionId: `${id} v1`, shape },
    projectFile: { cwdId: 'folder', projectRelativePath: 'earlier.png' },
  });
  addNodes({ id: 'a', data: { items: [item('sky', 'file'), item('sea', 'file'), item('all', 'collection')] } });
  const locations = () =>
    states.getVevavi(vevaviId).nodes[0]!.data.items!.map(({ projectFile }) => projectFile?.projectRelativePath);
  // All three items were stored with `earlier.png`. The lookup replaces it for `sky`, removes it
  // for `sea`, whose version it does not find, and leaves the collection alone, as that has no
  // single file to look up.
  expect(locations()).toEqual(['sky.png', undefined, 'earlier.png']);
  expect(projectFiles.projectFilesForVersions).toHaveBeenCalledWith(sessionId, ['sky v1', 'sea v1']);

  states.getVevavi(vevaviId, { accessSessionId: 'reader' });
  expect(projectFiles.projectFilesForVersions).toHaveBeenLastCalledWith('reader', expect.anything());
  // Without sessions there is no latest one to fall back on, so the lookup is skipped.
  database.prepare('DELETE FROM sessions').run();
  projectFiles.projectFilesForVersions.mockClear();
  states.getVevavi(vevaviId);
  expect(projectFiles.projectFilesForVersions).not.toHaveBeenCalled();
});

it('names the cards that a conversation can refer to', () => {
  const { addNodes, states, vevaviId, documents } = open();
  addNodes({ id: 'a' }, { id: 'work', kind: 'operation' }, { id: 'gone' });
  documents.markNodesTrashed(vevaviId, [{ id: 'gone' }], '2030-01-01T00:00:00.000Z');
  // The repeated `a` comes back once, and the result does not follow the order asked for. `gone`
  // stays although it is in the trash.
  expect(states.filterActiveNodeIds(vevaviId, ['gone', 'a', 'a', 'work', 'unknown'])).toEqual(['a', 'gone']);
});
