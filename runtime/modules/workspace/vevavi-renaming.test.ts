/*
 * Checks the renaming of a canvas together with its folder, against a workspace database and real
 * folders on disk. setUp gives a test its own project with a canvas and a card, and its state()
 * joins what catalog, manifest and card path lead to, so that one comparison with named() fails as
 * soon as two of them disagree. The crash tests cut a renaming off after a growing number of
 * steps, or plant a planned operation by hand, and then let recover() settle it on the same
 * database and folders. The last test does the same for a folder that lies outside "Vevavies".
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { AssetFabricSQLite } from '../asset-fabric/asset-fabric-sqlite.js';
import { workspaceIn } from './workspace-fixture.js';
import { WorkspaceVevaviPathOperationService } from './workspace-vevavi-path-operation-service.js';
import type { WorkspaceVevaviPathOperation } from './workspace-vevavi-path-operations.js';

/** A project with the canvas "Poster", in whose folder lies the file of the card "cat". */
function setUp() {
  const workspace = workspaceIn(createWorkspaceDatabase());
  const { database, insert, vevavi } = workspace;
  const project = workspace.createProject('Cats 🐈');
  const { vevaviId, projectRoot } = project;
  // This is a renaming too and leaves the first row in workspace_path_operations, the one that
  // phases() cuts off.
  workspace.lifecycle.renameVevavi(vevaviId, 'Poster');
  const pathIn = (directory: string) => join(projectRoot, 'Vevavies', directory);
  const addCard = (id: string, data: object, canvasId = vevaviId) =>
    insert('vevavi_nodes', {
      id,
      vevavi_id: canvasId,
      kind: 'artifact',
      x: 0,
      y: 0,
      file_path: `${id}.md`,
      data_json: JSON.stringify(data),
    });
  // Works only after the renaming above, since writeFileSync makes no folders and "Poster" has to
  // be there.
  writeFileSync(join(pathIn('Poster'), 'cat.md'), 'A cat');
  addCard('cat', { localPath: join(pathIn('Poster'), 'cat.md') });

  /** The JSON in the only column of the first row. */
  const stored = (sql: string) => JSON.parse(database.prepare<[], string>(sql).pluck().get()!);
  return {
    ...workspace,
    ...project,
    pathIn,
    addCard,
    stored,
    /** What catalog, card and disk say. */
    state: () => {
      const { title, directory } = vevavi(vevaviId)!;
      // Found through the directory in the catalog: when that names a folder without a manifest,
      // reading throws instead of giving a wrong state.
      const manifest = JSON.parse(readFileSync(join(projectRoot, directory!, '.ambrel-vevavi.json'), 'utf8'));
      // The text is read through the path that the card stores, so a folder that moved without its
      // card shows up here.
      const { localPath } = stored("SELECT data_json FROM vevavi_nodes WHERE id = 'cat'");
      return {
        title,
        directory,
        folders: readdirSync(pathIn('')),
        manifestTitle: manifest.title,
        text: readFileSync(localPath, 'utf8'),
      };
    },
    // The order of rowid is that in which the operations were inserted.
    phases: () => database.prepare('SELECT phase FROM workspace_path_operations ORDER BY rowid').pluck().all().slice(1),
  };
}

/**
 * The state after a finished renaming. One folder is listed, and readdirSync gives names with a
 * leading dot as well, so a staging folder left behind breaks the comparison.
 */
function named(title: string) {
  return { title, directory: `Vevavies/${title}`, folders: [title], manifestTitle: title, text: 'A cat' };
}

describe('a canvas that is renamed', () => {
  it('takes its folder along, and every stored path into it', () => {
    const { projectId, vevaviId, sessionId, creation, lifecycle, state, insert, ...workspace } = setUp();
    const { database, pathIn, addCard, stored, now } = workspace;
    // "Poster 2" begins with "Poster": replacing the bare start of a path would turn its files
    // into ones below "Banner 2".
    const other = creation.createVevavi('Poster 2', projectId);
    const [oldPath, newPath] = [join(pathIn('Poster'), 'cat.md'), join(pathIn('Banner'), 'cat.md')];
    const besidePath = join(pathIn('Poster 2'), 'cat.md');
    // The card lies in the other canvas and holds its paths in a list, so neither the rows of the
    // renamed canvas nor the top level of the data are enough.
    addCard('link', { items: [{ localPath: oldPath }, { localPath: besidePath }] }, other.vevaviId);
    // Here the path is part of a sentence. Text that somebody wrote has to stay, even when it
    // names the old place.
    addCard('text', { text: `See ${oldPath}` });
    // The snapshot holds JSON as a string within JSON, so the path has to be found two levels deep
    // and be encoded again at both.
    insert('vevavi_revisions', {
      id: 'undo',
      vevavi_id: vevaviId,
      reason: '',
      created_at: '',
      snapshot_json: JSON.stringify({ nodes: [{ dataJson: JSON.stringify({ localPath: oldPath }) }] }),
    });
    insert('artifact_versions', {
      item_id: 'item',
      session_id: other.sessionId,
      family_id: 'family',
      version_number: 1,
      vevavi_node_id: 'cat',
      provider: '',
      created_at: '',
      item_json: JSON.stringify({ localPath: oldPath }),
    });
    // This path is relative to the project folder, unlike the absolute ones above, and needs a
    // replacement of its own.
    insert('project_artifact_deliveries', {
      version_id: 'item',
      project_id: projectId,
      content_hash: 'a'.repeat(64),
      total_bytes: 5,
      folder_id: database.prepare<[], string>('SELECT id FROM project_folder_bindings').pluck().get()!,
      status: 'completed',
      relative_path: 'Vevavies/Poster/cat.md',
      created_at: '',
      updated_at: '',
    });
    // Of the second version, both places have been recorded.
    const fabric = new AssetFabricSQLite({ database, now });
    // Four locators go in and three come out: for "both", the old path becomes the new one that
    // the version has already, and the two must end as one row.
    for (const [name, locators] of Object.entries({ one: [oldPath], both: [oldPath, newPath], beside: [besidePath] })) {
      const { versionId } = fabric.ingestAsset(sessionId, {
        ingestKey: name,
        name,
        kind: 'file',
        shape: 'file',
        totalBytes: 5,
        integrityStatus: 'unverified',
      });
      for (const runtimeLocator of locators) {
        fabric.recordAvailableFileReplica(sessionId, versionId, { connectorId: 'local', runtimeLocator });
      }
    }

    lifecycle.renameVevavi(vevaviId, '  Banner ');
    expect(state()).toEqual({ ...named('Banner'), folders: ['Banner', 'Poster 2'] });
    expect(stored("SELECT data_json FROM vevavi_nodes WHERE id = 'link'")).toEqual({
      items: [{ localPath: newPath }, { localPath: besidePath }],
    });
    expect(stored("SELECT data_json FROM vevavi_nodes WHERE id = 'text'")).toEqual({ text: `See ${oldPath}` });
    expect(JSON.parse(stored('SELECT snapshot_json FROM vevavi_revisions').nodes[0].dataJson)).toEqual({
      localPath: newPath,
    });
    expect(stored('SELECT item_json FROM artifact_versions')).toEqual({ localPath: newPath });
    expect(database.prepare('SELECT relative_path FROM project_artifact_deliveries').pluck().get()).toBe(
      'Vevavies/Banner/cat.md',
    );
    expect(database.prepare('SELECT runtime_locator FROM asset_fabric_replicas ORDER BY 1').pluck().all()).toEqual([
      newPath,
      newPath,
      besidePath,
    ]);
  });

  it('is called like its folder, which is free and fit for every system', () => {
    const { projectId, vevaviId, creation, lifecycle, vevavi, pathOperations } = setUp();
    // Compares title and directory after each renaming, so a name changed for the disk has to
    // reach the catalog as well.
    const titleAfter = (id: string, title: string) => {
      lifecycle.renameVevavi(id, title);
      expect(vevavi(id)!.directory).toBe(`Vevavies/${vevavi(id)!.title}`);
      return vevavi(id)!.title;
    };
    expect(titleAfter(vevaviId, 'a:b')).toBe('a-b');
    const { vevaviId: second } = creation.createVevavi('Second', projectId);
    // "A-B" differs from "a-b" in case alone. Many file systems take these for the same folder, so
    // the name counts as taken and gets a number.
    expect(titleAfter(second, 'A-B')).toBe('A-B 2');
    expect(titleAfter(vevaviId, 'x'.repeat(100))).toBe('x'.repeat(80));
    expect(titleAfter(vevaviId, 'CON.txt')).toBe('CON.txt-');
    // The canvas already has the name that this wish leads to, so there is nothing to move and the
    // answer is false.
    expect(pathOperations.rename(vevaviId, 'CON.txt')).toBe(false);
    // The next start leaves the name alone.
    expect(pathOperations.alignReadableDirectories()).toBe(0);
  });

  it('stays as it is while an agent works in it, or its folder is away', () => {
    const { vevaviId, sessionId, projectRoot, addRun, lifecycle, state, database } = setUp();
    addRun('run', sessionId, 'waiting_approval');
    expect(() => lifecycle.renameVevavi(vevaviId, 'Banner')).toThrow(
      expect.objectContaining({ code: 'workspace_vevavi_rename_active_task' }),
    );
    // Ends the run first, so that the next refusal can come from the folder alone.
    database.exec("UPDATE agent_runs SET status = 'completed'");
    renameSync(projectRoot, `${projectRoot} away`);
    expect(() => lifecycle.renameVevavi(vevaviId, 'Banner')).toThrow('Project working directory is unavailable');
    // The refusal must not make the project folder anew in passing.
    expect(existsSync(projectRoot)).toBe(false);
    renameSync(`${projectRoot} away`, projectRoot);
    expect(state()).toEqual(named('Poster'));
  });

  it('gets its folder back when the renaming fails', () => {
    const { vevaviId, lifecycle, vevaviFolders, state, phases } = setUp();
    const locked = Object.assign(new Error('busy'), { code: 'EBUSY' });
    // Fails once and then calls the real method again, which lets the second renaming below
    // succeed without restoring the spy.
    vi.spyOn(vevaviFolders, 'persist').mockImplementationOnce(() => {
      throw locked;
    });
    expect(() => lifecycle.renameVevavi(vevaviId, 'Banner')).toThrow(
      expect.objectContaining({ message: 'Vevavi directory is locked by another process', cause: locked }),
    );
    expect(state()).toEqual(named('Poster'));
    lifecycle.renameVevavi(vevaviId, 'Banner');
    expect(state()).toEqual(named('Banner'));
    // The failed attempt keeps its row, and the next one gets another instead of taking it up.
    expect(phases()).toEqual(['failed', 'completed']);
  });
});

describe('a renaming that a crash interrupts', () => {
  it('is finished at the next start, or never began, whichever step was the last', () => {
    const titles: string[] = [];
    // Each round starts from a new workspace and allows one step more than the last: 0, 1, 2 and
    // so on, until the renaming gets through.
    for (let isFinished = false; !isFinished; ) {
      const workspace = setUp();
      const { vevaviId, pathOperations, lifecycle, state } = workspace;
      isFinished = renameInDyingProcess(workspace, titles.length);
      pathOperations.recover();
      titles.push(state().title);
      expect(state()).toEqual(named(titles.at(-1)!));
      // A further renaming would be refused while an operation is pending, so this shows that
      // recovery has left none.
      lifecycle.renameVevavi(vevaviId, 'Last');
      expect(state()).toEqual(named('Last'));
    }
    // Once a round ends as "Banner", no later one may fall back to "Poster". The least numbers
    // make sure that the cuts fell on both sides of that point.
    expect(titles.join(' ')).toMatch(/^(Poster ){5,}(Banner ?){8,}$/);
  });

  /** Renames in a process that dies: after so many steps nothing happens any more, also no cleaning up. */
  function renameInDyingProcess({ ports, pathPorts, vevaviId }: ReturnType<typeof setUp>, steps: number): boolean {
    let left = steps;
    const step = () => {
      // With two steps, two calls go through and the third throws. The count stays below zero, so
      // later calls throw too, among them those that would undo the work.
      left -= 1;
      if (left < 0) throw new Error('The process has ended');
    };
    const dying = <Port extends object>(port: Port): Port =>
      new Proxy(port, {
        // Answers with a function for whatever name is read, so it suits ports that have methods
        // alone. The method runs on the target, because private fields cannot be reached through a
        // proxy.
        get:
          (target, name) =>
          (...values: unknown[]) => {
            // Counted before the call, so the process ends between two calls and not within one.
            step();
            return (Reflect.get(target, name) as (...values: unknown[]) => unknown).apply(target, values);
          },
      });
    // Works on the same database and folders as the workspace, whose own service recovers
    // afterwards with ports that do not die.
    const service = new WorkspaceVevaviPathOperationService({
      ...ports,
      ...pathPorts,
      vevaviFolders: dying(ports.vevaviFolders),
      repository: dying(pathPorts.repository),
      filesystem: dying(pathPorts.filesystem),
      unitOfWork: {
        afterCommit: (...effect) => ports.unitOfWork.afterCommit(...effect),
        afterRollback: (...effect) => ports.unitOfWork.afterRollback(...effect),
        run: (operation) =>
          ports.unitOfWork.run(() => {
            const result = operation();
            step(); // Written, but not committed.
            return result;
          }),
      },
    });
    try {
      return service.rename(vevaviId, 'Banner');
    } catch {
      return false;
    }
  }

  const operation = {
    id: 'operation',
    sourceTitle: 'Poster',
    targetTitle: 'Banner',
    phase: 'planned' as const,
    sourceDirectory: 'Vevavies/Poster',
    targetDirectory: 'Vevavies/Banner',
    stagingDirectory: 'Vevavies/.ambrel-rename-operation',
  };

  function interrupted(changes: Partial<WorkspaceVevaviPathOperation> = {}) {
    const workspace = setUp();
    const { vevaviId, projectId, now } = workspace;
    // Only the plan is written; the folder and the other rows are still as before the renaming.
    workspace.pathPorts.repository.insertOperation({ ...operation, vevaviId, projectId, ...changes }, now());
    return workspace;
  }

  it.each([operation.targetDirectory, operation.stagingDirectory])(
    'finds its files in %s, also when somebody has opened the canvas since',
    (directory) => {
      const { vevaviId, projectRoot, vevaviFolders, pathOperations, pathIn, state } = interrupted();
      // The phase still says "planned" although the folder has moved, so recovery has to look at
      // the disk to find the files.
      renameSync(pathIn('Poster'), join(projectRoot, directory));
      // The catalog still names "Vevavies/Poster" here. Whatever this writes there must be gone in
      // the end, as the expected state lists "Banner" alone.
      vevaviFolders.persist(vevaviId);
      expect(pathOperations.recover()).toBe(1);
      expect(state()).toEqual(named('Banner'));
    },
  );

  it('waits for a later start when it cannot be finished, and the canvas works until then', () => {
    const { vevaviId, projectId, pathOperations, lifecycle, database, addCard, state } = interrupted();
    // A damaged card is no reason to wait.
    addCard('damaged', {});
    // No valid JSON, but it contains the old folder name: a search by text finds the row, and
    // parsing it would throw.
    database.exec("UPDATE vevavi_nodes SET data_json = '{ Poster' WHERE id = 'damaged'");
    // Makes the change of the title fail at every attempt until the trigger is dropped, while
    // other writes go on working.
    database.exec(`CREATE TRIGGER full BEFORE UPDATE OF title ON canvases
      BEGIN SELECT RAISE(ABORT, 'The disk is full'); END`);
    const onFailure = vi.fn();
    // The failure goes to the callback and is not thrown; the number counts finished operations.
    expect(pathOperations.recover({ onFailure })).toBe(0);
    expect(onFailure).toHaveBeenCalledExactlyOnceWith({ projectId, vevaviId, error: expect.any(Error) });
    expect(state()).toEqual(named('Poster'));
    expect(() => lifecycle.renameVevavi(vevaviId, 'Other')).toThrow(
      'A previous Vevavi directory rename is still pending recovery',
    );
    database.exec('DROP TRIGGER full');
    expect(pathOperations.recover()).toBe(1);
    expect(state()).toEqual(named('Banner'));
  });

  it('never takes a folder that somebody else has put there', () => {
    const { pathOperations, pathIn, state } = interrupted();
    // Even an empty folder at the target is not the operation's own, so both folders have to
    // remain.
    mkdirSync(pathIn('Banner'));
    expect(pathOperations.recover()).toBe(0);
    expect(state()).toEqual({ ...named('Poster'), folders: ['Banner', 'Poster'] });
    rmSync(pathIn('Banner'), { recursive: true });
    // Now a plain file has the name, which must stop the move just as a folder does.
    writeFileSync(pathIn('Banner'), '');
    expect(pathOperations.recover()).toBe(0);
    expect(state().text).toBe('A cat');
  });
});

describe('the folder of an older build', () => {
  it('moves below "Vevavies" at the start, except where an agent works or the drive is away', () => {
    const { vevaviId, projectRoot, sessionId, database, addRun, pathOperations, pathIn, state } = setUp();
    const legacyPath = join(projectRoot, 'Old poster');
    renameSync(pathIn('Poster'), legacyPath);
    database.prepare("UPDATE canvases SET directory_path = 'Old poster' WHERE id = ?").run(vevaviId);
    // Folder, catalog and card are moved by hand and have to agree, or the later comparison would
    // fail for another reason.
    database
      .prepare("UPDATE vevavi_nodes SET data_json = ? WHERE id = 'cat'")
      .run(JSON.stringify({ localPath: join(legacyPath, 'cat.md') }));

    addRun('run', sessionId, 'running');
    expect(pathOperations.alignReadableDirectories()).toBe(0);
    database.exec("UPDATE agent_runs SET status = 'failed'");
    renameSync(projectRoot, `${projectRoot} away`);
    // A missing project folder is passed over here without an error, whereas renaming a canvas
    // throws.
    expect(pathOperations.alignReadableDirectories()).toBe(0);
    expect(existsSync(projectRoot)).toBe(false);
    renameSync(`${projectRoot} away`, projectRoot);
    // The new folder is named after the title "Poster", not after "Old poster".
    expect(pathOperations.alignReadableDirectories()).toBe(1);
    expect(state()).toEqual(named('Poster'));
  });
});
