/*
 * Runs the asset reading tools from end to end against a project in a folder, through the same
 * durable path as a call by the model. `open` starts a project and returns helpers: `add` writes a
 * page to disk and imports it, `call` invokes a tool in a run of its own. The tests cover paging,
 * redaction, refused input, changed files and the switch of the metadata tool.
 */
import { randomUUID } from 'node:crypto';
import { rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { callDurableTool } from './durable-tools-fixture.js';
import { openToolProject } from './tool-project-fixture.js';

/**
 * The metadata tool is switched on by default here, so a test that wants it off has to pass its
 * own environment.
 */
async function open(environment = { AMBREL_TOOL_RUNTIME_ASSET_METADATA: '1' }) {
  const { runtime, folder, sessionId, vevaviId, startRun } = openToolProject({ environment });
  const { services } = runtime;
  return {
    services,
    sessionId,
    vevaviId,
    folder,
    async add(name: string) {
      const localPath = join(folder, `${randomUUID()}.html`);
      const page = `<!doctype html><title>${localPath}</title>`;
      writeFileSync(localPath, page);
      const { nodeIds } = services.vevaviNodeCreations.addImportedAssetsWithResult({
        sessionId,
        assets: [{ id: randomUUID(), name, kind: 'html', localPath, size: page.length, contentHash: sha256Hex(page) }],
      });
      // The import returns only node ids, so the item is read back from the document to get its id
      // and its asset reference.
      const [item] = services.vevaviDocuments.findNodeRecord(vevaviId, nodeIds[0]!)!.data.items!;
      return { item: item!, page };
    },
    call(modelToolName: string, input: object) {
      return callDurableTool(runtime, { agentRunId: startRun(), sessionId, modelToolName, input });
    },
  };
}

// The first name holds a token, a home path and a signed query on purpose. The search must still
// find it by the harmless word in it, but must not repeat the other parts.
it('searches the library without telling places, addresses or secrets', async () => {
  const { add, call } = await open();
  const { item } = await add('Bearer abcdefghijk1 at /home/me/boat.png?sig=abc');
  const sail = await add('Sail');
  // With two assets and a limit of 1, the first page holds one item and points to cursor 1. The
  // second page holds the other item and has no cursor, which marks the end.
  const first = (await call('asset_catalog_search', { limit: 1 })) as { items: object[]; nextCursor: number };
  expect(first).toMatchObject({
    schema: 'ambrel.asset.catalog.search.v1',
    items: [{ mediaKind: 'html' }],
    nextCursor: 1,
  });
  const last = (await call('asset_catalog_search', { cursor: 1 })) as typeof first;
  expect([last.items.length, last.nextCursor]).toEqual([1, undefined]);
  const { items } = (await call('asset_catalog_search', { query: 'boat' })) as { items: { name: string }[] };
  expect(items).toHaveLength(1);
  expect(items[0]!.name).not.toMatch(/abcdefghijk|home|sig=abc/);
  const inspect = async (versionId: string) => (await call('asset_version_inspect', { versionId })) as object;
  const { versionId } = item.assetRef!;
  expect(await inspect(versionId)).toMatchObject({ asset: { versionId, versionNumber: 1 } });
  // The path has to be relative to the project, hence the pattern that forbids a leading slash.
  expect(await inspect(sail.item.assetRef!.versionId)).toMatchObject({
    asset: { projectFile: { projectRelativePath: expect.stringMatching(/^[^/].*Sail/) } },
  });
  expect(await call('asset_members_list', { versionId })).toEqual({
    schema: 'ambrel.asset.members.list.v1',
    versionId,
    shape: 'file',
    total: 0,
    members: [],
  });
});

it.each([
  ['asset_catalog_search', { limit: 51 }, 'Asset limit must be between 1 and 50'],
  ['asset_catalog_search', { cursor: '1' }, 'Asset cursor is invalid'],
  ['asset_catalog_search', { query: '  ' }, 'asset.catalog.search query is invalid'],
  ['asset_catalog_search', { path: '/' }, 'asset.catalog.search input contains unsupported fields'],
  ['asset_version_inspect', {}, 'asset.version.inspect versionId is invalid'],
  ['asset_version_inspect', { versionId: 'gone' }, 'Asset version does not exist or is inaccessible'],
  ['asset_metadata_inspect', { itemId: 'gone' }, 'Asset does not exist or is unreadable'],
  ['asset_metadata_inspect', { itemId: 'a', path: '/' }, 'asset.metadata.inspect only accepts itemId'],
])('%s refuses %j', async (tool, input, message) => {
  const { call } = await open();
  await expect(call(tool, input)).rejects.toThrow(message);
});

// The steps build on each other, because all of them change the same file: first intact, then
// overwritten, then deleted, then replaced by a link.
it('tells what a file is from its bytes, and refuses one that is not what was recorded', async () => {
  const { add, call, services, sessionId } = await open();
  const { item, page } = await add('Boat');
  // The spaces around the id check that the input is trimmed before the lookup.
  const inspect = () => call('asset_metadata_inspect', { itemId: ` ${item.id} ` });
  expect(await inspect()).toMatchObject({
    schema: 'ambrel.asset-metadata.v1',
    asset: {
      itemId: item.id,
      name: 'Boat',
      mediaType: 'text/html',
      byteSize: page.length,
      observedContentHash: sha256Hex(page),
      changedSinceIndexed: false,
    },
  });
  const { localPath } = services.runtimeAssetAccess.resolveLocalAssetForTool(sessionId, item.id);
  writeFileSync(localPath, 'other');
  await expect(inspect()).rejects.toThrow('Asset content does not match the verified version');
  rmSync(localPath);
  await expect(inspect()).rejects.toThrow('Asset does not exist or cannot be read');
  // The link can be made only because the file was removed above; `symlinkSync` fails on a path
  // that exists. A link is refused even where its target could be read.
  symlinkSync('/etc/hostname', localPath);
  await expect(inspect()).rejects.toThrow('Asset is not a readable regular file');
});

it('looks into no file unless it was switched on', async () => {
  const { call } = await open({ AMBREL_TOOL_RUNTIME_ASSET_METADATA: '0' });
  await expect(call('asset_metadata_inspect', { itemId: 'a' })).rejects.toThrow('does not allow new tasks');
});
