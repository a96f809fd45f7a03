/*
 * Measures how long an approved picture order takes until the local service notes its request,
 * once through `AmbrelCliService` with its sandbox and once by starting the same program directly
 * under Node. `prepare` has to come first: it starts the services, signs in and fills the module
 * variables that both measurements and `dispose` read. Both measurements go through `timeToOrder`,
 * which takes the end of the time from the service's list of requests and not from the end of the
 * program.
 */
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type LocalServices, startLocalServices } from '../packages/local-services/index.js';
import { sha256Hex } from '../platform/sha256-hex.js';
import { AmbrelCliService } from '../runtime/ambrel-cli/ambrel-cli-service.js';
import { createPlatformCommandExecution } from '../runtime/infrastructure/process/create-platform-sandbox-runner.js';
import { detectHostRuntimes } from '../runtime/infrastructure/process/host-runtimes.js';
import type { AssetAccessDescriptor } from '../shared/contracts/assets.js';
import type { Benchmark } from './benchmark.js';

/** Nobody decides sooner whether to pay. */
const timeToReadMs = 1_000;
const command = ['qwen-image-edit', '--prompt', 'The boat, but blue', '--image'];

let folder: string;
let services: LocalServices;
let credential: { accessToken: string; expiresAt: number; apiBaseUrl: string; openApiBaseUrl: string };
let cliPath: string;
let picture: AssetAccessDescriptor;
let cli: AmbrelCliService;

/** What the user waits for after the yes, until the order leaves this machine. */
export default {
  name: 'ordering a picture from the sandbox, over the generating program alone with the same order',
  target: 1.3,

  async prepare() {
    console.info = () => {}; // the result alone stands on standard output
    // The temporary folder can lie behind a symbolic link, as on macOS. Resolved once here, the
    // paths built from it are real ones.
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'ambrel-bench-')));
    services = await startLocalServices({ anyPort: true });
    const { access_token: accessToken } = await services.signIn();
    const { apiBaseUrl, openApiBaseUrl } = services.addresses;
    // The expiry is set here to an hour ahead, and nothing below renews the token.
    credential = { accessToken, expiresAt: Date.now() + 3_600_000, apiBaseUrl, openApiBaseUrl };
    // Throws if the program has not been built yet, so that a missing build shows before anything
    // is measured.
    cliPath = realpathSync('out/ambrel-cli/dist/index.js');
    // Needs `folder`, into which it writes the file.
    picture = createPicture();
    const project = join(folder, 'project');
    mkdirSync(join(project, '.ambrel'), { recursive: true }); // as in every project
    cli = new AmbrelCliService({
      projectShell: { locations: () => [{ id: 'project', label: 'Film', kind: 'project', displayPath: project }] },
      sessionsRoot: join(folder, 'sessions'),
      cliPath,
      getCredential: async () => credential,
      requireApproval: () => {},
      commandExecution: createPlatformCommandExecution(),
      sandbox: detectHostRuntimes().sandbox,
    });
  },

  async subject() {
    const args = [...command, '{{asset:0}}'];
    const call = {
      sessionId: picture.sessionId,
      mode: 'execute',
      args,
      cwdId: 'project',
      managedAssets: [picture],
    } as const;
    // The pause comes before `timeToOrder` takes its start, so neither this call nor the second of
    // reading counts.
    const end = cli.prepare(call, () => [picture]); // as the application does when it asks
    await pause(timeToReadMs);
    // The approval repeats the mode, arguments and folder of `call`, but names the picture by its
    // version id alone. Change one and the other has to follow.
    const input = { mode: 'execute', args, cwdId: 'project', assetVersionIds: [picture.assetRef.versionId] };
    const approval = { agentRunId: 'run', toolCallId: 'call', input };
    const time = await timeToOrder(() => cli.run({ ...call, approval }));
    end();
    return time;
  },

  baseline: () =>
    timeToOrder(async () => {
      // The real path stands where the subject passes `{{asset:0}}`, right after `--image`.
      const args = [cliPath, ...command, picture.runtimeLocator, '--safe-generate', 'off'];
      const { accessToken, openApiBaseUrl } = credential;
      // `env` replaces the whole environment: the program sees these three variables and nothing
      // else of the caller's.
      const env = { HOME: folder, AMBREL_API_KEY: `Bearer ${accessToken}`, AMBREL_BASE_URL: openApiBaseUrl };
      // Any exit code will do here; a program that ended without ordering is noticed in
      // `timeToOrder`.
      await once(spawn(process.execPath, args, { cwd: folder, stdio: 'ignore', env }), 'exit');
    }),

  async dispose() {
    await services.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

async function timeToOrder(order: () => Promise<unknown>): Promise<number> {
  // The number of requests so far is the index of the next: with four known, the new one stands at
  // index 4.
  const known = (await services.requests('run-create')).length;
  const begunAt = Date.now();
  await order();
  const request = (await services.requests('run-create'))[known];
  if (!request) throw new Error('Nothing was ordered');
  // Work after the arrival does not count: begun at 1,000, received at 1,400 and ended at 3,000
  // makes 400. `Date.now()` is used since the two clock readings have to be comparable.
  return request.receivedAt - begunAt;
}

function createPicture(): AssetAccessDescriptor {
  // Hash and size below are taken from these same bytes, so the descriptor agrees with the file.
  const content = randomBytes(3_000_000);
  const runtimeLocator = join(folder, 'boat.png');
  writeFileSync(runtimeLocator, content);
  return {
    sessionId: 'session',
    assetRef: { assetId: 'asset', versionId: 'version', shape: 'file' },
    runtimeLocator,
    contentHash: sha256Hex(content),
    totalBytes: content.length,
  } as AssetAccessDescriptor;
}
