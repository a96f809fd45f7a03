/*
 * Runs a migration that brings a folder and a file to new places against real files in a temporary
 * folder. setUp builds the old and new trees and takes the digests of the sources, which the
 * migration compares with what it finds. Preflight only checks and estimates, execute puts the
 * content in place, and verify confirms it or restores the earlier state. The tests compare the
 * listing of the new tree with `before` and `after` to see which state holds.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { verifiedDirectoryDigest, verifiedFileDigest } from '../../../../platform/large-structure-migration.js';
import { temporaryFolder } from '../../../../platform/temporary-folder.js';
import { MigrationRegistry } from '../../../../shared/compatibility/migration-registry.js';
import {
  defineLargeStructureMigrationDescriptor,
  type LargeStructureMigrationContext,
  type LargeStructureMove,
} from './large-structure-migration-adapter.js';
import { MigrationPlanningService } from './migration-planning-service.js';
import { SynchronousMigrationExecutionService } from './synchronous-migration-execution-service.js';

const descriptor = defineLargeStructureMigrationDescriptor({
  id: 'move-media',
  ownerModule: 'artifact',
  resource: 'artifact-store',
  startupBudget: 'blocking-with-progress',
  from: 1,
  to: 2,
  introducedIn: '0.2.0',
  checksum: 'a'.repeat(64),
});

/** A folder of pictures that takes the place of an older one, and a list that has no forerunner. */
function setUp() {
  const root = temporaryFolder();
  const at = (name: string) => join(root, name);
  const write = (name: string, content: string) => {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), content);
  };
  write('old/pictures/cats/tom.png', 'Tom');
  write('old/pictures/dog.png', 'Dog');
  write('old/list.json', '["Tom"]');
  write('new/pictures/earlier.png', 'Earlier');
  // The digests are taken now, so a test that alters a source afterwards makes it differ from what
  // the move expects.
  const operations: LargeStructureMove[] = [
    {
      kind: 'directory',
      source: at('old/pictures'),
      target: at('new/pictures'),
      expectedDigest: verifiedDirectoryDigest(at('old/pictures')),
    },
    {
      kind: 'file',
      source: at('old/list.json'),
      target: at('new/list.json'),
      expectedDigest: verifiedFileDigest(at('old/list.json')),
    },
  ];
  const context: LargeStructureMigrationContext = { operations, stateRoot: at('state') };
  return { at, write, operations, context, arrived: () => readdirSync(at('new'), { recursive: true }).sort() };
}

/**
 * The older picture is missing from `after`: the arriving folder replaces the one in its place and
 * is not merged with it.
 */
const before = ['pictures', 'pictures/earlier.png'];
const after = ['list.json', 'pictures', 'pictures/cats', 'pictures/cats/tom.png', 'pictures/dog.png'];

it('brings files and folders to their new places as a step of a plan', () => {
  const { context, arrived, at } = setUp();
  const plan = new MigrationPlanningService(new MigrationRegistry([descriptor])).createPlan('artifact-store', 1, 2);
  const execution = new SynchronousMigrationExecutionService();
  const prepared = execution.preflight(plan, context);
  // 13 bytes are the three sources together: 3 for Tom, 3 for Dog and 7 for the list.
  expect(prepared).toMatchObject({ requiredFreeBytes: 13, steps: [{ estimate: { estimatedDurationMs: 50 } }] });
  expect(arrived()).toEqual(before);
  const { steps } = execution.execute(prepared, context);
  expect(steps).toMatchObject([{ verification: { ok: true, details: { targets: 2 } } }]);
  expect(arrived()).toEqual(after);
  // The sources stay where they are, so for a while the content takes its space twice.
  expect(existsSync(at('old/pictures/dog.png'))).toBe(true);
  // The working folder is named after the descriptor's id and is empty once verification has
  // passed.
  expect(readdirSync(at('state/move-media'))).toEqual([]);
});

it('puts everything back when one of them does not arrive', () => {
  const { context, arrived, at } = setUp();
  // Fails at the second of the two moves, so going back must also return the folder of the first,
  // with its earlier picture.
  const fail = (step: string, target: string) => {
    if (step === 'target_moved' && target.endsWith('list.json')) throw new Error('Disk full');
  };
  expect(() => descriptor.execute({ ...context, onPromotionStep: fail })).toThrow('Disk full');
  expect(arrived()).toEqual(before);

  // The failed run leaves nothing behind that hinders this one. Then a changed target makes verify
  // fail, and verify itself restores the earlier state, so what was replaced must be kept until
  // then.
  descriptor.execute(context);
  writeFileSync(at('new/list.json'), 'altered');
  expect(() => descriptor.verify(context)).toThrow(`target digest does not match: ${at('new/list.json')}`);
  expect(arrived()).toEqual(before);
});

it('begins anew after a crash between the switch and the check', () => {
  const { context, arrived, at } = setUp();
  descriptor.execute(context);
  // Verify has not run yet, so the switch is unconfirmed. The second execute must not take the
  // incomplete target for a finished one; it has to bring the lost picture again.
  rmSync(at('new/pictures/dog.png'));
  descriptor.execute(context);
  expect(descriptor.verify(context)).toMatchObject({ ok: true });
  expect(arrived()).toEqual(after);
  // A second check after a successful one passes too and leaves the result alone.
  expect(descriptor.verify(context)).toMatchObject({ ok: true });
});

it('estimates by size and number', () => {
  const { at, write } = setUp();
  for (let ordinal = 0; ordinal < 400; ordinal += 1) write(`many/${ordinal}`, '');
  writeFileSync(at('many/0'), Buffer.alloc(80 * 1024 ** 2));
  const move = { kind: 'directory', source: at('many'), target: at('target') } as const;
  // Taken after the large file is written, as preflight refuses a source whose digest has changed.
  // The 400 expected below counts files, not the single move.
  const operations = [{ ...move, expectedDigest: verifiedDirectoryDigest(at('many')) }];
  expect(descriptor.preflight({ operations, stateRoot: at('state') })).toMatchObject({
    affectedRecords: 400,
    estimatedDurationMs: 2_100,
  });
});

// A row either returns fields that replace those of the context, or changes the disk and returns
// undefined, which adds nothing when spread.
it.each<[string, (parts: ReturnType<typeof setUp>) => unknown]>([
  ['operations must not be empty', () => ({ operations: [] })],
  ['expected digest is invalid', ({ operations: [move] }) => ({ operations: [{ ...move!, expectedDigest: 'A' }] })],
  [
    'source and target must differ',
    ({ operations: [move] }) => ({ operations: [{ ...move!, target: `${move!.source}/.` }] }),
  ],
  [
    'source and target must not be nested',
    ({ operations: [move] }) => ({ operations: [{ ...move!, target: join(move!.source, 'in') }] }),
  ],
  ['stateRoot must not overlap a data path', ({ at }) => ({ stateRoot: at('new/pictures/state') })],
  ['target is duplicated', ({ operations }) => ({ operations: [...operations, operations[0]!] })],
  ['source digest changed', ({ write }) => write('old/pictures/dog.png', 'Cat')],
  ['rejects symbolic links', ({ at }) => symlinkSync(at('old/list.json'), at('old/pictures/link'))],
  ['source file is invalid', ({ at }) => rmSync(at('old/list.json'))],
])('refuses before anything is touched: %s', (problem, change) => {
  const parts = setUp();
  const context = { ...parts.context, ...(change(parts) as Partial<LargeStructureMigrationContext> | undefined) };
  expect(() => descriptor.preflight(context)).toThrow(`Large structure migration ${problem}`);
  // Execute is called without relying on preflight, so it has to refuse for the same reason by
  // itself.
  expect(() => descriptor.execute(context)).toThrow(`Large structure migration ${problem}`);
  expect(parts.arrived()).toEqual(before);
  // The listing shows names only; reading the picture shows that its content was left alone as
  // well.
  expect(readFileSync(parts.at('new/pictures/earlier.png'), 'utf8')).toBe('Earlier');
});
