import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, extname, join } from 'node:path';
import { setImmediate as turnForOthers } from 'node:timers/promises';
import { expect } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { projectManifestRelativePath, projectStateDatabaseRelativePath } from '../project-folder/project-package.js';
import { type ListedProject, Person, type Work } from './person-fixture.js';
import { filesWithContent, synchronise } from './shared-folder-fixture.js';

interface Turn {
  me: Person;
  other: Person;
  number: number;
  /** Makes names that nobody has had. */
  name(kind: string): string;
}

/** Somebody at work on a canvas. */
interface CanvasTurn extends Turn {
  project: ListedProject;
  vevaviId: string;
  sessionId: string;
  work: Work;
}

const pick = <T>(list: readonly T[], number: number): T | undefined => list[number % list.length];

/** A project whose folder is in its place. */
const present = ({ me, number }: Turn) =>
  pick(
    me.projects.filter(({ root }) => existsSync(root)),
    number,
  );

/** A step in a project whose folder is there. */
const inProject = (step: (turn: Turn & { project: ListedProject }) => unknown) => (turn: Turn) => {
  const project = present(turn);
  return project && step({ ...turn, project });
};

/** A change of a canvas. */
const onCanvas = (step: (turn: CanvasTurn) => unknown) =>
  inProject((turn) => {
    const { me, project, number } = turn;
    const vevaviId = pick(me.canvasesOf(project.id), number);
    if (!vevaviId) return;
    me.changed.add(project.id);
    return step({ ...turn, vevaviId, sessionId: me.sessionOf(vevaviId), work: me.work.get(project.id)! });
  });

/** A change of a text card. */
const onText = (step: (turn: CanvasTurn & { nodeId: string; title: string }) => unknown) =>
  onCanvas((turn) => {
    const texts = turn.me.cardsOf(turn.vevaviId).filter(({ kind }) => kind === 'instruction');
    const card = pick(texts, turn.number);
    return card && step({ ...turn, nodeId: card.id, title: card.data.title });
  });

/** A material that the library of any project lists, and whose file is not away. */
function materialAtHand({ app }: Person, number: number): string | undefined {
  const listed = new Set(app.rows('asset_fabric_catalog_entries').map(({ pinned_version_id }) => pinned_version_id));
  const files = app
    .rows('asset_fabric_replicas')
    .filter(({ version_id, runtime_locator }) => listed.has(version_id) && existsSync(String(runtime_locator)));
  return pick(files, number)?.version_id as string | undefined;
}

function collect(input: { me: Person; sessionId: string; title: string; assetId: string }): void {
  const { me, sessionId, title, assetId } = input;
  const { assetFabric } = me.app.services;
  const scopeId = assetFabric.ensureSessionProject(sessionId);
  assetFabric.addFolderMembers(sessionId, assetFabric.createCatalogFolder(sessionId, scopeId, title), [assetId]);
}

/** Another program saves a file, and the clock of the file system tells this save from the last one. */
function save(path: string, text: string): void {
  writeFileSync(path, text);
  const later = new Date(Date.now() + 1_000);
  utimesSync(path, later, later);
}

const copyFolder = (from: string, to: string) => cpSync(from, to, { recursive: true, preserveTimestamps: true });

function plugIn(me: Person): void {
  for (const { root } of me.projects) {
    if (!existsSync(root) && existsSync(`${root} away`)) renameSync(`${root} away`, root);
  }
}

/** The agent keeps this with the project, which may show no canvas. */
const remember = inProject(({ me, project, name }) => {
  const content = name('Shots are numbered');
  me.changed.add(project.id);
  me.app.database
    .prepare(
      "INSERT INTO memories (project, target, content, created, last_referenced) VALUES (?, 'memory', ?, '2026', '2026')",
    )
    .run(project.id, content);
  me.work.get(project.id)!.set(content, 'remembered');
});

/** For tests: what two people do, each with an application of their own, and what becomes of their folders. */
export const steps = {
  create: ({ me, name }: Turn) => me.create(name('Film')),
  addCanvas: inProject(({ me, project, name }) => {
    me.app.services.workspaceCreation.createVevavi(name('Cast'), project.id);
    me.changed.add(project.id);
  }),

  write: onCanvas(({ me, vevaviId, work, name }) => {
    const title = name('Shot');
    me.app.addText(vevaviId, title, `${title}. Rain`);
    work.set(title, `${title}. Rain`);
  }),
  import: onCanvas(({ me, sessionId, work, name }) => {
    const title = name('sky');
    me.app.importFile(sessionId, `${title}.png`, title);
    work.set(`${title}.png`, title);
  }),
  say: onCanvas(({ me, sessionId, work, name }) => {
    const content = name('Make it bluer');
    me.app.services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content });
    work.set(content, 'said');
  }),
  /** The agent works on a message, and is interrupted or not. */
  think: onCanvas(({ me, sessionId, work, number, name }) => {
    const content = name('Look at the sky');
    me.app.services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content });
    work.set(content, 'said');
    const text = name('The sky');
    me.app.write(sessionId, text);
    if (number % 2) me.app.recordTranscript(sessionId);
    work.set(JSON.stringify({ text }), 'thought');
  }),
  rewrite: onText(({ me, vevaviId, nodeId, title, work, name }) => {
    const description = name('Snow');
    me.app.services.vevaviNodeContentMutations.update({
      sessionOrVevaviId: vevaviId,
      updates: [{ nodeId, description }],
    });
    work.set(title, description);
  }),
  /** The agent writes what a card says. */
  fill: onText(({ me, vevaviId, nodeId, title, work, name }) => {
    const text = `# ${name('Scene')}\n\n${name('Dawn')}`;
    me.app.services.vevaviNodeContentMutations.fillText(vevaviId, { nodeId, text });
    work.set(title, text);
  }),
  /** Every version of a card can be brought back, and says what was written: nothing above that, and nothing less. */
  goBack: onCanvas(({ me, vevaviId, sessionId, number }) => {
    const { vevaviDocuments, vevaviNodeCurrentRevisions } = me.app.services;
    const nodeId = pick(me.cardsOf(vevaviId), number)?.id;
    if (!nodeId) return;
    const revisionId = vevaviDocuments.findDocumentNode(vevaviId, nodeId)!.currentRevisionId!;
    for (const { id } of vevaviDocuments.listNodeRevisions([nodeId]).get(nodeId) ?? []) {
      if (id === revisionId) continue;
      vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId, revisionId: id });
      const { description = '' } = vevaviDocuments.findDocumentNode(vevaviId, nodeId)!.data;
      expect(/^# (?!Scene)|^Dawn/.exec(description)?.input).toEqual(undefined);
    }
    vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId, revisionId });
  }),
  /** A copy of a card, under a name of its own. */
  duplicate: onCanvas((turn) => {
    const { me, vevaviId, sessionId, number } = turn;
    const { vevaviClipboard } = me.app.services;
    const card = pick(me.cardsOf(vevaviId), number);
    if (!card) return;
    const clipboardId = crypto.randomUUID();
    vevaviClipboard.copy(sessionId, [card.id], clipboardId);
    const point = { x: 5_000, y: 5_000 };
    return make(turn, () => vevaviClipboard.paste(sessionId, clipboardId, { type: 'point', point }));
  }),
  /** A card that follows from another. */
  connect: onCanvas(({ me, vevaviId, work, number, name }) => {
    const source = pick(me.cardsOf(vevaviId), number);
    if (!source) return;
    const title = name('Next shot');
    const target = me.app.addText(vevaviId, title, `${title}. Sun`);
    me.app.services.vevaviRelations.connect(vevaviId, [{ source: source.id, target }]);
    work.set(title, `${title}. Sun`);
    work.set(`${source.data.title} → ${title}`, 'related');
  }),
  trash: onCanvas(({ me, vevaviId, work, number }) => {
    const card = pick(me.cardsOf(vevaviId), number);
    if (!card) return;
    const { title } = card.data;
    const content = work.get(title)!;
    me.app.services.vevaviNodeTrash.remove(vevaviId, [card.id]);
    for (const made of work.keys()) if (made.split(' → ').includes(title)) work.delete(made);
    work.set(`${title}, thrown away`, content);
  }),
  group: onCanvas(({ me, vevaviId, work, number, name }) => {
    const free = me.cardsOf(vevaviId).filter(({ groupId }) => !groupId);
    const start = number % Math.max(1, free.length - 1);
    const members = free.slice(start, start + 2);
    if (members.length < 2) return;
    const title = name('Scene');
    const nodeIds = members.map(({ id }) => id);
    me.app.services.vevaviGrouping.createGroup(vevaviId, { title, description: title, nodeIds });
    work.set(title, title);
    for (const { data } of members) work.set(`${data.title} → ${title}`, 'grouped');
  }),
  /** A picture in a collection stays, whatever becomes of its card. */
  collect: onCanvas(({ me, project, sessionId, work, number, name }) => {
    const picture = pick(me.picturesOf(project.id), number);
    if (!picture) return;
    const title = name('Skies');
    collect({ me, sessionId, title, assetId: picture.assetId });
    work.set(title, picture.content);
  }),
  /** A picture that stands in the library alone, in a collection. */
  stock: onCanvas(async ({ me, sessionId, work, name }) => {
    const content = name('moon');
    const localPath = join(me.app.folder, `${content}.png`);
    writeFileSync(localPath, content);
    const { vevaviNodeCreations, projectArtifactDeliveryService } = me.app.services;
    const source = { id: content, name: `${content}.png`, kind: 'image', localPath, size: content.length } as const;
    const [listed] = await vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, [source]);
    const { assetId, versionId } = listed!;
    await projectArtifactDeliveryService.deliverMaterials(sessionId, [versionId]);
    collect({ me, sessionId, title: `All of ${content}`, assetId });
    work.set(`All of ${content}`, content);
  }),
  /** A picture is taken out of the library, and with that out of its collections. */
  unlist: onCanvas(({ me, project, sessionId, work, number }) => {
    const pictures = me.picturesOf(project.id);
    const assetId = pick(pictures, number)?.assetId;
    if (!assetId) return;
    const { assetFabric } = me.app.services;
    assetFabric.removeCatalogEntry(sessionId, assetFabric.ensureSessionProject(sessionId), assetId);
    for (const { collection } of pictures.filter((picture) => picture.assetId === assetId))
      if (collection) work.delete(collection);
  }),
  talkAnew: onCanvas(({ me, vevaviId }) => void me.app.services.sessionCreation.create({ vevaviId })),
  remember,
  /** A change of mind, at once or after a restart. */
  trashAndUndo: onCanvas(({ me, vevaviId, number }) => {
    const card = pick(me.cardsOf(vevaviId), number);
    if (!card) return;
    me.app.services.vevaviNodeTrash.remove(vevaviId, [card.id]);
    if (number % 2) me.restart({ isKilled: number % 3 === 0 });
    me.app.services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  }),
  /** A picture of any project, placed here. */
  fromLibrary: onCanvas(async ({ me, vevaviId, sessionId, work, number, name }) => {
    const versionId = materialAtHand(me, number);
    if (!versionId) return;
    const { materialProjections, vevaviNodeContentMutations } = me.app.services;
    const { nodeId, created } = await materialProjections.projectVersion(sessionId, versionId);
    if (!created) return;
    const title = name('Picture');
    vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, title }] });
    work.set(title, me.lookAt(vevaviId).get(title)!);
  }),
  deliver: onCanvas(async ({ me, sessionId, number }) => {
    const versionId = materialAtHand(me, number);
    if (versionId) await me.app.services.projectArtifactDeliveryService.deliverVersion(sessionId, versionId);
  }),

  editOutside: onText(({ me, vevaviId, nodeId, title, work, name }) => {
    const text = name('Fog');
    save(me.fileOf(vevaviId, nodeId), text);
    work.set(title, text);
  }),
  renameOutside: onText(({ me, vevaviId, nodeId, title, work, name }) => {
    const path = me.fileOf(vevaviId, nodeId);
    renameSync(path, join(dirname(path), `${name('Take')}${extname(path)}`));
    const renamed = me.cardsOf(vevaviId).find(({ id }) => id === nodeId)!.data.title;
    for (const [made, content] of [...work]) {
      if (!made.split(' → ').includes(title)) continue;
      work.delete(made);
      work.set(made.replace(title, renamed), content);
    }
  }),

  /** Another program changes a picture where it was delivered to. The library has it as it was, if that is anywhere. */
  retouch: inProject(({ me, project, number, name }) => {
    const replicas = me.app.rows('asset_fabric_replicas');
    const files = me.app.rows('project_artifact_deliveries').flatMap((delivery) => {
      const path = join(project.root, String(delivery.relative_path));
      if (delivery.project_id !== project.id || !/^(?:assets|outputs)/.test(String(delivery.relative_path))) return [];
      const others = replicas
        .filter(({ version_id }) => version_id === delivery.version_id)
        .map(({ runtime_locator }) => String(runtime_locator))
        .filter((other) => other !== path && existsSync(other));
      const isKept = others.some((other) => sha256Hex(readFileSync(other)) === delivery.content_hash);
      return isKept && existsSync(path) ? path : [];
    });
    const path = pick(files, number);
    if (path) save(path, name('retouched'));
    me.changed.add(project.id);
  }),

  renameCanvas: onCanvas(({ me, vevaviId, name }) => {
    me.app.services.workspaceCatalogLifecycle.renameVevavi(vevaviId, name('Board'));
  }),
  archive: onCanvas(({ me, vevaviId }) => me.app.services.workspaceCatalogLifecycle.archiveVevavi(vevaviId)),
  takeOut: inProject(({ me, project, number }) => {
    const vevaviId = pick(me.archivedIn(project.id), number);
    if (!vevaviId) return;
    me.app.services.workspaceCatalogLifecycle.restoreVevavi(vevaviId);
    me.changed.add(project.id);
  }),
  deleteCanvas: onCanvas(async ({ me, project, vevaviId, work, number }) => {
    const deleted = me.lookAt(vevaviId);
    const { vevaviFileScan, cardCopies, workspaceVevaviDeletion } = me.app.services;
    const deleteWorkspaceDirectory = number % 2 === 0;
    if (deleteWorkspaceDirectory) await vevaviFileScan.keepContents(vevaviId);
    const deleteCopies = cardCopies.ofVevavi(vevaviId, project.root);
    workspaceVevaviDeletion.delete(vevaviId, { deleteWorkspaceDirectory });
    if (deleteWorkspaceDirectory) await deleteCopies();
    for (const title of deleted.keys()) work.delete(title);
  }),

  /** The folder gets another place, and is opened there. */
  move: inProject(({ me, project, name }) => {
    me.restart();
    const root = join(me.app.folder, name('Moved'));
    renameSync(project.root, root);
    expect(me.app.open(root).projectId).toBe(project.id);
  }),
  /** Two folders change places. */
  exchange({ me }: Turn) {
    const [one, two] = me.projects.filter(({ root }) => existsSync(root));
    if (!one || !two) return;
    me.restart();
    const aside = `${one.root} aside`;
    renameSync(one.root, aside);
    renameSync(two.root, one.root);
    renameSync(aside, two.root);
    me.restart();
    for (const { root } of [one, two]) me.app.open(root);
  },
  /** Somebody keeps a copy, and opens it. */
  copy: inProject(({ me, project, name }) => {
    me.restart();
    const root = join(me.app.folder, name('Copy'));
    copyFolder(project.root, root);
    me.open(root, me.work.get(project.id)!);
  }),
  /** The drive with the folder is taken away, */
  unplug: inProject(({ project }) => renameSync(project.root, `${project.root} away`)),
  /** and comes back. */
  plugIn: ({ me }: Turn) => plugIn(me),
  remove: inProject(async ({ me, project }) => {
    await me.app.services.repairProjectFiles(new AbortController().signal, project.id);
    me.app.services.projectDeletion.delete(project.id);
    me.shelf.set(project.root, me.work.get(project.id)!);
    me.work.delete(project.id);
  }),
  reopen({ me, number }: Turn) {
    const removed = pick([...me.shelf], number);
    if (!removed) return;
    me.open(...removed);
    me.shelf.delete(removed[0]);
  },
  /** The database of this morning is put back, as after a fault of the disk. */
  putBack: onCanvas(({ me, vevaviId, sessionId, work, name }) => {
    me.restart();
    const morning = me.app.database.serialize();
    const title = name('Today');
    me.app.addText(vevaviId, title, `${title}. Wind`);
    work.set(title, `${title}. Wind`);
    me.app.services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content: `${title}?` });
    work.set(`${title}?`, 'said');
    me.restart({ database: morning });
  }),

  /** The other person opens a copy, and has all that is in it. */
  share: inProject(({ me, other, project, name }) => {
    me.restart();
    const root = join(other.app.folder, name('Copy'));
    copyFolder(project.root, root);
    other.open(root, me.work.get(project.id)!);
  }),
  /** The folder goes to the other person, who has had it before and has done nothing with it since. */
  async handOver({ me, other, name }: Turn) {
    const shared = me.projects.find(({ id }) => other.projects.some((project) => project.id === id));
    if (!shared || !existsSync(shared.root) || other.changed.has(shared.id)) return;
    const { root } = other.projects.find(({ id }) => id === shared.id)!;
    if (!existsSync(root)) return;
    // What other programs do to the files is told with the next change.
    const projects = me.projects.filter((project) => existsSync(project.root));
    await remember({ me, other, name, number: projects.findIndex(({ id }) => id === shared.id) });
    other.restart();
    me.restart();
    rmSync(root, { recursive: true });
    copyFolder(shared.root, root);
    other.restart();
    other.work.set(shared.id, new Map(me.work.get(shared.id)));
    me.changed.delete(shared.id);
  },

  /** Something of the project is damaged that is not the content of its cards. */
  damageRows({ me }: Turn) {
    const { database } = me.app;
    // A disk tells nobody what it damages, so none of these is a change of the user.
    const triggers = database
      .prepare<[], { name: string; sql: string }>("SELECT name, sql FROM sqlite_schema WHERE type = 'trigger'")
      .all();
    for (const { name } of triggers) database.exec(`DROP TRIGGER ${name}`);
    database.pragma('ignore_check_constraints = ON');
    database.exec(`
      UPDATE node_revisions SET recipe_json = '{"localPath' WHERE recipe_json IS NOT NULL AND rowid % 3 = 0;
      UPDATE artifact_versions SET parameters_json = '{"localPath' WHERE rowid % 3 = 0;
      UPDATE vevavi_revisions SET snapshot_json = '{"localPath' WHERE rowid % 3 = 0;
      UPDATE messages SET references_json = '[{"nodeId' WHERE rowid % 3 = 0;
      UPDATE asset_fabric_versions SET metadata_json = '{"localPath' WHERE rowid % 3 = 0;
      UPDATE vevavi_nodes SET data_json = json_insert(data_json, '$.items[#]', json('{"name":1}'))
      WHERE data_json ->> '$.items' IS NOT NULL AND rowid % 3 = 0`);
    database.pragma('ignore_check_constraints = OFF');
    for (const { sql } of triggers) database.exec(sql);
  },
  /** A file of ours in the folder is cut off, as after a power cut. */
  damageFolder: inProject(({ project, number }) => {
    const vevavies = join(project.root, 'Vevavies');
    const manifests = existsSync(vevavies) ? readdirSync(vevavies, { recursive: true, encoding: 'utf8' }) : [];
    const files = [
      join(project.root, projectManifestRelativePath),
      join(project.root, projectStateDatabaseRelativePath),
      ...manifests.filter((name) => name.endsWith('.json')).map((name) => join(vevavies, name)),
    ];
    const file = pick(files, number);
    if (file && existsSync(file)) truncateSync(file, 20);
  }),
  /** Tools that clear up hidden folders do this. */
  loseThePackage: inProject(({ project }) => {
    rmSync(join(project.root, projectStateDatabaseRelativePath), { force: true });
  }),
  /** Results are moved to another drive. */
  link: inProject(({ me, project, name }) => {
    const outputs = join(project.root, 'outputs');
    const elsewhere = join(me.app.folder, name('drive'));
    if (existsSync(outputs)) renameSync(outputs, elsewhere);
    else mkdirSync(elsewhere);
    symlinkSync(elsewhere, outputs);
  }),

  restart: ({ me }: Turn) => me.restart(),
  kill: ({ me }: Turn) => me.restart({ isKilled: true }),
};

/** Gives new cards names of their own, and notes what they show. */
async function make({ me, vevaviId, work, name }: CanvasTurn, action: () => Promise<unknown>): Promise<void> {
  const before = new Set(me.lookAt(vevaviId).keys());
  const known = new Set(me.cardsOf(vevaviId).map(({ id }) => id));
  await action();
  for (const { id: nodeId } of me.cardsOf(vevaviId).filter(({ id }) => !known.has(id))) {
    me.app.services.vevaviNodeContentMutations.update({
      sessionOrVevaviId: vevaviId,
      updates: [{ nodeId, title: name('Cut') }],
    });
  }
  for (const [title, content] of me.lookAt(vevaviId)) if (!before.has(title)) work.set(title, content);
}

const half = (versionId: string, left: number) => ({
  versionId,
  format: 'png',
  crop: { left, top: 0, width: 2, height: 2 },
});

/** For tests: what two people do who share the folder of a project, besides the rest. */
export const sharedSteps = {
  paint: onCanvas((turn) => make(turn, () => turn.me.paint(turn.vevaviId, turn.name('Sea')))),
  crop: onCanvas((turn) =>
    make(turn, async () => {
      const { nodeId, versionId } = await turn.me.paint(turn.vevaviId, turn.name('Sea'));
      const halves = turn.number % 2 ? [half(versionId, 0), half(versionId, 2)] : [half(versionId, 0)];
      await turn.me.beginWork(turn.vevaviId, nodeId).transform(...halves);
    }),
  ),
  /** Work that goes on while somebody else has the project, */
  begin: onCanvas((turn) =>
    make(turn, async () => {
      const { me, vevaviId } = turn;
      const { nodeId, versionId } = await me.paint(vevaviId, turn.name('Sea'));
      const { runId, transform } = me.beginWork(vevaviId, nodeId);
      me.underWay.set(runId, { vevaviId, finish: () => transform(half(versionId, 0)) });
    }),
  ),
  /** and a question that waits for its user. */
  ask: onCanvas(({ me, vevaviId, sessionId }) => {
    const runId = me.ask(sessionId);
    me.underWay.set(runId, { vevaviId, finish: async () => me.answer(runId) });
  }),
  finish: inProject(async (turn) => {
    const { me, project, number } = turn;
    const [runId, begun] = pick([...me.underWay], number) ?? [];
    if (!runId || !begun || !me.canvasesOf(project.id).includes(begun.vevaviId)) return;
    me.underWay.delete(runId);
    const { vevaviId, finish } = begun;
    const work = me.work.get(project.id)!;
    await make({ ...turn, vevaviId, sessionId: me.sessionOf(vevaviId), work }, finish);
  }),
};

export type Step = keyof typeof steps;

/** Who does it: the first person or the other one. The number chooses among what is there. */
export type Choice = [step: Step, isFirst: boolean, number: number];

const allSteps = { ...steps, ...sharedSteps };

/** What somebody does to the content of one project. */
export const contentSteps = [
  ...(Object.keys(sharedSteps) as (keyof typeof sharedSteps)[]),
  ...([
    'write',
    'import',
    'say',
    'think',
    'rewrite',
    'fill',
    'goBack',
    'duplicate',
    'connect',
    'trash',
    'group',
    'collect',
    'stock',
    'unlist',
  ] as const),
  ...(['talkAnew', 'remember', 'fromLibrary', 'deliver', 'editOutside', 'renameOutside'] as const),
  ...(['retouch', 'addCanvas', 'renameCanvas', 'archive', 'takeOut', 'deleteCanvas'] as const),
];

/** One of two people works, and the other one looks around while the folder arrives. */
export type SharedTurn = [
  isFirst: boolean,
  work: readonly [step: keyof typeof allSteps, number: number][],
  order: readonly number[],
];

/** Fails when somebody does not have what the other one has made, or when work under way is lost. */
export async function takeTurns(turns: readonly SharedTurn[]): Promise<void> {
  const people = [new Person(), new Person()] as const;
  let count = 0;
  const name = (kind: string) => {
    count += 1;
    return `${kind} ${count}`;
  };
  try {
    const [first, second] = people;
    first.create(name('Film'));
    for (const step of [steps.write, steps.import, steps.connect, steps.say])
      await step({ me: first, other: second, number: 0, name });
    await steps.share({ me: first, other: second, number: 0, name });
    let common = filesWithContent(first.projects[0]!.root);
    for (const [isFirst, work, order] of turns) {
      const [me, other] = isFirst ? [first, second] : [second, first];
      for (const [kind, number] of work) {
        // Nobody can put a canvas away while work goes on there. Whoever deletes it elsewhere does not know of the work.
        const workers = ['deleteCanvas', 'archive'].includes(kind) ? people : kind === 'renameCanvas' ? [me] : [];
        if (workers.some(({ underWay }) => underWay.size > 0)) continue;
        await allSteps[kind]({ me, other, number, name });
        await turnForOthers();
      }
      // What other programs do to the files is told with the next change.
      if (work.length > 0) await steps.remember({ me, other, number: 0, name });
      common = await synchronise({ from: me, to: other, project: me.projects[0]!, order, common });
    }
  } finally {
    for (const me of people) me.app.dispose();
  }
}

/** Fails when somebody does not find again what they have made. */
export async function workTogether(choices: readonly Choice[]): Promise<void> {
  const people = [new Person(), new Person()] as const;
  try {
    await work(people, choices);
    for (const me of people) findAll(me);
  } finally {
    for (const me of people) me.app.dispose();
  }
}

async function work(people: readonly [Person, Person], choices: readonly Choice[]): Promise<void> {
  let count = 0;
  const name = (kind: string) => {
    count += 1;
    return `${kind} ${count}`;
  };
  for (const me of people) {
    me.create(name('Film'));
    for (const step of [steps.write, steps.import, steps.connect, steps.say])
      await step({ me, other: me, number: 0, name });
  }
  await steps.share({ me: people[0], other: people[1], number: 0, name });
  for (const [kind, isFirst, number] of choices) {
    const [me, other] = isFirst ? people : [people[1], people[0]];
    await steps[kind]({ me, other, number, name });
    await turnForOthers();
  }
}

function findAll(me: Person): void {
  plugIn(me);
  me.restart();
  for (const removed of me.shelf) me.open(...removed);
  for (const [projectId, work] of me.work) {
    for (const vevaviId of me.archivedIn(projectId)) me.app.services.workspaceCatalogLifecycle.restoreVevavi(vevaviId);
    expect(me.look(projectId)).toEqual(work);
  }
}
