import { spawn } from 'node:child_process';
import crypto, { createHash } from 'node:crypto';
import { once } from 'node:events';
import fs, { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { extname, join, relative, resolve } from 'node:path';
import sharp from 'sharp';
import { copyFolder } from '../platform/copy-folder.js';
import { openSQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { SAMPLE_PROJECT_FOLDER_NAME, sampleReleaseFile } from '../runtime/modules/sample-project/sample-project.js';
import { createWorkspaceStore, type WorkspaceStore } from '../runtime/store/store.js';
import type { LocalAssetImport } from '../shared/contracts/assets.js';
import type { MediaKind } from '../shared/contracts/foundation.js';
import type { VevaviRelation } from '../shared/contracts/vevavi.js';
import { type AppLocale, supportedLocales } from '../shared/copy/locale.js';
import { vevaviAssetGridGeometry } from '../shared/vevavi/vevavi-node-geometry.js';

// Makes the project with which a new installation begins. The runtime itself makes it, out of assets/sample-project, as a
// user would; so it opens like any other project folder. Made again from the same content it is the same, byte for byte:
// otherwise every build would count as a new release of it. There is one for each language of the application.

interface SampleTexts {
  title: string;
  description: string;
  text?: string;
}

interface SampleCard extends SampleTexts {
  id: string;
  kind: 'text' | 'image' | 'video' | 'audio';
  'zh-CN': SampleTexts;
  file?: string;
  x: number;
  y: number;
  width: number;
  height: number;
}

interface SampleVevavi {
  title: string;
  /** The cards that can be read when the canvas opens: its first part. */
  opensOn: string[];
  groups: { title: string; cards: string[]; 'zh-CN': { title: string } }[];
  cards: SampleCard[];
  relations: VevaviRelation[];
}

const [content = 'assets/sample-project', target = '.build/sample-project', locale] = process.argv.slice(2);
const madeAt = Date.parse('2026-01-01T12:00:00Z');
const SystemDate = Date;

if (locale) await makeOne(locale as AppLocale);
else {
  rmSync(target, { recursive: true, force: true });
  // Each in a process of its own, as both take seconds.
  const makers = supportedLocales.map((each) =>
    once(spawn(process.execPath, [import.meta.filename, content, target, each], { stdio: 'inherit' }), 'exit'),
  );
  process.exitCode = Math.max(...(await Promise.all(makers)).map(([code]) => code ?? 1));
}

async function makeOne(locale: AppLocale): Promise<void> {
  makeProcessRepeatable();
  const workspace = mkdtempSync(join(tmpdir(), 'ambrel-sample-'));
  try {
    await makeSampleProject(workspace, locale);
  } finally {
    rmSync(workspace, { recursive: true, force: true });
  }
}

/** Makes ids and times the same from here on, each time, and waits for no disk. This process does nothing else. */
function makeProcessRepeatable(): void {
  let steps = 0;
  globalThis.Date = class extends SystemDate {
    constructor(...values: [number]) {
      super(...((values.length > 0 ? values : [madeAt + ++steps]) as [number]));
    }
    static override now = () => madeAt + ++steps;
  } as DateConstructor;

  let ids = 0;
  crypto.randomUUID = () => {
    const digits = createHash('sha256').update(`sample ${++ids}`).digest('hex');
    return `${digits.slice(0, 8)}-${digits.slice(8, 12)}-4${digits.slice(13, 16)}-8${digits.slice(17, 20)}-${digits.slice(20, 32)}`;
  };
  globalThis.crypto.randomUUID = crypto.randomUUID;
  // Nothing is lost with these files.
  fs.fsyncSync = () => {};
  syncBuiltinESMExports();
}

async function makeSampleProject(workspace: string, locale: AppLocale): Promise<void> {
  const canvases = readCanvases(locale);
  // First: whatever the runtime does later on its own must not come between two steps.
  const assets = new Map<SampleCard, SampleAsset>();
  for (const card of canvases.flatMap(({ cards }) => cards)) if (card.file) assets.set(card, await assetOf(card));

  const database = openSQLiteConnection(join(workspace, 'workspace.sqlite'));
  // Nothing is lost with this database.
  database.pragma('synchronous = OFF');
  const projects = join(workspace, 'projects');
  const store = createWorkspaceStore(database, { bootstrap: 'deferred', managedProjectsRoot: projects });
  const { services } = store;
  services.setAppLocale(locale);
  const { projectId, vevaviId: emptyVevaviId } =
    services.workspaceCreation.createManagedProject(SAMPLE_PROJECT_FOLDER_NAME);
  const vevaviIds = canvases.map((vevavi) => addVevavi(store, projectId, vevavi, assets));
  // The project opens with its first canvas. Lists begin with the one that changed last, which is to be the same.
  const now = Date.now();
  for (const [index, vevaviId] of vevaviIds.toReversed().entries()) {
    services.workspaceCatalog.touchVevaviAndProject(vevaviId, new Date(now + index).toISOString());
    services.vevaviWorkspacePersistence.requestPersist(vevaviId);
  }
  services.workspaceVevaviDeletion.delete(emptyVevaviId);
  services.vevaviWorkspacePersistence.flush();
  // Nobody should be able to undo the sample, or read how it came about.
  database.exec('DELETE FROM vevavi_revisions; DELETE FROM messages;');
  // Then the first reading of a canvas finds its files as they were.
  database.prepare('UPDATE vevavi_nodes SET file_mtime_ms = ? WHERE file_path IS NOT NULL').run(madeAt);
  store.close();
  database.close();

  const folder = join(projects, SAMPLE_PROJECT_FOLDER_NAME);
  // The cards have the same files.
  for (const name of ['revisions', 'trash']) rmSync(join(folder, '.ambrel', name), { recursive: true, force: true });
  for (const path of filesIn(folder)) utimesSync(path, madeAt / 1000, madeAt / 1000);
  const own = join(target, locale);
  copyFolder(folder, join(own, SAMPLE_PROJECT_FOLDER_NAME), { preserveTimestamps: true });
  writeFileSync(join(own, sampleReleaseFile), `${digestOf(folder)}\n`);
}

/** The titles of the canvases are the same in each language, because the home page finds them by these. */
function readCanvases(locale: AppLocale): SampleVevavi[] {
  const { canvases } = JSON.parse(readFileSync(join(content, 'canvases.json'), 'utf8')) as { canvases: SampleVevavi[] };
  if (locale === 'en-US') return canvases;
  return canvases.map((vevavi) => ({
    ...vevavi,
    groups: vevavi.groups.map((group) => ({ ...group, ...group[locale] })),
    cards: vevavi.cards.map((card) => ({ ...card, ...card[locale] })),
  }));
}

function addVevavi(
  { services }: WorkspaceStore,
  projectId: string,
  vevavi: SampleVevavi,
  assets: ReadonlyMap<SampleCard, SampleAsset>,
): string {
  const { vevaviDocuments: documents, vevaviNodeCreations: creations } = services;
  const { vevaviId, sessionId } = services.workspaceCreation.createVevavi(vevavi.title, projectId);
  const nodeIds = new Map<string, string>();
  // A canvas that nobody has opened yet shows its last cards, where the window is too small for all of them.
  const isShownFirst = ({ id }: SampleCard) => Number(vevavi.opensOn.includes(id));
  for (const card of vevavi.cards.toSorted((one, other) => isShownFirst(one) - isShownFirst(other))) {
    const { title, description, text, x, y, width, height } = card;
    const position = { x, y };
    const asset = assets.get(card);
    const nodeId = asset
      ? creations.addImportedAssets({ sessionId, assets: [{ ...asset, id: crypto.randomUUID() }], position })!
      : creations.addNode({
          sessionOrVevaviId: vevaviId,
          kind: 'instruction',
          data: { title, description: text },
          position,
        });
    nodeIds.set(card.id, nodeId);
    const { badge: _, ...data } = documents.findDocumentNode(vevaviId, nodeId)!.data;
    const texts = asset ? { title, description } : {};
    const shape = asset && !keepsShape(nodeId, asset, card) ? { resizeMode: 'free' as const } : {};
    const size = { width, height };
    documents.updateNodePositions(vevaviId, [{ nodeId, x, y }]);
    documents.updateNodeSize({ vevaviId, nodeId, ...size, data: { ...data, ...texts, ...shape, ...size } });
  }
  const idOf = (id: string) => nodeIds.get(id)!;
  const relations = vevavi.relations.map(({ source, target }) => ({ source: idOf(source), target: idOf(target) }));
  services.vevaviRelations.connect(vevaviId, relations);
  for (const { title, cards } of vevavi.groups) {
    services.vevaviGrouping.createGroup(vevaviId, { title, nodeIds: cards.map(idOf) });
  }
  return vevaviId;
}

/** Whether the card could get its size while it keeps the shape of the picture, which none can be smaller than at first. */
function keepsShape(id: string, asset: SampleAsset, { width, height }: SampleCard): boolean {
  const { cardWidth, cardHeight } = vevaviAssetGridGeometry([{ id, ...asset }])!;
  return width >= cardWidth && Math.abs(height - (width * cardHeight) / cardWidth) < 3;
}

type SampleAsset = Omit<LocalAssetImport, 'id'>;

async function assetOf({ title, kind, file = '', width, height }: SampleCard): Promise<SampleAsset> {
  const localPath = resolve(content, file);
  const bytes = readFileSync(localPath);
  const frame = kind === 'image' ? await sharp(bytes).metadata() : { width, height };
  return {
    name: `${title}${extname(file)}`,
    kind: kind as MediaKind,
    localPath,
    size: bytes.length,
    contentHash: createHash('sha256').update(bytes).digest('hex'),
    ...(kind !== 'audio' && { width: frame.width, height: frame.height }),
  };
}

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, name))
    .filter((path) => statSync(path).isFile())
    .sort();
}

function digestOf(folder: string): string {
  const digest = createHash('sha256');
  for (const path of filesIn(folder)) digest.update(relative(folder, path)).update('\0').update(readFileSync(path));
  return digest.digest('hex');
}
