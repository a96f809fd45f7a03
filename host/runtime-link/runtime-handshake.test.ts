/*
 * Checks when a runtime's announcement is accepted, refused or ignored, and how long the host
 * waits for one. The announcement cases vary one fitting message, one field at a time for the
 * refusals. The other tests use a handshake and a file size directly, so no process is forked.
 */
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { negotiateRuntimeProtocol } from './negotiate-runtime-protocol.js';
import { RuntimeHandshake, RuntimeUpgradeFailedError, runtimeHandshakeLimitMs } from './runtime-handshake.js';

/**
 * A required capability stands first, so slice(1) below removes it; other.v1 is not required and
 * must not matter.
 */
const announcement = {
  type: 'runtime.protocol.ready',
  protocolVersion: 2,
  minimumHostProtocolVersion: 2,
  maximumHostProtocolVersion: 2,
  runtimeVersion: '1.0.0',
  sessionNonce: 'nonce',
  capabilities: ['graceful-shutdown.v1', 'other.v1', 'bootstrap-snapshot.v1', 'command-result.v1', 'feature-delta.v1'],
};
const negotiate = (message: unknown) =>
  negotiateRuntimeProtocol({
    message,
    hostProtocolVersion: 2,
    expectedSessionNonce: 'nonce',
    expectedRuntimeVersion: '1.0.0',
  });

test('a runtime that fits is accepted, whatever else it can do', () => {
  expect(negotiate(announcement)).toBe(announcement);
});

test.each([
  { protocolVersion: 3 },
  { minimumHostProtocolVersion: 3 },
  { maximumHostProtocolVersion: 1 },
  { runtimeVersion: '1.0.1' },
  { sessionNonce: 'Nonce' },
  { capabilities: announcement.capabilities.slice(1) },
])('a runtime with %o is refused', (change) => {
  const version = change.protocolVersion ?? 2;
  expect(() => negotiate({ ...announcement, ...change })).toThrow(
    `Agent Runtime protocol mismatch: Host v2, Runtime v${version}`,
  );
});

// A wrong shape gives undefined, not an error: the string '2' is no integer, and one capability
// that is a number spoils the list.
test.each([null, 'ready', {}, { ...announcement, protocolVersion: '2' }, { ...announcement, capabilities: [1] }])(
  'the message %o is no announcement',
  (message) => {
    expect(negotiate(message)).toBeUndefined();
  },
);

test('a runtime that cannot upgrade the data says why, and is not waited for any longer', async () => {
  const handshake = new RuntimeHandshake('1.0.0', 60_000);
  expect(handshake.holdsBack({ type: 'runtime.upgrade.failed', reason: 'Unknown status: paused' })).toBe(true);
  await expect(handshake.completed).rejects.toEqual(new RuntimeUpgradeFailedError('Unknown status: paused'));
});

test('only a database that must migrate gets more time, by its size', () => {
  const databasePath = join(temporaryFolder(), 'workspace.sqlite');
  writeFileSync(databasePath, '');
  // Stretches the empty file to 300 MB; the limit depends on its size alone, not on its content.
  truncateSync(databasePath, 300 * 1_048_576);
  const limit = (source: number, target: number, path = databasePath) =>
    runtimeHandshakeLimitMs({
      databasePath: path,
      migrationSourceWorkspaceVersion: source,
      migrationTargetWorkspaceVersion: target,
    });
  expect(limit(11, 11)).toBe(60_000);
  // 60,000 ms plus 300 MB at 1,000 ms each.
  expect(limit(4, 11)).toBe(360_000);
  // A missing file counts as 0 bytes, so the pending migration adds nothing.
  expect(limit(4, 11, `${databasePath}.missing`)).toBe(60_000);
});
