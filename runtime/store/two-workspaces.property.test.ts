import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import fc from 'fast-check';
import { expect, it } from 'vitest';
import { type Installation, openInstallation } from '../testing/portable-project-fixture.js';

/** What somebody has made, and must find again: by project, the titles of its cards with their texts or pictures. */
type Work = Map<string, Map<string, string>>;

/** One person with an application. Folders reach the other by way of `shelf`, as on a stick. */
class Person {
  readonly app: Installation = openInstallation();
  readonly work: Work = new Map();
  /** Projects that have changed here since the other person got or gave their folder. */
  readonly changed = new Set<string>();

  get projects(): { id: string; root: string }[] {
    return this.app.services.workspaceCatalog
      .listProjectFolders()
      .map(({ projectId, path }) => ({ id: projectId, root: path }));
  }

  create(name: string): void {
    const { projectId } = this.app.services.workspaceCreation.createManagedProject(name);
    this.work.set(projectId, new Map());
  }

  /** What the person sees. */
  look(projectId: string): Map<string, string> {
    const { services } = this.app;
    const { canvases } = services.workspaceCatalogQueries.snapshot();
    const found = new Map<string, string>();
    for (const { id } of canvases.filter((vevavi) => vevavi.projectId === projectId)) {
      const sessionId = services.sessions.findLatestVevaviSessionId(id)!;
      for (const { content } of services.conversationTimeline.listText(sessionId)) found.set(content, 'said');
      for (const { data } of services.vevaviStateReads.getVevavi(id).nodes) {
        const [item] = data.items ?? [];
        const picture = item?.assetRef && item.kind === 'image';
        const read = () => services.runtimeAssetAccess.resolveArtifactAccess(sessionId, item!.id, item!.assetRef!);
        found.set(data.title, picture ? readFileSync(read().runtimeLocator, 'utf8') : (data.description ?? ''));
      }
    }
    return found;
  }

  /** Closes the application, and starts it again. */
  restart(): void {
    const { services } = this.app;
    services.vevaviWorkspacePersistence.flush();
    services.projectPackageSchedule.flush();
    const failures: unknown[] = [];
    const onFailure = ({ error }: { error: unknown }) => void failures.push(error);
    services.workspaceCreation.takeOverNewerProjects({ onFailure });
    services.workspaceVevaviPathOperations.recover({ onFailure });
    services.workspaceVevaviPathOperations.alignReadableDirectories({ onFailure });
    services.workspaceVevaviDeletion.finishInterrupted({ onFailure });
    services.workspaceCreation.recoverMissingVevavies({ onFailure });
    services.workspaceProjectionReconciliation.run({ onFailure });
    services.projectPackageProjections.reconcile({ onFailure });
    expect(failures).toEqual([]);
  }
}

interface Turn {
  me: Person;
  other: Person;
  number: number;
  /** Makes names that nobody has had. */
  name(kind: string): string;
}

const pick = <T>(list: readonly T[], number: number): T | undefined => list[number % list.length];

/** The projects whose folder is in its place. */
const present = ({ me, number }: Turn) =>
  pick(
    me.projects.filter(({ id, root }) => existsSync(root) && me.look(id) !== undefined),
    number,
  );

const steps = {
  create: ({ me, name }: Turn) => me.create(name('Film')),
  write(turn: Turn) {
    const project = present(turn);
    const vevaviId = project && canvasOf(turn, project.id);
    if (!vevaviId) return;
    const title = turn.name('Shot');
    turn.me.app.addText(vevaviId, title, `${title}. Rain`);
    turn.me.work.get(project.id)!.set(title, `${title}. Rain`);
    turn.me.changed.add(project.id);
  },
  import(turn: Turn) {
    const project = present(turn);
    const vevaviId = project && canvasOf(turn, project.id);
    if (!vevaviId) return;
    const title = turn.name('sky');
    const sessionId = turn.me.app.services.sessions.findLatestVevaviSessionId(vevaviId)!;
    turn.me.app.importFile(sessionId, `${title}.png`, title);
    turn.me.work.get(project.id)!.set(`${title}.png`, title);
    turn.me.changed.add(project.id);
  },
  say(turn: Turn) {
    const project = present(turn);
    const vevaviId = project && canvasOf(turn, project.id);
    if (!vevaviId) return;
    const { services } = turn.me.app;
    const content = turn.name('Make it bluer');
    const sessionId = services.sessions.findLatestVevaviSessionId(vevaviId)!;
    services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content });
    turn.me.work.get(project.id)!.set(content, 'said');
    turn.me.changed.add(project.id);
  },
  addCanvas(turn: Turn) {
    const project = present(turn);
    if (!project) return;
    turn.me.app.services.workspaceCreation.createVevavi(turn.name('Cast'), project.id);
    turn.me.changed.add(project.id);
  },
  rename(turn: Turn) {
    const project = present(turn);
    const vevaviId = project && canvasOf(turn, project.id);
    if (!vevaviId) return;
    turn.me.app.services.workspaceCatalogLifecycle.renameVevavi(vevaviId, turn.name('Board'));
    turn.me.changed.add(project.id);
  },
  /** The folder gets another place, and is opened there. */
  move(turn: Turn) {
    const project = present(turn);
    if (!project) return;
    turn.me.restart();
    const root = join(turn.me.app.folder, turn.name('Moved'));
    renameSync(project.root, root);
    expect(turn.me.app.open(root).projectId).toBe(project.id);
  },
  /** Two folders change places. */
  exchange(turn: Turn) {
    const [one, two] = turn.me.projects;
    if (!one || !two) return;
    turn.me.restart();
    const aside = `${one.root} aside`;
    renameSync(one.root, aside);
    renameSync(two.root, one.root);
    renameSync(aside, two.root);
    turn.me.restart();
    for (const { root } of [one, two]) turn.me.app.open(root);
  },
  removeAndReopen(turn: Turn) {
    const project = present(turn);
    if (!project) return;
    turn.me.app.services.projectDeletion.delete(project.id);
    expect(turn.me.app.open(project.root).projectId).toBe(project.id);
  },
  /** The other person opens a copy, and has all that is in it. */
  share(turn: Turn) {
    const { me, other, name } = turn;
    const project = present(turn);
    if (!project) return;
    me.restart();
    const root = join(other.app.folder, name('Copy'));
    cpSync(project.root, root, { recursive: true, preserveTimestamps: true });
    const { projectId } = other.app.open(root);
    other.work.set(projectId, new Map(me.work.get(project.id)));
  },
  /** The folder goes to the other person, who has had it before and has done nothing with it since. */
  handOver(turn: Turn) {
    const { me, other } = turn;
    const shared = me.projects.find(({ id }) => other.projects.some((project) => project.id === id));
    if (!shared || !existsSync(shared.root) || other.changed.has(shared.id)) return;
    const { root } = other.projects.find(({ id }) => id === shared.id)!;
    if (!existsSync(root)) return;
    other.restart();
    me.restart();
    rmSync(root, { recursive: true });
    cpSync(shared.root, root, { recursive: true, preserveTimestamps: true });
    other.restart();
    other.work.set(shared.id, new Map(me.work.get(shared.id)));
    me.changed.delete(shared.id);
  },
  /** Something of the project is damaged that is not the content of its cards. */
  damage({ me }: Turn) {
    const { database } = me.app;
    database.pragma('ignore_check_constraints = ON');
    database.exec(`
      UPDATE node_revisions SET recipe_json = '{"localPath' WHERE rowid % 3 = 0;
      UPDATE artifact_versions SET parameters_json = '{"localPath' WHERE rowid % 3 = 0;
      UPDATE vevavi_revisions SET snapshot_json = '{"localPath' WHERE rowid % 3 = 0;`);
    database.pragma('ignore_check_constraints = OFF');
  },
  /** Results are moved to another drive. */
  link(turn: Turn) {
    const project = present(turn);
    const outputs = project && join(project.root, 'outputs');
    if (!outputs || existsSync(outputs)) return;
    const elsewhere = join(turn.me.app.folder, turn.name('drive'));
    mkdirSync(elsewhere);
    symlinkSync(elsewhere, outputs);
  },
  restart: ({ me }: Turn) => me.restart(),
  /** Removes the package as a tool that clears up hidden folders does it. */
  loseThePackage(turn: Turn) {
    const project = present(turn);
    if (project) rmSync(join(project.root, '.ambrel/project-state.sqlite'), { force: true });
  },
};

function canvasOf({ me, number }: Turn, projectId: string): string | undefined {
  const { canvases } = me.app.services.workspaceCatalogQueries.snapshot();
  return pick(
    canvases.filter((vevavi) => vevavi.projectId === projectId),
    number,
  )?.id;
}

it('two people find again what they have made, whatever becomes of their folders', async () => {
  const step = fc.constantFrom(...(Object.keys(steps) as (keyof typeof steps)[]));
  const run = (choices: [keyof typeof steps, boolean, number][]) => {
    const people = [new Person(), new Person()] as const;
    let count = 0;
    const name = (kind: string) => {
      count += 1;
      return `${kind} ${count}`;
    };
    for (const person of people) person.create(name('Film'));
    steps.share({ me: people[0], other: people[1], number: 0, name });
    for (const [kind, isFirst, number] of choices) {
      const [me, other] = isFirst ? people : [people[1], people[0]];
      steps[kind]({ me, other, number, name });
    }
    for (const person of people) {
      person.restart();
      for (const [projectId, cards] of person.work) expect(person.look(projectId)).toEqual(cards);
    }
  };
  await fc.assert(fc.property(fc.array(fc.tuple(step, fc.boolean(), fc.nat(20)), { maxLength: 14 }), run), {
    numRuns: Number(process.env.RUNS ?? 20),
    // Both have written a package since they parted, one of them without having changed anything.
    examples: [
      [
        [
          ['say', true, 0],
          ['restart', true, 0],
          ['handOver', true, 0],
        ],
      ],
    ],
  });
});
