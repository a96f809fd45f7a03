import { existsSync, lstatSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import {
  copyVerifiedDirectory,
  copyVerifiedFile,
  LargeStructureMigrationPromotion,
  type PromotionStep,
  verifiedDirectoryDigest,
  verifiedFileDigest,
} from '../../../../platform/large-structure-migration.js';
import { isNativePathInside } from '../../../../platform/native-path.js';
import { walkTree } from '../../../../platform/verified-tree.js';
import type { MigrationDescriptor, MigrationEstimate } from '../../../../shared/compatibility/migration.js';
import { isSha256 } from '../../../../shared/values/is-sha256.js';

export interface LargeStructureMove {
  kind: 'file' | 'directory';
  source: string;
  target: string;
  /**
   * The digest of the source now and of the target afterwards, as `verifiedFileDigest` and `verifiedDirectoryDigest`
   * give it.
   */
  expectedDigest: string;
}

export interface LargeStructureMigrationContext {
  operations: readonly LargeStructureMove[];
  /** Keeps what a crash must find again. It lies apart from everything that is moved. */
  stateRoot: string;
  onPromotionStep?: (step: PromotionStep, target: string) => void;
}

/**
 * A migration step that copies files and folders to new places, where all of them arrive or none. The sources stay, and
 * what the targets held before comes back unless `verify` finds every copy to be true. Meant for the next upgrade that has
 * to move folders of users.
 */
export function defineLargeStructureMigrationDescriptor(
  input: Omit<MigrationDescriptor, 'mode' | 'backup' | 'preflight' | 'execute' | 'verify'>,
): MigrationDescriptor<LargeStructureMigrationContext> {
  const open = (context: LargeStructureMigrationContext) => {
    const moves = checkedMoves(context);
    const targets = moves.map(({ target }) => target);
    const { onPromotionStep } = context;
    const options = { ...(onPromotionStep && { onPromotionStep }) };
    const promotion = new LargeStructureMigrationPromotion(input.id, join(context.stateRoot, input.id), options);
    return { moves, targets, allowedTargets: new Set(targets), promotion };
  };
  return {
    ...input,
    mode: 'copy-switch',
    backup: 'checkpoint-set',
    preflight: (context) => estimate(checkedMoves(context).map(inspectSource)),
    execute(context) {
      const { moves, targets, allowedTargets, promotion } = open(context);
      // An earlier run may have ended between the switch and the check. Its copies are made again.
      promotion.recover(allowedTargets, false);
      try {
        for (const move of moves) stage(move, promotion.stagingPath(move.target));
        promotion.promote(targets, allowedTargets);
      } catch (error) {
        for (const target of targets) remove(promotion.stagingPath(target));
        throw error;
      }
      return { cursor: { phase: 'promoted' }, details: { targets: targets.length } };
    },
    verify(context) {
      const { moves, targets, allowedTargets, promotion } = open(context);
      try {
        moves.forEach(assertArrived);
      } catch (error) {
        promotion.recover(allowedTargets, false);
        throw error;
      }
      promotion.recover(allowedTargets, true);
      return { ok: true, details: { targets: targets.length } };
    },
  };
}

/**
 * The moves with absolute paths. Whatever could make a move destroy its own source, or the record of it, is refused.
 */
function checkedMoves({ operations, stateRoot }: LargeStructureMigrationContext): LargeStructureMove[] {
  if (operations.length === 0) refuse('operations must not be empty');
  const seenTargets = new Set<string>();
  return operations.map((move) => {
    if (!isSha256(move.expectedDigest)) refuse('expected digest is invalid');
    const [source, target] = [resolve(move.source), resolve(move.target)];
    if (source === target) refuse('source and target must differ');
    if (overlap(source, target)) refuse('source and target must not be nested');
    if ([source, target].some((path) => overlap(resolve(stateRoot), path))) {
      refuse('stateRoot must not overlap a data path');
    }
    if (seenTargets.has(target)) refuse('target is duplicated');
    seenTargets.add(target);
    return { ...move, source, target };
  });
}

function overlap(one: string, other: string): boolean {
  return isNativePathInside(one, other) || isNativePathInside(other, one);
}

interface SourceSize {
  files: number;
  bytes: number;
}

/** Gives what there is to copy, and fails when it is not what the migration was planned for. */
function inspectSource(move: LargeStructureMove): SourceSize {
  const size = move.kind === 'file' ? fileSize(move.source) : directorySize(move.source);
  if (digestOf(move.kind, move.source) !== move.expectedDigest) refuse(`source digest changed: ${move.source}`);
  return size;
}

function fileSize(path: string): SourceSize {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (status?.isSymbolicLink()) refuse(`rejects symbolic links: ${path}`);
  if (!status?.isFile()) return refuse(`source file is invalid: ${path}`);
  return { files: 1, bytes: status.size };
}

function directorySize(root: string): SourceSize {
  const status = lstatSync(root, { throwIfNoEntry: false });
  if (status?.isSymbolicLink()) refuse(`rejects symbolic links: ${root}`);
  if (!status?.isDirectory()) refuse(`source directory is invalid: ${root}`);
  const files = [...walkTree(root)].filter(({ kind }) => kind === 'file');
  return { files: files.length, bytes: files.reduce((bytes, { path }) => bytes + lstatSync(path).size, 0) };
}

/** Read and written once each, at 40 MiB a second. */
const bytesPerMs = (40 * 1024 ** 2) / 1_000;
const msPerFile = 0.25;

function estimate(sources: readonly SourceSize[]): MigrationEstimate {
  const files = sources.reduce((sum, source) => sum + source.files, 0);
  const bytes = sources.reduce((sum, source) => sum + source.bytes, 0);
  return {
    requiredFreeBytes: bytes,
    affectedRecords: files,
    estimatedDurationMs: Math.max(50, Math.ceil(bytes / bytesPerMs + files * msPerFile)),
    requiresExclusiveAccess: true,
    warnings: [],
  };
}

function stage(move: LargeStructureMove, staging: string): void {
  inspectSource(move);
  remove(staging);
  if (move.kind === 'file') copyVerifiedFile(move.source, staging);
  else copyVerifiedDirectory(move.source, staging);
}

function assertArrived({ kind, target, expectedDigest }: LargeStructureMove): void {
  if (!existsSync(target)) refuse(`target is missing: ${target}`);
  if (digestOf(kind, target) !== expectedDigest) refuse(`target digest does not match: ${target}`);
}

function digestOf(kind: LargeStructureMove['kind'], path: string): string {
  return kind === 'file' ? verifiedFileDigest(path) : verifiedDirectoryDigest(path);
}

function remove(path: string): void {
  rmSync(path, { recursive: true, force: true });
}

function refuse(problem: string): never {
  throw new Error(`Large structure migration ${problem}`);
}
