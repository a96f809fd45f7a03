import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate as turnForOthers } from 'node:timers/promises';
import { expect } from 'vitest';
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { ListedProject, Person, Work } from './person-fixture.js';

/** One file that whatever synchronises the folders takes from one to the other. */
interface Arrival {
  path: string;
  from: string;
  to: string;
}

/** The files that both folders had last, with their content. */
export type CommonFiles = ReadonlyMap<string, string>;

/** Copies that were set aside, and files that are being written. */
const isOwn = (path: string) => path.startsWith('.ambrel/kept/') || /\.(?:next|previous|tmp)(?:\/|$)/.test(path);

function filesIn(root: string, folder = ''): string[] {
  const path = join(root, folder);
  if (!existsSync(path)) return [];
  return readdirSync(path, { withFileTypes: true }).flatMap((entry) => {
    const inside = folder ? `${folder}/${entry.name}` : entry.name;
    return entry.isDirectory() ? filesIn(root, inside) : isOwn(inside) ? [] : inside;
  });
}

const contentOf = (root: string, path: string) =>
  existsSync(join(root, path)) ? sha256Hex(readFileSync(join(root, path))) : undefined;

export const filesWithContent = (root: string): CommonFiles =>
  new Map(filesIn(root).map((path) => [path, contentOf(root, path)!]));

/** Where both have changed a file, that of the one who works wins. */
function arrivals(worker: string, other: string, common: CommonFiles): Arrival[] {
  return [...new Set([...filesIn(worker), ...filesIn(other)])].flatMap((path) => {
    const [theirs, ours] = [contentOf(worker, path), contentOf(other, path)];
    if (theirs === ours) return [];
    const isOurs = theirs === common.get(path);
    return isOurs ? { path, from: other, to: worker } : { path, from: worker, to: other };
  });
}

function arrive({ path, from, to }: Arrival): void {
  const [source, target] = [join(from, path), join(to, path)];
  if (existsSync(source)) {
    mkdirSync(dirname(target), { recursive: true });
    cpSync(source, target, { preserveTimestamps: true });
  } else rmSync(target, { force: true });
}

/** Looks at every canvas, moves about on it, and has the application write what it wants to write. */
function lookAround(me: Person, projectId: string, number: number): void {
  const { services } = me.app;
  for (const vevaviId of me.canvasesOf(projectId)) {
    services.vevaviStateReads.getVevavi(vevaviId);
    services.vevaviViewPersistence.persistViewport(vevaviId, { x: number, y: -number, zoom: 1 });
  }
  services.vevaviWorkspacePersistence.flush();
  // As some seconds after a look.
  services.projectPackageProjections.persistIfBehind(projectId);
}

/**
 * The folder of one person reaches the other, one file after the other and in any order, while that one looks around. Then
 * both have the same. Gives the files that both folders have.
 */
export async function synchronise(input: {
  from: Person;
  to: Person;
  project: ListedProject;
  order: readonly number[];
  common: CommonFiles;
}): Promise<CommonFiles> {
  const { from, to, project, order, common } = input;
  const { id: projectId, root } = project;
  const target = to.projects.find(({ id }) => id === projectId)!.root;
  from.app.services.vevaviWorkspacePersistence.flush();
  from.app.services.projectPackageSchedule.flush();
  const waiting = arrivals(root, target, common);
  for (let count = 0; waiting.length > 0; count += 1) {
    const number = order[count % Math.max(1, order.length)] ?? 0;
    arrive(waiting.splice(number % waiting.length, 1)[0]!);
    if (number % 3 === 0) lookAround(to, projectId, count);
    await turnForOthers();
  }
  const nextCommon = filesWithContent(root);
  to.app.services.workspaceCreation.takeOverNewerProjects({
    onFailure: ({ error }) => {
      throw error;
    },
  });
  const work: Work = from.work.get(projectId)!;
  expect(to.look(projectId)).toEqual(work);
  // A picture that only one of them lists would be lost with what is done to it there.
  const libraryOf = (who: Person) =>
    who.picturesOf(projectId).map(({ content, collection }) => `${collection}: ${content}`);
  expect(libraryOf(to).sort()).toEqual(libraryOf(from).sort());
  to.work.set(projectId, new Map(work));
  for (const runId of to.underWay.keys()) {
    expect(['running', 'waiting_approval']).toContain(to.app.services.agentRunReads.get(runId)!.status);
  }
  return nextCommon;
}
