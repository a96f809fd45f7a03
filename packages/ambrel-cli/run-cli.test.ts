/*
 * Runs the command line inside the test process against local services and checks exit codes,
 * printed lines and the requests that arrived. `signedIn` gives each test services of its own and
 * a `run` that collects the output. Faults are scripted before the call that is to meet them. The
 * table at the end tests the argument parser alone and needs no services.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startLocalServices } from '../local-services/index.js';
import { parseArguments } from './parse-arguments.js';
import { runCli } from './run-cli.js';

async function signedIn() {
  const services = await startLocalServices({ anyPort: true });
  // Registered right after the start, so that the services also close when a later step fails. The
  // test of silence closes them itself as well, so there `close` runs twice.
  onTestFinished(() => services.close());
  const { access_token } = await services.signIn();
  // The key holds the whole header value, `Bearer` included, since the client sends it as it
  // stands.
  const environment = {
    AMBREL_BASE_URL: services.addresses.openApiBaseUrl,
    AMBREL_API_KEY: `Bearer ${access_token}`,
  };
  // Each call collects its own lines. An undefined key is the same as none in the environment.
  const runWith = async (key: string | undefined, ...args: string[]) => {
    const lines: string[] = [];
    const write = (line: string) => lines.push(line);
    const exitCode = await runCli({
      args,
      environment: { ...environment, AMBREL_IDEMPOTENCY_KEY: key },
      write,
      fetch,
    });
    return { exitCode, output: lines.join('\n') };
  };
  return { services, runWith, run: (...args: string[]) => runWith(undefined, ...args) };
}

it('uploads what it works on, names the execution at once, and fetches the result later', async () => {
  const { services, run } = await signedIn();
  const folder = mkdtempSync(join(tmpdir(), 'ambrel-cli-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const boat = join(folder, 'boat.png');
  const drawing = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4z8AAAAMBAQDJ/pLvAAAAAElFTkSuQmCC';
  writeFileSync(boat, Buffer.from(drawing, 'base64'));

  // Here the extra option uses `=`, further down a separate value, so both ways of writing it are
  // covered. The status is still `running` because it is asked for right after the order.
  const ordered = await run('qwen-image-edit', '--prompt', 'A boat at night', '--image', boat, '--safe-generate=off');
  expect(ordered).toMatchObject({ exitCode: 0, output: expect.stringMatching(/^executionId: \S+\nstatus: running$/) });
  // Asking for the status leaves requests too. Without them the upload must come first and the
  // order second.
  const [upload, order] = (await services.requests()).filter(({ service }) => service !== 'run-query');
  expect(upload).toMatchObject({ service: 'upload' });
  // The prompt travels as `textDescription`, and even a single image is sent as a list of
  // addresses.
  expect(order).toMatchObject({
    body: {
      agent: { name: 'qwen-image-edit', version: 'v1.0' },
      params: { textDescription: 'A boat at night', image: [expect.stringMatching(/^https:/)] },
    },
  });

  // The output begins with `executionId: <id>`, so the second piece between blanks is the id.
  const id = ordered.output.split(/\s/)[1]!;
  // `off` belongs to its option and is not taken for a second id, which `status` would refuse.
  const { output } = await run('status', id, '--safe-generate', 'off');
  // Compares the whole list, so it also shows that a result without poster or error gets no lines
  // for them.
  expect(output.split('\n')).toEqual([
    `executionId: ${id}`,
    'status: success',
    'powerConsumption: 10',
    'powerBalanceAmount: 990',
    'image[0]:',
    '  status: success',
    expect.stringMatching(/^ {2}url: https:/),
  ]);
  expect((await run('info')).output).toContain('powerBalanceAmount: 990');
});

it('tells a refusal from silence: after silence nobody knows whether it costs', async () => {
  const { services, run } = await signedIn();
  // Less than the 10 points that a run takes in the first test.
  await services.setAccount({ powerBalanceAmount: 3 });
  // The exact output matters: no execution id may appear, as nothing was ordered.
  expect(await run('z-image', '--prompt', 'A boat')).toEqual({
    exitCode: 1,
    output:
      '[error]\ncode: INSUFFICIENT_QUOTA\nmessage: The account has too few power points\nhttpStatus: 402\nretryable: false',
  });
  // A server error during the upload must come out as `UPLOAD_FAILED` and not as `HTTP_502`, which
  // could be read as the fate of an order.
  await services.script({ service: 'upload', status: 502, body: 'Bad gateway' });
  // This test file serves as the upload, and the message names it without its folder.
  const unsent = await run('z-image', '--prompt', 'A boat', '--image', import.meta.filename);
  expect(unsent.output).toMatch(/^\[error\]\ncode: UPLOAD_FAILED\nmessage: run-cli.test.ts could not be uploaded: .*$/);
  // With nobody listening, `fetch` itself fails, so the output must not have the form of a
  // refusal.
  await services.close();
  const silent = await run('z-image', '--prompt', 'A boat');
  expect(silent).toMatchObject({ exitCode: 1, output: expect.stringMatching(/^No answer: /) });
});

it('finds an order by its key when the answer was lost, and never orders twice with one key', async () => {
  const { services, run, runWith } = await signedIn();
  const boat = ['z-image', '--prompt', 'A boat'];
  // The connection breaks, yet the order has been taken: the search by key below finds it.
  await services.script({ service: 'run-create', fault: 'disconnect' });
  expect((await runWith('key-1', ...boat)).output).toMatch(/^No answer: /);

  const found = await run('status', '--key', 'key-1');
  expect(found).toMatchObject({ exitCode: 0, output: expect.stringMatching(/^executionId: \S+\nstatus: running$/) });
  const again = await runWith('key-1', ...boat);
  // Only the line with the id is compared, because the status may have moved on in between.
  expect(again.output.split('\n')[0]).toBe(found.output.split('\n')[0]);
  // 990 means that 10 points were taken once; a second order would have left 980.
  expect((await run('info')).output).toContain('powerBalanceAmount: 990');

  // A refused order does not use up its key, so the search for it has to end in a refusal and not
  // in an execution.
  await services.script({ service: 'run-create', status: 403, body: {} });
  await runWith('key-2', ...boat);
  const unused = await run('status', '--key', 'key-2');
  expect(unused).toMatchObject({ exitCode: 1, output: expect.stringContaining('code: IDEMPOTENCY_KEY_UNUSED') });
});

// Each row pairs arguments with the part of the request that matters. The prompts that look like
// options guard the exception for free text, and `--loop` before another option shows the value
// "true".
it.each<[string[], object]>([
  [
    ['kling', '--duration=5', '--loop', '--image', 'a.png', '--image', 'b.png'],
    {
      kind: 'generate',
      command: { name: 'kling', kind: 'video' },
      options: { duration: '5', loop: 'true' },
      files: [
        { option: 'image', path: 'a.png' },
        { option: 'image', path: 'b.png' },
      ],
    },
  ],
  [['z-image', '--prompt', '--ar 16:9, a boat'], { kind: 'generate', options: { prompt: '--ar 16:9, a boat' } }],
  [['z-image', '--prompt', '--no-text'], { kind: 'generate', options: { prompt: '--no-text' } }],
  [['z-image', '--prompt', '--help'], { kind: 'generate', options: { prompt: '--help' } }],
  [['brand-new-model'], { kind: 'generate', command: { name: 'brand-new-model', kind: 'image' } }],
  [['veo-ai', '--help'], { kind: 'help', command: { kind: 'video' } }],
  [[], { kind: 'help' }],
  [['status'], { kind: 'usage' }],
  [['status', 'remote-1', '--key', 'key-1'], { kind: 'usage' }],
  [['z-image', 'a boat'], { kind: 'usage' }],
  [['--prompt', 'a boat'], { kind: 'usage' }],
])('reads %j', (args, request) => {
  // Compares only the fields that a row names, so most rows can leave out the command or the
  // files.
  expect(parseArguments(args)).toMatchObject(request);
});
