// Stands in for the Agent Runtime while the host starts: its workspace is empty and current.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { RuntimeProtocolReady, RuntimeRequest } from '../../../shared/contracts/runtime-messages.js';

const [, applicationRoot = '', , , , , , , , targetSchema, , sessionNonce = '', runtimeVersion = ''] =
  process.argv.slice(2);

/** What a test has put beside the application decides how this start goes. */
const goes = (way: string) => existsSync(join(applicationRoot, `runtime-${way}`));

const report = {
  resource: 'workspace-db',
  sourceVersion: Number(targetSchema),
  targetVersion: Number(targetSchema),
  planHash: 'a'.repeat(64),
  steps: [],
};

process.on('message', (message: RuntimeRequest | { kind: 'runtime.control.shutdown' }) => {
  if (message.kind === 'runtime.control.shutdown') process.exit(0);
  const { requestId } = message;
  process.send?.({ requestId, ok: true, data: message.kind === 'query' ? report : {} });
});
process.on('disconnect', () => process.exit());

if (goes('fails')) process.exit(1);
const announcement: RuntimeProtocolReady = {
  type: 'runtime.protocol.ready',
  protocolVersion: 2,
  minimumHostProtocolVersion: 2,
  maximumHostProtocolVersion: 2,
  runtimeVersion,
  sessionNonce,
  capabilities: ['bootstrap-snapshot.v1', 'command-result.v1', 'feature-delta.v1', 'graceful-shutdown.v1'],
};
if (!goes('hangs')) process.send?.(announcement);
