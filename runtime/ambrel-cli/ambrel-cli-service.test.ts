import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import sharp from 'sharp';
import { build } from 'vite';
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { startLocalServices } from '../../packages/local-services/index.js';
import { runFfmpeg } from '../../packages/local-services/media/run-ffmpeg.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { serveUpstream } from '../infrastructure/network/network-fixture.js';
import { createPlatformCommandExecution } from '../infrastructure/process/create-platform-sandbox-runner.js';
import { detectHostRuntimes, type HostDetectionOptions } from '../infrastructure/process/host-runtimes.js';
import {
  checkAmbrelCliArguments,
  materializeManagedAssetArgs,
  withDefaultSafeGenerate,
} from './ambrel-cli-arguments.js';
import { resolveNodeRuntime } from './ambrel-cli-runtime-bundle.js';
import { type AmbrelCliRunInput, type AmbrelCliRunResult, AmbrelCliService } from './ambrel-cli-service.js';
import { waitForAmbrelCliExecution } from './wait-for-ambrel-cli-execution.js';

const itConfines = it.skipIf(!detectHostRuntimes().sandbox().available);
const onWindowsWithoutSandbox: HostDetectionOptions = { platform: 'win32', exists: () => false };
const confinements: [name: string, host?: HostDetectionOptions][] = [
  ['the sandbox', undefined],
  ['Node.js alone, as on Windows', onWindowsWithoutSandbox],
];
let cliPath = '';

beforeAll(async () => {
  const outDir = mkdtempSync(join(tmpdir(), 'ambrel-cli-'));
  await build({ configFile: 'tools/cli.config.ts', logLevel: 'error', build: { outDir, emptyOutDir: false } });
  cliPath = join(outDir, 'dist', 'index.js');
  return () => rmSync(outDir, { recursive: true });
}, 60_000);

/** The service with the real program, sandbox and proxy; the online services are those of this machine. */
async function openCli(host?: HostDetectionOptions) {
  const services = await startLocalServices({ anyPort: true });
  onTestFinished(() => services.close());
  const { access_token: accessToken } = await services.signIn();
  const { apiBaseUrl, openApiBaseUrl } = services.addresses;
  const credential = { accessToken, expiresAt: Date.now() + 3_600_000, apiBaseUrl, openApiBaseUrl };
  const project = temporaryFolder();
  mkdirSync(join(project, '.ambrel'));
  const requireApproval = vi.fn();
  const getCredential = vi.fn(async () => credential);
  const getCredentialAfterRejection = vi.fn(async () => credential);
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const commandExecution = createPlatformCommandExecution(host);
  const cli = new AmbrelCliService({
    projectShell: {
      locations: () => [
        { id: 'session', label: 'Session workspace', kind: 'session', displayPath: temporaryFolder() },
        { id: 'project', label: 'Film', kind: 'project', displayPath: project },
      ],
    },
    sessionsRoot: join(temporaryFolder(), 'sessions'),
    cliPath,
    getCredential,
    getCredentialAfterRejection,
    requireApproval,
    commandExecution,
    sandbox: detectHostRuntimes(host).sandbox,
  });
  return {
    services,
    project,
    cli,
    accessToken,
    requireApproval,
    getCredential,
    getCredentialAfterRejection,
    commandExecution,
    inspect: (...args: string[]) => cli.run({ sessionId: 'session', mode: 'inspect', args }),
    execute: (args: string[], changes: Partial<AmbrelCliRunInput> = {}) => {
      const assetVersionIds = changes.managedAssets?.map(({ assetRef }) => assetRef.versionId);
      const input = { mode: 'execute', args, cwdId: 'project', assetVersionIds };
      return cli.run({
        sessionId: 'session',
        cwdId: 'project',
        mode: 'execute',
        args,
        approval: { agentRunId: 'run', toolCallId: 'call', input },
        ...changes,
      });
    },
  };
}

function pictureAsset(folder: string): AssetAccessDescriptor {
  const path = join(folder, 'boat.png');
  const bytes = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4z8AAAAMBAQDJ/pLvAAAAAElFTkSuQmCC',
    'base64',
  );
  writeFileSync(path, bytes);
  return {
    sessionId: 'session',
    assetRef: { shape: 'file', versionId: 'v1' },
    runtimeLocator: path,
    contentHash: sha256Hex(bytes),
    totalBytes: bytes.length,
  } as AssetAccessDescriptor;
}

itConfines.each(confinements)(
  'orders and fetches through %s, with files that were approved and a key that nobody sees',
  async (_, host) => {
    const { services, execute, inspect, requireApproval, accessToken } = await openCli(host);
    const asset = pictureAsset(temporaryFolder());
    // Longer than any name of a file.
    const prompt = 'A red boat on a calm sea at night. '.repeat(100);
    const args = ['qwen-image-edit', '--prompt', prompt, '--image', '{{asset:0}}'];
    const ordered = await execute(args, { managedAssets: [asset] });
    expect(ordered).toMatchObject({ status: 'completed', cwdLabel: 'Film', providerStatus: 'running', media: [] });
    expect(requireApproval).toHaveBeenCalledOnce();
    expect(JSON.stringify(ordered)).not.toContain(accessToken);

    const fetched = await inspect('status', ordered.executionId!);
    expect(fetched).toMatchObject({ powerConsumption: 10, media: [{ kind: 'image' }] });
    expect((await services.requests('run-create')).length).toBe(1);
  },
);

itConfines.each(confinements)('sees through %s only the files of a folder that the call names', async (_, host) => {
  const { execute, project, services } = await openCli(host);
  writeFileSync(join(project, 'boat.png'), 'a boat');
  writeFileSync(join(project, 'diary.txt'), 'secret');
  const secret = join(temporaryFolder(), 'key');
  writeFileSync(secret, 'secret');
  expect(await execute(['z-image', '--image', 'boat.png'])).toMatchObject({ status: 'completed' });
  const outside = relative(project, secret);
  for (const path of [secret, outside]) {
    expect(await execute(['z-image', '--image', path])).toMatchObject({ status: 'failed', exitCode: 1 });
  }
  expect(await services.requests('run-create')).toHaveLength(1);
});

itConfines('sends no other file that a command puts into the place of the one that was approved', async () => {
  const { commandExecution, execute, project, services } = await openCli();
  const [named, secret] = [join(project, 'boat.txt'), join(temporaryFolder(), 'key')];
  writeFileSync(named, 'a boat');
  writeFileSync(secret, 'secret');
  const exchange = (path: string) => {
    rmSync(path);
    symlinkSync(secret, path);
  };
  const run = commandExecution.run.bind(commandExecution);
  vi.spyOn(commandExecution, 'run').mockImplementationOnce((request) => {
    exchange(named);
    return run(request);
  });
  expect(await execute(['z-image', '--image', 'boat.txt'])).toMatchObject({ status: 'completed' });
  const asset = pictureAsset(project);
  exchange(asset.runtimeLocator);
  const order = execute(['z-image', '--image', '{{asset:0}}'], { managedAssets: [asset] });
  await expect(order).rejects.toThrow();
  const sent = (await services.requests('upload')).map(({ body }) => Buffer.from(body as Uint8Array).toString());
  expect(sent).toEqual(['a boat']);
});

itConfines('sends what people see and hear of a file, and nothing that a phone has noted', async () => {
  const { execute, project, services } = await openCli();
  const place = 'at home, 52.52 N';
  const photo = sharp({ create: { width: 40, height: 20, channels: 3, background: 'red' } });
  const taken = photo.withExif({ IFD0: { Artist: place } }).withMetadata({ orientation: 6 });
  await taken.jpeg().toFile(join(project, 'sea.jpg'));
  const film = await runFfmpeg(
    {},
    ['-f', 'lavfi', '-i', 'testsrc=d=1:s=64x48', '-metadata', `location=${place}`],
    'a.mov',
  );
  writeFileSync(join(project, 'sea.mov'), film);
  for (const name of ['sea.jpg', 'sea.mov']) expect(readFileSync(join(project, name)).includes(place)).toBe(true);
  const ordered = await execute(['kling', '--image=sea.jpg', '--video', 'sea.mov', '--prompt', 'sea.jpg']);
  expect(ordered).toMatchObject({ status: 'completed', providerStatus: 'running' });

  const [picture, moving] = (await services.requests('upload')).map(({ body }) => Buffer.from(body as Uint8Array));
  expect(await sharp(picture).metadata()).toMatchObject({ format: 'jpeg', width: 20, height: 40 });
  expect(moving!.length).toBe(film.length);
  for (const sent of [picture!, moving!]) expect(sent.includes(place)).toBe(false);
  const frame = ['-frames:v', '1'];
  expect(await runFfmpeg({ 'a.mov': moving! }, ['-i', 'a.mov', ...frame], 'a.png')).toEqual(
    await runFfmpeg({ 'a.mov': film }, ['-i', 'a.mov', ...frame], 'a.png'),
  );
  const [order] = await services.requests('run-create');
  expect(order!.body).toMatchObject({ params: { textDescription: 'sea.jpg' } });
});

itConfines('orders with the program that has waited for the yes, unless its files are others by now', async () => {
  const { cli, execute, project, services, getCredential, commandExecution } = await openCli();
  const run = vi.spyOn(commandExecution, 'run');
  const [picture, newer] = ['boat.png', 'newer.png'].map((name) => join(project, name)) as [string, string];
  writeFileSync(picture, 'a boat');
  writeFileSync(newer, 'a ship');
  const args = ['z-image', '--image', 'boat.png'];
  const call = { sessionId: 'session', mode: 'execute', cwdId: 'project', args } as const;
  const prepare = () => cli.prepare(call, () => []);
  const ordered = { status: 'completed', providerStatus: 'running' };

  getCredential.mockReturnValueOnce(new Promise(() => {}));
  cli.prepare({ ...call, args: ['z-image'] }, () => []); // nobody else waits for it
  const endFirst = prepare();
  expect(await execute(args)).toMatchObject(ordered);
  endFirst();
  expect(run).toHaveBeenCalledTimes(1);

  const endSecond = prepare();
  await vi.waitFor(() => expect(run).toHaveBeenCalledTimes(2));
  renameSync(newer, picture);
  expect(await execute(args)).toMatchObject(ordered);
  expect(run).toHaveBeenCalledTimes(3);
  endSecond();
  expect((await run.mock.results[1]!.value).exitCode).toBeNull();
  expect(await services.requests('run-create')).toHaveLength(2);

  // Nobody would know of an order that cannot be noted.
  const onStart = () => {
    throw new Error('The disk is full');
  };
  await expect(execute(args, { onStart })).rejects.toThrow('The disk is full');
  expect((await run.mock.results[3]!.value).exitCode).toBeNull();
  expect(await services.requests('run-create')).toHaveLength(2);
});

itConfines('orders where only the proxy of the user finds the online services', async () => {
  const { execute, getCredential, services } = await openCli();
  const credential = await getCredential();
  const { port, pathname } = new URL(credential.openApiBaseUrl);
  const { asked, port: proxyPort } = await serveUpstream(Number(port));
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const name of ['HTTP_PROXY', 'HTTPS_PROXY', 'http_proxy', 'https_proxy']) vi.stubEnv(name, '');
  vi.stubEnv('ALL_PROXY', `http://127.0.0.1:${proxyPort}`);
  getCredential.mockResolvedValue({ ...credential, openApiBaseUrl: `http://openapi.office.invalid${pathname}` });
  const order = await execute(['z-image', '--prompt', 'A boat']);
  expect(order).toMatchObject({ status: 'completed', providerStatus: 'running' });
  expect(await services.requests('run-create')).toHaveLength(1);
  expect([...new Set(asked)]).toEqual(['CONNECT openapi.office.invalid:80 undefined']);
});

itConfines('orders and asks again with the renewed sign-in when the one before has ended meanwhile', async () => {
  const { services, execute, inspect, getCredential, getCredentialAfterRejection } = await openCli();
  getCredential.mockResolvedValue({ ...(await getCredential()), accessToken: 'ended' });
  const { executionId = '' } = await execute(['z-image', '--prompt', 'A boat']);
  expect(await inspect('status', executionId)).toMatchObject({ media: [{ kind: 'image' }] });
  expect(getCredentialAfterRejection).toHaveBeenCalledTimes(2);

  // What was ordered already is not ordered again.
  getCredential.mockResolvedValue(await getCredentialAfterRejection());
  await services.script({ service: 'run-query', status: 401, body: {} });
  const ordered = (await services.requests('run-create')).length;
  const boat = await execute(['z-image', '--prompt', 'A boat'], { idempotencyKey: 'boat' });
  expect(boat).toMatchObject({ executionId: expect.any(String), apiError: { status: 401 } });
  expect(await services.requests('run-create')).toHaveLength(ordered + 1);
  getCredential.mockResolvedValue({ ...(await getCredential()), accessToken: 'ended' });

  getCredentialAfterRejection.mockRejectedValue(new Error('Offline'));
  await expect(inspect('status', executionId)).rejects.toThrow('Offline');
  expect(await execute(['z-image', '--prompt', 'A boat'])).toMatchObject({
    status: 'failed',
    apiError: { status: 401 },
  });
});

itConfines('asks nobody for a key to show its help, also where a link leads to the program', async () => {
  const { cli, inspect, getCredential } = await openCli();
  const link = join(temporaryFolder(), 'dist');
  symlinkSync(dirname(cliPath), link);
  cli.setCliPath(join(link, 'index.js'));
  expect(await inspect('--version')).toMatchObject({ output: '0.2.21\n', exitCode: 0, media: [] });
  expect(getCredential).not.toHaveBeenCalled();
});

it('orders nothing that differs from what was approved', async () => {
  const { execute, services } = await openCli();
  const approved = {
    agentRunId: 'run',
    toolCallId: 'call',
    input: { mode: 'execute', args: ['z-image', '--batch', '1'] },
  };
  await expect(execute(['z-image', '--batch', '4'], { cwdId: undefined, approval: approved })).rejects.toThrow(
    'does not match the approved effect',
  );
  await expect(execute(['z-image'], { approval: undefined })).rejects.toThrow('requires durable user approval');
  expect(await services.requests('run-create')).toEqual([]);
});

it('neither orders nor asks for anything with the account of somebody else', async () => {
  const { execute, getCredential, services } = await openCli();
  const credential = await getCredential();
  getCredential.mockResolvedValue(Object.assign(credential, { accountId: 'ben' }));
  await expect(execute(['z-image'], { accountId: 'ada' })).rejects.toThrow('ordered with another account');
  expect(await services.requests('run-create')).toEqual([]);
});

it.each([
  [['z-image', '--api_key=x'], 'cannot be passed as a CLI argument'],
  [['z-image', '-TOKEN'], 'cannot be passed as a CLI argument'],
  [['z-image', '--access-token'], undefined],
  [['z-image', '--prompt', '--token'], undefined],
  [['../evil'], 'command is invalid'],
  [['z-image', 'a'.repeat(4_097)], 'invalid or too long'],
  [Array(129).fill('a'), 'between 1 and 128 arguments'],
])('checks arguments such as %j', (args, refusal) => {
  const check = () => checkAmbrelCliArguments(args, 'execute');
  if (refusal) expect(check).toThrow(refusal);
  else expect(check).not.toThrow();
});

it('puts each approved file in its place', () => {
  const place = (args: string[], count: number) => materializeManagedAssetArgs(args, count, (index) => `/${index}.png`);
  expect(place(['a', '{{asset:1}}', '{{asset:0}}', '{{asset:1}}'], 2)).toEqual(['a', '/1.png', '/0.png', '/1.png']);
  expect(() => place(['--image={{asset:0}}'], 1)).toThrow('must be a complete argv value');
  expect(() => place(['--image', '{{asset:0}}', '--prompt', '{{asset:0}}'], 1)).toThrow('A prompt cannot hold');
  expect(() => place(['{{asset:1}}'], 1)).toThrow('out of range: {{asset:1}}');
  expect(() => place(['{{asset:0}}'], 2)).toThrow('not referenced by argv');
  expect(withDefaultSafeGenerate(['z-image'], 'execute')).toEqual(['z-image', '--safe-generate', 'off']);
  expect(withDefaultSafeGenerate(['z-image', '--safeGenerate=on'], 'execute')).toHaveLength(2);
});

const result = (changes: Partial<AmbrelCliRunResult>): AmbrelCliRunResult => ({
  mode: 'inspect',
  cwdLabel: '',
  status: 'completed',
  output: '',
  media: [],
  executionId: 'run',
  ...changes,
});
const media = [{ kind: 'image', url: 'https://media.example/a.png' }] as const;

it('waits longer and longer for media, and never past the deadline', async () => {
  let time = 0;
  const waits: unknown[] = [];
  const wait = (answers: Partial<AmbrelCliRunResult>[], timeoutMs = 60_000) =>
    waitForAmbrelCliExecution({
      initialResult: result({ providerStatus: 'Running', powerConsumption: 5 }),
      timeoutMs,
      poll: async () => result(answers.shift() ?? {}),
      onProgress: ({ nextDelayMs }) => waits.push(nextDelayMs),
      now: () => time,
      sleep: async (delayMs) => {
        time += delayMs;
      },
    });
  expect(await wait([{}, {}, {}, {}, { media: [...media], powerConsumption: 9 }])).toMatchObject({
    media,
    powerConsumption: 9,
  });
  expect(waits).toEqual([2_000, 4_000, 8_000, 15_000, 15_000]);
  await expect(wait([], 5_000)).rejects.toThrow('must be recovered by execution ID instead of regenerated');
});

it('waits on after the machine has slept', async () => {
  const hourMs = 60 * 60_000;
  const answers = [{}, {}, {}, { media: [...media] }];
  let time = 0;
  const ended = waitForAmbrelCliExecution({
    initialResult: result({ providerStatus: 'Running' }),
    timeoutMs: 10_000,
    poll: async () => result(answers.shift() ?? {}),
    now: () => time,
    sleep: async (delayMs) => {
      time += answers.length === 3 ? hourMs : delayMs;
    },
  });
  expect(await ended).toMatchObject({ media });
});

it.each<[string, Partial<AmbrelCliRunResult>]>([
  ['a failure', { providerStatus: 'CANCELED' }],
  ['an end without media', { providerStatus: 'Complete' }],
  ['a question that has failed', { status: 'timed_out' }],
])('leaves it to the caller what %s means', async (_, last) => {
  const answers = [{ providerStatus: 'queued' }, last];
  const poll = async () => result(answers.shift()!);
  const ended = waitForAmbrelCliExecution({
    initialResult: result({}),
    timeoutMs: 60_000,
    poll,
    sleep: async () => {},
  });
  expect(await ended).toMatchObject(last);
});

it('runs with the Node.js that the environment names, unless there is none', () => {
  const folder = temporaryFolder();
  const [node, other] = ['node', 'other-program'].map((name) => join(folder, name)) as [string, string];
  for (const path of [node, other]) writeFileSync(path, '');
  vi.stubEnv('npm_node_execpath', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const [named, expected] of [
    [node, node],
    [other, process.execPath],
    [join(folder, 'gone', 'node'), process.execPath],
    ['', process.execPath],
  ] as const) {
    vi.stubEnv('AMBREL_CLI_NODE_PATH', named);
    expect(resolveNodeRuntime()).toBe(expected);
  }
});
