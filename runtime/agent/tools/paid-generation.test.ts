/*
 * Runs the paid generation tool of an agent against a scripted program and a scripted download,
 * and checks the question to the user, the journal of executions, the canvas and the project
 * files. openGeneration takes the program's answers in order; each call uses up one and is
 * recorded, so a test fixes both what the service says and how often it may be called. Consent
 * comes through generate, or by hand where the question itself matters. Failures, cancellations
 * and ends of the runtime are set at chosen points, and later calls or startAgain show what the
 * journal makes of them.
 */
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import type { AmbrelCliRunInput, AmbrelCliRunResult } from '../../ambrel-cli/ambrel-cli-service.js';
import { AmbrelCliProcessStartError } from '../../ambrel-cli/ambrel-cli-service.js';
import { parseAmbrelCliOutput } from '../../ambrel-cli/parse-ambrel-cli-output.js';
import { CredentialError } from '../../host-link/credential-error.js';
import { runtimeStopped } from '../../modules/durable-task/runtime-stopped.js';
import { noteSignedInAccount } from '../../providers/signed-in-account.js';
import { normalizeAmbrelCliExecuteInput } from '../../tool-adapters/ambrel-cli-execute-contract.js';
import type { PaidGenerationParts } from '../../tool-tasks/paid-generation-package.js';
import { paidGenerationApproval } from '../approvals/paid-generation-approval.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createAmbrelTool } from './ambrel-tool.js';

/**
 * A real PNG of 8 by 6 pixels, because tests compare the width, height and byte count that arrive
 * on the card.
 */
const picture = await sharp({ create: { width: 8, height: 6, channels: 3, background: 'red' } })
  .png()
  .toBuffer();
const order = { args: ['z-image', '--prompt', 'A boat'] };
/**
 * The text that a finished order prints, in the form that parseAmbrelCliOutput reads. Tests make
 * further executions with replace('-1', '-2'), which changes the first match, the one in remote-1.
 */
const delivered = [
  'executionId: remote-1',
  'status: success',
  'powerConsumption: 10',
  'image[0]:',
  'url: https://media.example/boat.png',
].join('\n');

/** The program was never started. */
class NotStarted extends Error {}

/**
 * A string stands for a completed run with that output, an Error is thrown by the call, and an
 * object sets the status and output itself. Its during runs after onStart and before the result is
 * returned, so a test can cancel or change something while the order is under way.
 */
type Answer = string | Error | (Pick<AmbrelCliRunResult, 'status' | 'exitCode' | 'output'> & { during?: () => void });

/** An agent whose calls of the CLI get these answers, one after the other. */
function openGeneration(...answers: Answer[]) {
  const calls: Pick<AmbrelCliRunInput, 'mode' | 'args' | 'idempotencyKey'>[] = [];
  const balances: number[] = [];
  const prepared: ('ready' | 'ended')[] = [];
  // Builds a new Response for each download, since the body of a Response can be read only once.
  const media = vi.fn(async () => new Response(new Uint8Array(picture), { headers: { 'content-type': 'image/png' } }));
  const generation = {
    ambrelCli: {
      // The list shows whether each preparation is also ended: the returned function adds 'ended'
      // after its 'ready'.
      prepare() {
        prepared.push('ready');
        return () => prepared.push('ended');
      },
      async run({ mode, args, idempotencyKey, onStart }: AmbrelCliRunInput): Promise<AmbrelCliRunResult> {
        // Recorded before the answer is looked up, so a call beyond the script is counted as well.
        // The key is left out where there is none, which lets tests collect the keys with flatMap.
        calls.push({ mode, args, ...(idempotencyKey && { idempotencyKey }) });
        const answer = answers.shift();
        if (answer === undefined) throw new Error('The CLI was called once too often');
        // From onStart on, an order may have reached the service. NotStarted skips it, so the tool
        // can tell that nothing was sent; the other answers, errors included, come after it.
        if (!(answer instanceof NotStarted)) onStart?.();
        if (answer instanceof Error) throw answer;
        // during is split off so that it does not end up in the result. The rest is spread after
        // the default exitCode, so an answer that brings its own, such as 137, keeps it.
        const { during, ...end } =
          typeof answer === 'string' ? { status: 'completed' as const, output: answer } : answer;
        during?.();
        return {
          mode,
          cwdLabel: 'Film',
          exitCode: end.status === 'failed' ? 1 : 0,
          ...end,
          ...parseAmbrelCliOutput(end.output),
        };
      },
    },
    artifactRoot: join(temporaryFolder(), 'artifacts'),
    mediaNetwork: { fetch: media, resolveHost: async () => ['203.0.113.10'] },
    notifySnapshot: () => {},
    // Returns at once, so waits that go through it take no time and long rows of attempts finish
    // quickly.
    pause: async () => {},
    onPowerBalanceObserved: (amount: number) => balances.push(amount),
  } as unknown as PaidGenerationParts;
  const agent = openAgentTools((context) => [createAmbrelTool(context)], { generation });
  return {
    ...agent,
    calls,
    balances,
    prepared,
    media,
    journal: () => agent.services.providerExecutions.list(),
    /** Generates with the user's consent. */
    async generate(args: object = order) {
      const result = agent.call('ambrel_cli', args);
      // The call can fail while the question is still awaited. Without this handler the rejection
      // would count as unhandled; the caller still gets it through the returned promise.
      result.catch(() => {});
      await agent.asked();
      agent.answer('allow_once');
      return result;
    },
  };
}

it('asks before it pays, and puts the picture on the canvas and into the project', async () => {
  const { call, asked, answer, calls, balances, cards, journal } = openGeneration(
    `${delivered}\npowerBalanceAmount: 90`,
  );
  const generated = call('ambrel_cli', { ...order, title: 'Boat' });
  expect(await asked()).toMatchObject({
    riskClass: 'R3',
    notice: { kind: 'ambrelCli.generate', modelRoute: 'z-image', title: 'Boat' },
    externalDataUse: [{ purpose: 'generate' }],
  });
  // The question stands and the program has not been called yet, so nothing can have been paid
  // for.
  expect(calls).toEqual([]);
  answer('allow_once');
  const output = await generated;
  expect(output).toMatchObject({
    status: 'delivered',
    executionId: 'remote-1',
    powerPointsConsumption: 10,
    artifactCount: 1,
    projectFiles: [{ projectRelativePath: 'Vevavies/Untitled canvas/Boat.png' }],
    frame: { width: 155, height: 117 },
  });
  // The card carries the true pixel size of the picture, 8 by 6, which differs from the frame
  // reported to the agent above.
  expect(cards()).toMatchObject([
    { id: output.nodeId, data: { title: 'Boat', items: [{ kind: 'image', width: 8, height: 6 }] } },
  ]);
  expect(journal()).toMatchObject([{ phase: 'committed', provider: 'ambrel.cli.z-image' }]);
  // The line powerBalanceAmount: 90 in the output is handed to onPowerBalanceObserved as a number.
  expect(balances).toEqual([90]);
});

it('says what the same has taken last time', async () => {
  const { generate, call, asked, answer, prepared } = openGeneration(delivered);
  await generate();
  const again = call('ambrel_cli', { args: ['z-image', '--prompt', 'A ship'] });
  // No title is given in the call, so the notice uses the prompt. lastPoints comes from the
  // powerConsumption: 10 of the first order, although its prompt was another one.
  expect(await asked()).toMatchObject({ notice: { title: 'A ship', lastPoints: 10 } });
  // The third entry is there while the question still stands, so the program is made ready before
  // the user has answered. A refusal has to end that preparation too, which makes four entries.
  expect(prepared).toEqual(['ready', 'ended', 'ready']);
  answer('deny');
  await expect(again).rejects.toThrow('declined');
  expect(prepared).toHaveLength(4);
});

it('asks for no more generations of an answer once the points have run out', async () => {
  const { call, asked, answer, question, calls } = openGeneration({
    status: 'failed',
    output: '[error]\ncode: 40011\nmessage: No power',
  });
  // The three calls start together, as when one answer of the agent contains several of them.
  const [first, ...others] = ['A boat', 'A ship', 'A raft'].map((prompt) =>
    call('ambrel_cli', { args: ['z-image', '--prompt', prompt] }),
  );
  // Collected before the first answer is given, so that the two rejections have a handler when
  // they come.
  const ends = Promise.allSettled(others);
  await asked();
  answer('allow_once');
  // The next question stands already while the first picture is ordered, and is taken back.
  await expect(first).rejects.toThrow('No power');
  const notStarted = { reason: { message: expect.stringContaining('too few power points') } };
  expect(await ends).toMatchObject([notStarted, notStarted]);
  // No question is left over, and only the first of the three orders has reached the program.
  expect([question(), calls.length]).toEqual([undefined, 1]);
});

it('pays nothing when the user says no', async () => {
  // Opened without any answers, so even a single call of the program would throw.
  const { call, asked, answer, calls, journal } = openGeneration();
  const generated = call('ambrel_cli', order);
  generated.catch(() => {});
  await asked();
  answer('deny');
  await expect(generated).rejects.toThrow();
  expect([calls, journal()]).toEqual([[], []]);
});

// The rows separate what may have been ordered from what surely was not. Silence, a killed
// program, a time-out or HTTP 504 leave it open, and the journal says submission_unknown. A
// program that did not start, missing power points, wrong arguments or a final failure are
// definite, and the journal says failed. The difference matters because an unknown order must not
// simply be sent a second time.
it.each<[name: string, answer: Answer, phase: string, code: string, message: RegExp]>([
  [
    'an error before anything was said',
    new Error('Pipe broke'),
    'submission_unknown',
    'submission_unknown',
    /will not resubmit/,
  ],
  [
    'silence',
    { status: 'failed', output: 'No answer: fetch failed' },
    'submission_unknown',
    'submission_unknown',
    /will not resubmit/,
  ],
  [
    'a program that was killed',
    { status: 'failed', exitCode: 137, output: '' },
    'submission_unknown',
    'submission_unknown',
    /will not resubmit/,
  ],
  [
    'a time-out without an id',
    { status: 'timed_out', output: 'usage: …' },
    'submission_unknown',
    'submission_unknown',
    /will not resubmit/,
  ],
  [
    'an answer that came too late',
    { status: 'failed', output: '[error]\ncode: HTTP_504\nhttpStatus: 504' },
    'submission_unknown',
    'submission_unknown',
    /will not resubmit/,
  ],
  [
    'no program',
    new AmbrelCliProcessStartError(new Error('ENOENT')),
    'failed',
    'provider_process_start_failed',
    /could not start/,
  ],
  [
    'a sign-in that has ended meanwhile',
    new NotStarted('Sign in to Ambrel first'),
    'failed',
    'provider_process_start_failed',
    /Sign in to Ambrel first/,
  ],
  [
    'too few power points',
    { status: 'failed', output: '[error]\ncode: 40011\nmessage: No power' },
    'failed',
    'ambrel_balance_insufficient',
    /No power/,
  ],
  [
    'wrong arguments',
    { status: 'failed', output: 'unknown option --x' },
    'failed',
    'invalid_arguments',
    /did not accept/,
  ],
  [
    'another id',
    'executionId: remote-1\nstatus: success\nimage[0]:\nstatus: failed',
    'failed',
    'provider_terminal_failure',
    /without deliverable media/,
  ],
])('after %s the journal says what may follow', async (_, answer, phase, errorCode, message) => {
  const { generate, journal, cards, calls } = openGeneration(answer);
  await expect(generate()).rejects.toThrow(message);
  expect(journal()).toMatchObject([{ phase, errorCode }]);
  expect(cards()).toEqual([]);
  // Questions for the status may follow an unclear answer and are left out of the count. What must
  // stay at one is the number of orders.
  expect(calls.filter(({ args }) => args[0] !== 'status')).toHaveLength(1);
});

/**
 * Two answers that must not be confused: silence says nothing about the order, whereas neverPlaced
 * is the service's own word that it has never seen the key.
 */
const silence = { status: 'failed' as const, output: 'No answer: fetch failed' };
const neverPlaced = { status: 'failed' as const, output: '[error]\ncode: IDEMPOTENCY_KEY_UNUSED\nhttpStatus: 404' };

it('finds an order whose answer was lost by its key, and delivers it', async () => {
  const { generate, calls, cards } = openGeneration(
    silence,
    silence,
    'executionId: remote-1\nstatus: running',
    delivered,
  );
  expect(await generate()).toMatchObject({ status: 'delivered', executionId: 'remote-1' });
  const [ordered, ...questions] = calls;
  // As long as no execution id is known, the only handle on the order is the key it was sent with.
  // Once an answer brings remote-1, the id is used in its place.
  const byKey = ['status', '--key', ordered?.idempotencyKey];
  expect(questions.map(({ args }) => args)).toEqual([byKey, byKey, ['status', 'remote-1']]);
  expect(cards()).toHaveLength(1);
});

const refusal = (code: string, status = 200, message = 'Oh') => ({
  status: 'failed' as const,
  output: `[error]\ncode: ${code}\nmessage: ${message}\nhttpStatus: ${status}`,
});

// None of these codes proves that the order was turned down, not even one that nobody has seen
// before. So the next call has to be a status question and not a failure or a second order.
it.each([
  refusal('50000'),
  refusal('INTERNAL_ERROR', 200, 'The restricted request queue is full'),
  refusal('OPERATION_CONFLICT', 409),
  refusal('40022'),
  refusal('HTTP_425', 425),
  refusal('A_CODE_OF_TOMORROW'),
])('takes an order for placed until the service denies it, after %j', async (answer) => {
  const { generate, calls } = openGeneration(answer, delivered);
  expect(await generate()).toMatchObject({ status: 'delivered' });
  expect(calls.map(({ args }) => args[0])).toEqual(['z-image', 'status']);
});

it('waits on while the service is busy, or does not find everywhere what it has just taken', async () => {
  const notFound = refusal('RESOURCE_NOT_FOUND', 404);
  // The first answer is an error and still carries an execution id, so the order counts as taken.
  // The five answers after it are four that settle nothing and the delivery.
  const { generate } = openGeneration(
    { ...notFound, output: `executionId: remote-1\n${notFound.output}` },
    notFound,
    'executionId: remote-1\nstatus: running',
    refusal('50000'),
    refusal('40005'),
    delivered,
  );
  expect(await generate()).toMatchObject({ status: 'delivered' });
});

it('asks for an order with the renewed sign-in when the one before has ended right after ordering', async () => {
  const { output } = refusal('UNAUTHORIZED', 401);
  // The id shows that the order was placed before the sign-in ended. So the result is asked for,
  // and nothing is ordered again.
  const { generate, calls } = openGeneration(
    { status: 'failed', output: `executionId: remote-1\n${output}` },
    delivered,
  );
  expect(await generate()).toMatchObject({ status: 'delivered' });
  expect(calls.map(({ args }) => args[0])).toEqual(['z-image', 'status']);
});

it('knows a refusal by its place, whatever its words are', async () => {
  // The reason contains words and a number that could be taken for an error of the service. It
  // stands at image[0] of an order that has failed, and that place makes it the reason of a final
  // refusal.
  const reason = 'Kling API error: 1301 - The prompt contains sensitive content';
  const { generate, journal } = openGeneration(
    `executionId: remote-1\nstatus: failed\nimage[0]:\nstatus: failed\nerror: ${reason}`,
  );
  await expect(generate()).rejects.toThrow(reason);
  expect(journal()).toMatchObject([{ phase: 'failed', result: { reasons: [reason] } }]);
});

it('sends an order that has not arrived once more, as the user has agreed to it', async () => {
  // The order goes out, the question by key finds nothing, and the order goes out again. The user
  // is asked once, because generate answers a single question.
  const { generate, calls } = openGeneration(silence, neverPlaced, delivered);
  expect(await generate()).toMatchObject({ status: 'delivered' });
  const [first, second] = calls.flatMap(({ idempotencyKey }) => idempotencyKey ?? []);
  // With the same key the service can recognise the order, should the first one turn up after all.
  expect(second).toBe(first);
});

it('says that an order does not arrive, and places it again with the same key, once', async () => {
  // Four rounds of an unheard order and a denial by the service, eight answers in all, use up the
  // first generation. One delivery is left for each of the two that follow.
  const unheard = Array(4).fill([silence, neverPlaced]).flat();
  const { generate, calls, journal } = openGeneration(...unheard, delivered, delivered.replace('-1', '-2'));
  await expect(generate()).rejects.toThrow('has not received this order, and it has cost nothing');
  expect(journal()).toMatchObject([{ phase: 'failed', errorCode: 'submission_not_received' }]);
  await generate();
  await generate();
  const keys = calls.flatMap(({ idempotencyKey }) => idempotencyKey ?? []);
  // Six orders carry keys: four from the first generation, one from the second and one from the
  // third. The first five are equal, because that order had never been received. After the
  // delivery the same request is a new order and gets a new key.
  expect(new Set(keys.slice(0, -1)).size).toBe(1);
  expect(keys.at(-1)).not.toBe(keys[0]);
});

it.each([
  ['never arrived, and is placed now', [neverPlaced, delivered], ['z-image', 'status', 'z-image']],
  ['has arrived', [delivered], ['z-image', 'status']],
])('goes on after a restart with an order that %s', async (_, later, commands) => {
  const { generate, scope, calls, cards, journal, startAgain } = openGeneration(
    {
      ...silence,
      // The runtime ends while the order is on its way, before its answer is read. The journal
      // therefore stays at submitting, which is where the restart picks it up.
      during() {
        scope.cancel(new Error(runtimeStopped));
      },
    },
    ...later,
  );
  await expect(generate()).rejects.toThrow();
  expect(journal()).toMatchObject([{ phase: 'submitting' }]);
  await startAgain();
  expect(journal()).toMatchObject([{ phase: 'committed' }]);
  expect(calls.map(({ args }) => args[0])).toEqual(commands);
  // Whether the order is sent again or only asked for, it goes by the one key it had before the
  // restart.
  expect(new Set(calls.flatMap(({ idempotencyKey }) => idempotencyKey ?? [])).size).toBe(1);
  expect(cards()).toHaveLength(1);
});

it('brings home what was paid for when its download has failed, without paying again', async () => {
  const { generate, media, calls, cards, journal } = openGeneration(delivered, delivered, delivered);
  // Replaces the download for good and not just once, so that further attempts within the same
  // generation fail too.
  media.mockImplementation(async () => new Response('gone', { status: 404 }));
  await expect(generate()).rejects.toThrow('recover this execution instead of generating again');
  expect(journal()).toMatchObject([{ phase: 'needs_attention', errorCode: 'artifact_staging_failed' }]);
  media.mockImplementation(
    async () => new Response(new Uint8Array(picture), { headers: { 'content-type': 'image/png' } }),
  );
  const fetchAgain = { mode: 'execute', args: ['status', 'remote-1'] };
  expect(await generate(fetchAgain)).toMatchObject({ status: 'delivered', executionId: 'remote-1' });
  // Asked for once more, it is neither fetched nor put on the canvas again.
  expect(await generate(fetchAgain)).toMatchObject({ status: 'delivered' });
  // Three generations, but two calls of the program: the last one is answered without it, and the
  // third scripted answer stays unused.
  expect(calls.map(({ args }) => args[0])).toEqual(['z-image', 'status']);
  expect(cards()).toHaveLength(1);
});

it('keeps what was written at a card after its order as what comes next, until that is made, too', async () => {
  const answers = [delivered, delivered, delivered.replace('-1', '-2')];
  const written = { prompt: 'A boat and a kite', generation: { kind: 'image', model: 'z-image' } } as const;
  const { generate, media, services, vevaviId, cards } = openGeneration(...answers);
  const draft = { requestedKind: 'image', initial: { prompt: 'A boat' } } as const;
  const nodeId = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, ...draft });
  // The download fails once, so the order is paid for while its card is still empty. That leaves
  // time to write something new at the card before the picture arrives.
  media.mockRejectedValueOnce(new Error('The disk is locked'));
  await expect(generate({ ...order, targetNodeId: nodeId })).rejects.toThrow('The disk is locked');
  services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, ...written }] });
  await generate({ mode: 'execute', args: ['status', 'remote-1'], targetNodeId: nodeId });
  const { prompt, generation: nextGeneration } = written;
  // The picture of the first order is on the card, and the later text stays beside it as the next
  // prompt. The settings written as generation are now found under nextGeneration.
  expect(cards()).toMatchObject([{ data: { items: [{}], prompt, nextGeneration } }]);
  // Now the written text itself is ordered and made, so nothing is left to come next and both
  // fields go.
  await generate({ args: ['z-image', '--prompt', prompt], targetNodeId: nodeId });
  expect(cards()[0]!.data).not.toHaveProperty('prompt');
  expect(cards()[0]!.data).not.toHaveProperty('nextGeneration');
});

it('calls a picture that is made anew after its new prompt, unless somebody has given its card a title', async () => {
  const answers = [1, 2, 3].map((number) => delivered.replace('-1', `-${number}`));
  const { generate, services, vevaviId, cards } = openGeneration(...answers);
  const draw = async (words: string, title = words) => {
    // Empty at the first drawing, which therefore makes a new card. Later drawings name that card
    // and replace its picture.
    const [card] = cards();
    const args = ['z-image', '--prompt', words];
    await generate({ args, title, description: words, ...(card && { targetNodeId: card.id }) });
    return cards()[0]!.data.title;
  };
  expect([await draw('A boat at noon'), await draw('A fox in the snow')]).toEqual([
    'A boat at noon',
    'A fox in the snow',
  ]);
  const updates = [{ nodeId: cards()[0]!.id, title: 'Our hero' }];
  services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates });
  // The call brings the title 'A fox at night', but the title given by hand wins. A title that
  // came from a drawing before was replaced.
  expect(await draw('A fox at night')).toBe('Our hero');
});

it('fetches what was paid for as something that costs nothing, also where only the user generates', async () => {
  const { call, asked, answer, context, generate, media } = openGeneration(delivered, delivered);
  media.mockRejectedValueOnce(new Error('The disk is locked'));
  await expect(generate()).rejects.toThrow('The disk is locked');
  // From here on the task leaves generating to the user. The new order is refused, and the fetch
  // that follows has to get through all the same.
  context.generationExecutionPolicy = { explicitMode: 'manual' };
  await expect(call('ambrel_cli', order)).rejects.toThrow('This task selected manual generation');
  const fetched = call('ambrel_cli', { mode: 'execute', args: ['status', 'remote-1'] });
  const question = await asked();
  expect(question).toMatchObject({ notice: { isPaid: true }, allowedDecisions: ['deny', 'allow_once'] });
  // A question about something already paid for offers no lasting consent, only yes or no for this
  // one time.
  expect(question).not.toHaveProperty('sessionGrant');
  answer('allow_once');
  expect(await fetched).toMatchObject({ status: 'delivered', executionId: 'remote-1' });
});

it('fetches what was paid for also when the agent orders the same again', async () => {
  const { generate, call, asked, answer, media, calls } = openGeneration(delivered, delivered);
  media.mockRejectedValueOnce(new Error('The disk is locked'));
  await expect(generate()).rejects.toThrow('The disk is locked');
  // The same arguments as the order that is paid for but not delivered. The notice says isPaid,
  // and after the consent a status question goes out in place of a second order.
  const again = call('ambrel_cli', order);
  expect(await asked()).toMatchObject({ notice: { isPaid: true } });
  answer('allow_once');
  expect(await again).toMatchObject({ status: 'delivered', executionId: 'remote-1' });
  expect(calls.map(({ args }) => args[0])).toEqual(['z-image', 'status']);
});

it('brings home what was paid for although network and service are away for a while', async () => {
  const { generate, media, calls, cards } = openGeneration(
    { status: 'failed', output: 'executionId: remote-1\n[error]\ncode: HTTP_502\nhttpStatus: 502' },
    { status: 'failed', output: 'No answer: fetch failed (getaddrinfo EAI_AGAIN)' },
    new CredentialError('The service cannot be reached'),
    'executionId: remote-1\nstatus: running',
    refusal('RESOURCE_NOT_FOUND', 404),
    { status: 'timed_out', output: '' },
    delivered,
  );
  // The downloads fail eight times, once with HTTP 404 and seven times with a broken connection,
  // before the picture comes. The program has seven answers: the order, five that give no result
  // and the delivery.
  media.mockImplementationOnce(async () => new Response('not yet', { status: 404 }));
  for (let attempt = 0; attempt < 7; attempt += 1) media.mockRejectedValueOnce(new TypeError('terminated'));
  expect(await generate()).toMatchObject({ status: 'delivered' });
  expect(calls.map(({ args }) => args[0])).toEqual(['z-image', ...Array(6).fill('status')]);
  expect(cards()).toHaveLength(1);
});

it('fetches a picture again in place of which a page, or only a part of it, has come', async () => {
  const { generate, media, cards, calls } = openGeneration(delivered);
  // Both bad downloads arrive without an HTTP error: first a page in place of a picture, then half
  // of the PNG under the right content type. Only a look at the bytes can tell, so the size on the
  // card has to be that of the whole file.
  media.mockImplementationOnce(async () => new Response('<html>Sign in</html>'));
  const half = new Uint8Array(picture.subarray(0, picture.length / 2));
  media.mockImplementationOnce(async () => new Response(half, { headers: { 'content-type': 'image/png' } }));
  expect(await generate()).toMatchObject({ status: 'delivered' });
  expect(cards()).toMatchObject([{ data: { items: [{ size: picture.length }] } }]);
  // Downloading again needs no further question to the program.
  expect(calls).toHaveLength(1);
});

it.each([403, 404])('gives up what was paid for a card when its file is refused twice with HTTP %i', async (status) => {
  const { generate, media, services, sessionId, vevaviId } = openGeneration(delivered, delivered);
  const data = { eyebrow: 'NOTE', title: 'Boat' };
  services.vevaviDocuments.insertNode({ id: 'card', vevaviId, kind: 'instruction', x: 0, y: 0, data });
  media.mockImplementation(async () => new Response('gone', { status }));
  // The id of the order that still waits to be delivered to this card, or undefined if there is
  // none.
  const undelivered = () => services.providerExecutions.listUndelivered(sessionId, 'card')[0]?.externalExecutionId;
  const ordered = { ...order, targetNodeId: 'card' };
  await expect(generate(ordered)).rejects.toThrow(`HTTP ${status}`);
  // One refused generation is not enough to give the order up, since the file may yet appear.
  // After the second it is no longer offered.
  expect(undelivered()).toBe('remote-1');
  await expect(generate({ ...ordered, mode: 'execute', args: ['status', 'remote-1'] })).rejects.toThrow(
    `HTTP ${status}`,
  );
  expect(undelivered()).toBeUndefined();
});

it('orders the same again once the user has given up what cannot be fetched', async () => {
  const { generate, media, services, vevaviId, calls } = openGeneration(delivered, delivered.replace('-1', '-2'));
  const { providerExecutions } = services;
  media.mockRejectedValueOnce(new Error('The disk is locked'));
  await expect(generate()).rejects.toThrow('The disk is locked');
  // Giving up is the user's decision about each order left on the canvas. Without it the same
  // request would lead back to the paid order and not to a new one.
  for (const { execution } of providerExecutions.listLeftOrders(vevaviId)) providerExecutions.giveUp(execution.id);
  expect(providerExecutions.listLeftOrders(vevaviId)).toEqual([]);
  expect(await generate()).toMatchObject({ executionId: 'remote-2' });
  expect(calls.map(({ args }) => args[0])).toEqual(['z-image', 'z-image']);
});

it('waits for all pictures of an order, not only for the first', async () => {
  const one = 'image[0]:\nurl: https://media.example/boat.png';
  // The first answer already has a finished picture but says running. Taking it would deliver one
  // picture of two.
  const { generate } = openGeneration(
    `executionId: remote-1\nstatus: running\n${one}`,
    `executionId: remote-1\nstatus: success\n${one}\nimage[1]:\nurl: https://media.example/ship.png`,
  );
  expect(await generate()).toMatchObject({ artifactCount: 2 });
});

it('says how much of an order could not be made, and why', async () => {
  // The order as a whole is a success, with one picture made and one refused. The word
  // authorization in the reason must not pass for a problem with the sign-in.
  const { generate, journal } = openGeneration(
    `${delivered}\nimage[1]:\nstatus: failed\nerror: Refused by the safety filter, which needs authorization`,
  );
  const notMade = { count: 1, reasons: ['Refused by the safety filter, which needs authorization'] };
  expect(await generate()).toMatchObject({ artifactCount: 1, notMade });
  expect(journal()).toMatchObject([{ phase: 'committed', result: { notMade } }]);
  // The journal answers from now on, and says the same.
  expect(await generate({ mode: 'execute', args: ['status', 'remote-1'] })).toMatchObject({ notMade });
});

it('orders a film that takes long only once, however often it is asked for', async () => {
  const running = 'executionId: remote-1\nstatus: running';
  const { generate, calls } = openGeneration(running, running, running, delivered);
  const impatient = { ...order, timeoutMs: 1_000 };
  // Each generation gives up after one answer, because a second is all the time it is allowed. The
  // execution stays known, so the next one asks for remote-1 and does not order.
  for (const _ of [1, 2, 3])
    await expect(generate(impatient)).rejects.toThrow('did not reach a reliable terminal state');
  expect(await generate(impatient)).toMatchObject({ status: 'delivered' });
  expect(calls.map(({ args }) => args[0])).toEqual(['z-image', 'status', 'status', 'status']);
});

it('never takes for lost what could only not be asked for or fetched, however often', async () => {
  // The 28 silences have to be used up before the sign-in error comes. Three deliveries stand at
  // the end for the three fetches in which the download decides.
  const { generate, media, services, sessionId, vevaviId, calls, cards } = openGeneration(
    'executionId: remote-1\nstatus: running',
    ...Array(28).fill(silence),
    new CredentialError('Ambrel sign-in has expired'),
    { status: 'failed', output: '[error]\ncode: ACCESS_DENIED\nhttpStatus: 403' },
    { status: 'failed', output: '[error]\ncode: UNAUTHORIZED\nhttpStatus: 401' },
    delivered,
    delivered,
    delivered,
  );
  const targetNodeId = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  const undelivered = () =>
    services.providerExecutions.listUndelivered(sessionId, targetNodeId)[0]?.externalExecutionId;
  const fetchAgain = { ...order, targetNodeId, mode: 'execute', args: ['status', 'remote-1'] };
  await expect(generate({ ...order, targetNodeId })).rejects.toThrow(
    'could not be asked for remote execution remote-1',
  );
  // Each round is another reason why the result could not be asked for. None of them says that it
  // is gone, so after every round the order is still offered for the card.
  for (const failure of ['could not be asked', 'sign-in has expired', 'code=ACCESS_DENIED', 'code=UNAUTHORIZED']) {
    await expect(generate(fetchAgain)).rejects.toThrow(failure);
    expect(undelivered()).toBe('remote-1');
  }
  media.mockRejectedValue(new TypeError('fetch failed'));
  await expect(generate(fetchAgain)).rejects.toThrow('fetch failed');
  expect(undelivered()).toBe('remote-1');
  const full = new Error('ENOSPC: no space left on device, write');
  // Built like the error that Node.js gives for a full disk. The agent is told storage_full, and
  // the paid result stays available for when there is room again.
  media.mockRejectedValue(Object.assign(full, { errno: -28, code: 'ENOSPC' }));
  await expect(generate(fetchAgain)).rejects.toThrow('storage_full');
  expect(undelivered()).toBe('remote-1');
  // This download works, though it names no content type.
  media.mockImplementation(async () => new Response(new Uint8Array(picture)));
  expect(await generate(fetchAgain)).toMatchObject({ status: 'delivered', nodeId: targetNodeId });
  expect(calls.filter(({ args }) => args[0] !== 'status')).toHaveLength(1);
  expect(cards()).toHaveLength(1);
});

it('passes on what the service says in place of a result, when nobody knows what that means', async () => {
  const running = 'executionId: remote-1\nstatus: running';
  // An answer that nobody can interpret is not repeated without end: the order and five questions
  // make six calls.
  const { generate, calls, services, sessionId } = openGeneration(
    running,
    ...Array(5).fill(refusal('POLICY_7', 200, 'No faces')),
  );
  await expect(generate()).rejects.toThrow('could not be asked for remote execution remote-1');
  const [{ steps } = { steps: [] }] = services.activeSessionQueries.read(sessionId).runs;
  // The words of the service are kept at the step, and the order still counts as fetchable because
  // nothing says that it has failed.
  expect(steps[0]?.order).toEqual({ is: 'fetchable', answer: 'No faces' });
  expect(calls).toHaveLength(6);
});

it('offers what was paid for to every conversation of the canvas, and to nobody but the account that has paid', async () => {
  const { generate, media, services, database, sessionId, vevaviId } = openGeneration(delivered);
  noteSignedInAccount(database, 'ada');
  media.mockRejectedValue(new TypeError('fetch failed'));
  await expect(generate()).rejects.toThrow('fetch failed');
  const other = services.sessionCreation.create({ vevaviId });
  // Asks for both conversations of the canvas at once, the one that ordered and one that was
  // opened afterwards.
  const found = () =>
    [sessionId, other].map((id) => services.providerExecutions.listUndelivered(id)[0]?.externalExecutionId);
  expect(found()).toEqual(['remote-1', 'remote-1']);
  // With another account signed in neither conversation is offered the result. It is back as soon
  // as the first account returns.
  noteSignedInAccount(database, 'ben');
  expect(found()).toEqual([undefined, undefined]);
  noteSignedInAccount(database, 'ada');
  expect(found()).toEqual(['remote-1', 'remote-1']);
});

it('orders nothing for a card for which something is being made already, whoever has ordered it', async () => {
  const taken = { code: 'agent_node_run_active' };
  const refused: unknown[] = [];
  const { call, generate, asked, answer, calls, services, sessionId, vevaviId } = openGeneration({
    status: 'completed',
    output: delivered,
    during: () => {
      try {
        // Runs while the order for this card is with the program. atCard and raft are declared
        // further down, which works because the function is called only later.
        atCard(raft);
      } catch (error) {
        refused.push(error);
      }
    },
  });
  const addCard = () => services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  const [boat, ship, raft] = [addCard(), addCard(), addCard()];
  const atCard = (vevaviNodeId: string) =>
    services.agentRunCreation.create({ sessionId, title: 'Draw', kernel: 'pi', vevaviNodeId });
  // A run that already belongs to the card blocks the order outright.
  atCard(boat);
  await expect(call('ambrel_cli', { ...order, targetNodeId: boat })).rejects.toMatchObject(taken);
  // A question alone keeps nobody from the card.
  const ordered = call('ambrel_cli', { ...order, targetNodeId: ship });
  await asked();
  // The card is taken while the question stands. That is allowed, so the check has to be made
  // again after the consent, and the order then fails before the program is called.
  atCard(ship);
  answer('allow_once');
  await expect(ordered).rejects.toMatchObject(taken);
  expect(calls).toEqual([]);
  await generate({ ...order, targetNodeId: raft });
  // The other direction: while a paid order is being made for a card, no other run can be started
  // there.
  expect(refused).toMatchObject([taken]);
});

it('tells every conversation of the canvas what can be fetched, and what nobody knows the fate of', async () => {
  const { generate, call, asked, answer, media, services, vevaviId, sessionId } = openGeneration(
    delivered,
    silence,
    ...Array(9).fill(silence),
  );
  const other = services.sessionCreation.create({ vevaviId });
  const openOrders = () => services.activeSessionQueries.read(other).openOrders;
  const addCard = () => services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  const [boat, ship] = [addCard(), addCard()];
  // The first order is made but cannot be downloaded, and the second gets nothing but silence.
  // That gives one order of each state, seen from a conversation that has placed neither.
  media.mockRejectedValue(new TypeError('fetch failed'));
  await expect(generate({ ...order, targetNodeId: boat })).rejects.toThrow('fetch failed');
  await expect(generate({ ...order, targetNodeId: ship })).rejects.toThrow('will not resubmit');
  expect(openOrders()).toMatchObject([
    { state: 'uncertain', targetNodeId: ship },
    { state: 'fetchable', targetNodeId: boat },
  ]);
  // The overview of canvases lists only the result that can be fetched, by its prompt, and not the
  // uncertain one.
  expect(services.workspaceCatalogQueries.snapshot().canvases).toMatchObject([{ paidResults: ['A boat'] }]);
  const again = call('ambrel_cli', { ...order, targetNodeId: ship });
  // Ordering again after an unknown outcome is possible, but the user has to be told that it may
  // be paid for twice.
  expect(await asked()).toMatchObject({ notice: { mayCostTwice: true } });
  answer('deny');
  await expect(again).rejects.toThrow('declined');
  // Its result becomes a card of its own.
  services.vevaviNodeTrash.remove(sessionId, [boat]);
  // The order outlives its card and merely loses targetNodeId. It is the second entry, because the
  // uncertain one stands first.
  expect(openOrders()?.[1]).toEqual({ id: expect.any(String), stepId: expect.any(String), state: 'fetchable' });
});

it('keeps what the user has stopped for when they want it after all', async () => {
  const { generate, services, sessionId, vevaviId, runId, scope } = openGeneration({
    status: 'completed',
    output: 'executionId: remote-1\nstatus: running',
    // Both the run in the database and the scope of the running call are cancelled. The answer
    // that follows still brings the execution id, and that must not be lost.
    during() {
      services.agentRunCancellationService.cancelAgentRun(runId);
      scope.cancel(new Error('The user has stopped it'));
    },
  });
  const targetNodeId = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  await expect(generate({ ...order, targetNodeId })).rejects.toThrow();
  expect(services.providerExecutions.listUndelivered(sessionId, targetNodeId)).toMatchObject([
    { externalExecutionId: 'remote-1', input: { args: order.args } },
  ]);
});

it.each(['beginFinalizing', 'markCommitted'] as const)(
  'knows that a picture is there when the user stops the agent right after %s, also once they delete it',
  async (moment) => {
    const { generate, services, sessionId, vevaviId, runId, scope, cards } = openGeneration(delivered);
    const { providerExecutions, activeSessionQueries } = services;
    // bind keeps the real method together with its object, since the spy is about to take its
    // place.
    const take = providerExecutions[moment].bind(providerExecutions) as (...input: unknown[]) => never;
    vi.spyOn(providerExecutions, moment).mockImplementationOnce((...input: unknown[]) => {
      // The real step is done first and its result returned, so the cancellation falls exactly
      // between this step and the next.
      const taken = take(...input);
      services.agentRunCancellationService.cancelAgentRun(runId);
      scope.cancel(new Error('The user has stopped it'));
      return taken;
    });
    const targetNodeId = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
    await expect(generate({ ...order, targetNodeId })).rejects.toThrow();
    expect(cards()).toMatchObject([{ id: targetNodeId, data: { items: [{ kind: 'image' }] } }]);
    services.vevaviNodeTrash.remove(sessionId, [targetNodeId]);
    const { runs, openOrders } = activeSessionQueries.read(sessionId);
    // The card is gone by now, so the journal alone can tell that the picture did arrive.
    // Otherwise it would be offered to the user as still to be fetched.
    expect([runs[0]?.steps[0]?.order, openOrders]).toEqual([{ is: 'arrived' }, undefined]);
  },
);

it.each<[name: string, output: string, end: object]>([
  ['brings home an order', delivered, { phase: 'committed' }],
  ['says that an order was refused', '[error]\ncode: 40011\nmessage: No power', { phase: 'failed' }],
  ['says that nobody knows of an order', 'No answer: fetch failed', { phase: 'submission_unknown' }],
])('%s that was given up for uncertain while the machine slept', async (_, output, end) => {
  const { generate, services, database, journal } = openGeneration({
    status: output === delivered ? 'completed' : 'failed',
    output,
    during() {
      // Sets the end of the lease far into the past, as if the process had been away for long. The
      // recovery then gives the order up for uncertain while its answer is still to come.
      database.prepare(`UPDATE provider_executions SET lease_expires_at = '2000-01-01T00:00:00.000Z'`).run();
      services.providerExecutions.recoverInterruptedExecutions();
      expect(journal()).toMatchObject([{ phase: 'submission_unknown' }]);
    },
  });
  const failure = await generate().then(
    () => '',
    ({ message }: Error) => message,
  );
  // The late answer has the last word over the state that the recovery has written, and silence
  // leaves that state as it is.
  expect(journal()).toMatchObject([end]);
  // The agent should read what became of the order, and not an internal complaint about a lost
  // lease or a forbidden change of phase.
  expect(failure).not.toMatch(/lease|transition/);
});

it('leaves an order to the next start when the application ends during its download', async () => {
  const { generate, media, journal, scope } = openGeneration(delivered);
  media.mockImplementation(async () => {
    // Ends the runtime first and then lets the download fail, so that the failure belongs to the
    // shutdown. Counting it against the order would move the journal on from staging.
    scope.cancel(new Error(runtimeStopped));
    throw new Error('The download was stopped');
  });
  await expect(generate()).rejects.toThrow(runtimeStopped);
  expect(journal()).toMatchObject([{ phase: 'staging' }]);
});

// Each row ends the runtime after another step of the journal, and the second column is the call
// that the restart may need.
it.each([
  ['recordSubmitted', 'status'],
  ['recordRemoteSucceeded', 'status'],
  ['beginStaging', 'status'],
  ['markStaged', 'status'],
  ['beginFinalizing', 'status'],
  // Its transaction is undone. The picture is on the canvas by then, so nobody need be asked for it.
  ['markCommitted', undefined],
] as const)('brings a picture home once when the runtime ends right after %s', async (moment, question) => {
  const { generate, scope, services, cards, calls, journal, startAgain } = openGeneration(delivered, delivered);
  const { providerExecutions } = services;
  const take = providerExecutions[moment].bind(providerExecutions) as (...input: unknown[]) => unknown;
  vi.spyOn(providerExecutions, moment).mockImplementationOnce((...input: unknown[]) => {
    // The step itself is carried out before the end, so the restart finds the journal just past
    // it.
    take(...input);
    scope.cancel(new Error(runtimeStopped));
    throw new Error('The process has ended');
  });
  // What it was made from goes in the meantime.
  const { materialLibrary } = services;
  // The material can be resolved once, for the order itself. After that it is gone, so a restart
  // that tried to look it up again would fail.
  const access = vi.spyOn(materialLibrary, 'resolveAccess').mockReturnValueOnce({} as never);
  access.mockImplementation(() => {
    throw new Error('There is no such material');
  });
  await expect(generate({ ...order, assetVersionIds: ['photo'] })).rejects.toThrow(runtimeStopped);
  await startAgain();
  expect(journal()).toMatchObject([{ phase: 'committed' }]);
  // An order is never repeated. The result is asked for once more, except after markCommitted,
  // where the picture on the canvas is enough.
  expect(calls.map(({ args }) => args[0])).toEqual(['z-image', ...(question ? [question] : [])]);
  expect(cards()).toHaveLength(1);
});

it('stops a model after three equal failures, however late they show, until the user agrees to another one', async () => {
  const refused = (id: number) => `executionId: remote-${id}\nstatus: failed\nimage[0]:\nstatus: failed\nerror: nsfw`;
  // The first failure shows in the answer to the order, the other two only when their status is
  // asked. That makes five calls for three equal failures.
  const { generate, call, calls, journal } = openGeneration(
    refused(1),
    'executionId: remote-2\nstatus: running',
    refused(2),
    'executionId: remote-3\nstatus: running',
    refused(3),
    delivered.replace('remote-1', 'remote-4'),
  );
  for (const _ of [1, 2, 3]) await expect(generate()).rejects.toThrow('nsfw');
  expect(journal()).toMatchObject(Array(3).fill({ phase: 'failed', result: { reasons: ['nsfw'] } }));
  // Refused without a question and without a call of the program. Changing to another model is
  // refused in the same way until a confirmed fallback says what is being replaced.
  await expect(call('ambrel_cli', order)).rejects.toThrow('z-image reached the retry limit after 3 identical');
  const other = { args: ['seedream', '--prompt', 'A boat'] };
  await expect(call('ambrel_cli', other)).rejects.toThrow('Before switching to seedream');
  const fallback = {
    fromModel: 'z-image',
    toModel: 'seedream',
    reason: 'It refuses the prompt',
    preservedCapabilities: [],
    lostCapabilities: [],
    changedCapabilities: [],
    costDirection: 'same',
    costSummary: 'The same',
    userConfirmed: true,
  };
  expect(await generate({ ...other, fallback })).toMatchObject({ status: 'delivered' });
  // Five calls for the failures and one for the other model. The two refused requests have added
  // none.
  expect(calls).toHaveLength(6);
});

it('goes on at a card after equal failures, because the user has just decided so', async () => {
  // The order as a whole reports success while its picture has failed. It counts as a failure,
  // because nothing can be delivered.
  const refused = (id: number) => `executionId: remote-${id}\nstatus: success\nimage[0]:\nstatus: failed\nerror: nsfw`;
  const { generate, context, runId, sessionId, asked, answer } = openGeneration(
    refused(1),
    refused(2),
    refused(3),
    delivered.replace('remote-1', 'remote-4'),
  );
  for (const _ of [1, 2, 3]) await expect(generate()).rejects.toThrow('nsfw');
  // Takes the way of a direct request and not of the agent's tool. The same fields go into the
  // approval and into the execution, so that the consent is found for exactly this call.
  const call = {
    agentRunId: runId,
    sessionId,
    toolCallId: 'direct-image-1',
    modelToolName: 'ambrel_cli',
    input: normalizeAmbrelCliExecuteInput({ ...order, mode: 'execute' }),
  };
  const allowed = context.approvalRuntime.request({
    ...call,
    ...paidGenerationApproval(),
    capability: 'ambrel.cli.execute',
    title: 'Generate?',
    summary: 'It costs something.',
    sessionGrant: { key: 'paid', label: 'Always' },
  });
  await asked();
  answer('allow_once');
  await allowed;
  // A fourth attempt after three equal failures, with the same model and no fallback. The approval
  // given for this very call lets it through.
  expect(await context.capabilityRuntime.executeModelTool(call)).toMatchObject({ status: 'delivered' });
});

it('looks around for nothing, and without a question', async () => {
  const { call, question } = openGeneration('usage: ambrel z-image', { status: 'failed', output: 'Oh' });
  expect(await call('ambrel_cli', { args: ['z-image', '--help'] })).toMatchObject({ output: 'usage: ambrel z-image' });
  // The exit code 1 is what the fake gives for a failed run, and the output ends up in the
  // message. Neither a help text nor info leads to a question.
  await expect(call('ambrel_cli', { args: ['info'] })).rejects.toThrow(
    'Ambrel CLI inspect failed (status=failed, exitCode=1): Oh',
  );
  expect(question()).toBeUndefined();
});

it('names the files of a card after it when the call does not', async () => {
  const { generate, services, vevaviId } = openGeneration(delivered);
  const draft = { sessionOrVevaviId: vevaviId, requestedKind: 'image' as const, initial: { title: 'The harbour' } };
  const targetNodeId = services.vevaviNodeCreations.addDraft(draft);
  // No title comes with the call, so the file takes the name of the card. Without a card the title
  // of the call is used, as in the first test.
  expect(await generate({ ...order, targetNodeId })).toMatchObject({
    nodeId: targetNodeId,
    projectFiles: [{ projectRelativePath: 'Vevavies/Untitled canvas/The harbour.png' }],
  });
});
