/*
 * Checks against a real database how the cards and versions behind a material are found. One test
 * places cards that hold versions and asks which card stands for each; the other records
 * publications of pages and asks for the sources of a version. Both start from a fresh fixture,
 * and the order in which they insert rows decides what they expect.
 */
import { describe, expect, it } from 'vitest';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { addNode, artifactsIn } from '../assets/artifact-fixture.js';
import { SQLiteVevaviProvenanceRepository } from './sqlite-vevavi-provenance-repository.js';
import { VevaviProvenanceService } from './vevavi-provenance-service.js';

const sessionId = 'atlas/1';
const vevaviId = 'atlas/canvas';

function openProvenance() {
  const { database } = artifactsIn(createWorkspaceDatabase(), [sessionId]);
  const holding = (versionId: string): ArtifactItem[] => [
    { id: `item ${versionId}`, name: 'cat', kind: 'image', assetRef: { assetId: 'asset', versionId, shape: 'file' } },
  ];
  // Keeps the text columns and effect ids of the rows distinct, and serves as the commit time, so
  // a later call is a newer publication.
  let count = 0;
  const publish = (versionId: string, request: string) => {
    count += 1;
    const texts = ['receipt_id', 'effect_key', 'adapter_digest', 'input_hash', 'manifest_hash', 'result_hash'];
    insertRow(database, 'tool_asset_effects', {
      ...Object.fromEntries(texts.map((column) => [column, `${column} ${count}`])),
      effect_id: `effect ${count}`,
      effect_ordinal: 0,
      session_id: sessionId,
      capability: 'document.html.publish',
      spec_version: 1,
      verification_gate_id: 'gate',
      request_json: request,
      result_json: JSON.stringify({ assetRef: { versionId } }),
      committed_at_ms: count,
    });
  };
  return {
    database,
    provenance: new VevaviProvenanceService(new SQLiteVevaviProvenanceRepository(database)),
    holding,
    publish,
  };
}

describe('what a material was made from', () => {
  // With 'new' left out, 'b' and 'a' both lead to 'first', which comes back once although it is in
  // the trash, and 'missing' adds nothing. The cut-off JSON of 'broken' must be passed over
  // without an error. Without the exclusion 'new' is the earliest holder of 'a'.
  it('lies on the first card that holds it', () => {
    const { database, provenance, holding } = openProvenance();
    addNode(database, { id: 'broken', vevaviId, dataJson: '{"items": "a' });
    addNode(database, { id: 'new', vevaviId, items: holding('a') });
    addNode(database, { id: 'first', vevaviId, items: [...holding('a'), ...holding('b')], trashed: true });
    addNode(database, { id: 'second', vevaviId, items: holding('a') });
    const find = (...versionIds: string[]) => provenance.findVevaviNodesForAssetVersions(vevaviId, versionIds, 'new');
    expect(find('b', 'a', 'missing')).toEqual(['first']);
    expect(provenance.findVevaviNodesForAssetVersions(vevaviId, ['a'])).toEqual(['new']);
  });

  // The newest publication of 'page', with 13 ids, is passed over, and the one before it yields
  // 'a' and 'b', trimmed and without the repeat, so 'old' is never reached. Declared ids take the
  // place of embedded ones: 7 is dropped as no string, the second 'x' as a repeat, and 'z' comes
  // last. A request that is not valid JSON gives an empty list, as does a version never published.
  it('is what it names, or what its page embeds', () => {
    const { provenance, publish } = openProvenance();
    const sourcesOf = (versionId: string, metadata?: Record<string, unknown>) =>
      provenance.sourceVersionIdsForProjectedAsset(sessionId, versionId, metadata);
    const page = (...ids: string[]) => JSON.stringify({ html: ids.map((id) => `{{asset:${id}}}`).join('') });
    publish('page', page('old'));
    publish('page', page(' a ', 'b', 'a'));
    publish('page', page(...Array.from({ length: 13 }, (_, index) => `v${index}`)));
    publish('other', '{');
    expect(sourcesOf('page')).toEqual(['a', 'b']);
    expect(sourcesOf('page', { sourceVersionIds: ['x', 7, 'y', 'x'], sourceVersionId: 'z' })).toEqual(['x', 'y', 'z']);
    expect([sourcesOf('other'), sourcesOf('unknown')]).toEqual([[], []]);
  });
});
