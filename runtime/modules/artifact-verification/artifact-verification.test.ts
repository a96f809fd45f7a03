/*
 * Puts generated files through the verification service and its ledger, with a database and folder
 * opened for each case. An item is written to disk, checked by measurement and, where its policy
 * asks for it, shown to a browser or a vision model; the result is stored as a record and summed
 * up in a gate. Delivery is then tested by handing that gate back to the ledger together with the
 * items. Many cases verify the same item twice, because a stored outcome must be reused and not
 * worked out, or paid for, again.
 */
import { readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it, vi } from 'vitest';
import type { ScriptedAnswer } from '../../../packages/local-services/index.js';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { HtmlRenderResult } from '../../../shared/contracts/runtime-messages.js';
import { openTestGateway } from '../../gateway/gateway-fixture.js';
import { tovinGatewayDestination } from '../../infrastructure/network/ambrel-market-routing.js';
import { openAgentExecution } from '../../testing/agent-execution-fixture.js';
import type { ArtifactVerificationGate, MultimodalResult } from './artifact-verification.js';
import { ArtifactVerificationLedger } from './artifact-verification-ledger.js';
import { artifactVerificationPolicies } from './artifact-verification-policies.js';
import {
  type ArtifactReviewers,
  ArtifactVerificationService,
  type VerifyArtifactsInput,
} from './artifact-verification-service.js';
import { blankPage, shownPage } from './html-render-fixture.js';
import { TovinImageVerifier } from './tovin-image-verifier.js';

/**
 * Noise keeps the compressed pixels long. A PNG ends with a 12-byte IEND chunk, preceded by the
 * 4-byte checksum of the pixel data, so cutting off 40 bytes, as a case below does, also removes
 * 24 bytes of the pixels themselves.
 */
const png = await sharp({ create: { width: 30, height: 20, channels: 3, background: 'red', noise: gaussian() } })
  .png()
  .toBuffer();

function gaussian() {
  return { type: 'gaussian' as const, mean: 128, sigma: 30 };
}

/** A tool call that has made files. */
function openVerification(reviewers: ArtifactReviewers = {}) {
  // The run and the tool call are begun first, because every record is filed under the ids of its
  // session, run and call.
  const agent = openAgentExecution();
  const agentRunId = agent.startRun();
  const call = { toolCallId: 'call', toolName: 'tool', kind: 'read', input: {} } as const;
  const agentToolCallId = agent.toolCalls.beginAgentToolCall(agentRunId, call).step.id;
  const folder = temporaryFolder();
  const ledger = new ArtifactVerificationLedger({ database: agent.database, now: () => agent.timestamp });
  const owner = { sessionId: agent.sessionId, agentRunId, agentToolCallId };
  // With no reviewers given, the service has neither a model nor a browser to turn to, which
  // several cases below depend on.
  const service = new ArtifactVerificationService({ ledger, ...reviewers });
  const requirement = { capability: 'image.transform', provider: 'local', goal: 'Smaller' };
  return {
    ledger,
    owner,
    requirement,
    // The id, and with it the path, comes from the kind and the first six digits of the content's
    // hash, so the same content gives the same item again. The members of `change` are spread last
    // and may contradict the file on disk, such as a width of 31 for a picture 30 wide.
    item(kind: ArtifactItem['kind'], content: Buffer | string, change: Partial<ArtifactItem> = {}): ArtifactItem {
      const id = `item-${kind}-${sha256Hex(content).slice(0, 6)}`;
      const localPath = join(folder, id);
      writeFileSync(localPath, content);
      const size = Buffer.byteLength(content);
      return { id, name: id, kind, localPath, size, contentHash: sha256Hex(content), ...change };
    },
    verify: (...items: ArtifactItem[]) => service.verifyArtifacts({ ...owner, items, requirement }),
    // The options are spread last, so a requirement among them replaces the usual one.
    verifyAs: (item: ArtifactItem, options: Partial<VerifyArtifactsInput>) =>
      service.verifyArtifacts({ ...owner, items: [item], requirement, ...options }),
    // Goes past the service straight to the ledger, so that a test can take a record through its
    // states one step at a time.
    candidate: (item: ArtifactItem, policy = artifactVerificationPolicies.image) =>
      ledger.createCandidate({ ...owner, item, policy, requirement }).id,
    // Reads the table itself, since a rejected call returns no gate from which a record could be
    // found. `pluck` gives bare values, such as `['failed']`.
    statuses: () => agent.database.prepare('SELECT status FROM artifact_verifications').pluck().all(),
    check: (items: ArtifactItem[], gate: ArtifactVerificationGate) => ({ ...owner, items, gate }),
  };
}

/**
 * Builds an MP4 box: a big-endian length that counts its own four bytes and the four of the type,
 * then type and content. `box('mdat', 'data')` is 12 bytes long and says 12. Content has to be
 * ASCII, since its characters are counted as bytes.
 */
const box = (type: string, content = '') => {
  const header = Buffer.alloc(4);
  header.writeUInt32BE(8 + content.length);
  return Buffer.concat([header, Buffer.from(type + content)]);
};
/**
 * The `ftyp` box takes 16 bytes and each further one 12, so `mp4('moov', 'mdat')` has 40 bytes.
 * Without its last byte, `mdat` starts at 28 and claims to end at 40 in a file of 39.
 */
const mp4 = (...types: string[]) => Buffer.concat([box('ftyp', 'isom0000'), ...types.map((type) => box(type, 'data'))]);
/**
 * The same policy heads each page, so the cases differ by their bodies alone.
 */
const page = (body: string) => `<meta http-equiv="Content-Security-Policy" content="default-src 'none'">${body}`;

describe('a generated file', () => {
  it.each<[ArtifactItem['kind'], Buffer | string, object]>([
    ['video', mp4('moov', 'mdat'), { format: 'mp4', topLevelBoxes: ['ftyp', 'moov', 'mdat'] }],
    ['audio', 'ID3 and sound', { format: 'mp3' }],
    ['html', page('<img src="data:image/png;base64,AA">'), { embeddedDataUrlCount: 1 }],
    ['file', 'anything', { regularFile: true }],
  ])('that is a sound %s is verified, once', async (kind, content, evidence) => {
    // No reviewer is passed in, so these kinds reach `verified` by measurement alone.
    const { item, verify, ledger, check } = openVerification();
    const sound = item(kind, content);
    const gate = await verify(sound);
    expect(gate).toMatchObject({ status: 'verified', notices: [] });
    expect(ledger.require(gate.verificationIds[0]!).deterministicEvidence).toMatchObject(evidence);
    // Empties the file. A second reading would find content that no longer fits the hash, so an
    // equal gate shows that the answer came from the record.
    truncateSync(sound.localPath!);
    expect(await verify(sound)).toEqual(gate);
    expect(ledger.assertDeliveryPassed(check([sound], gate))).toEqual(new Map([[sound.id, gate.verificationIds[0]]]));
  });

  // Each row gives the content, what the item claims beyond it, and a part of the expected
  // message. The row with a width of 31 holds an intact picture: there the claim alone is wrong.
  it.each<[string, ArtifactItem['kind'], Buffer | string, Partial<ArtifactItem>, string]>([
    ['cut short', 'image', png.subarray(0, png.length - 40), {}, 'read error'],
    ['of another size', 'image', png, { width: 31 }, 'Image width does not match the candidate record'],
    ['without its pictures', 'video', mp4('moov'), {}, 'lacks the required ftyp, moov, or mdat'],
    ['cut short', 'video', mp4('moov', 'mdat').subarray(0, -1), {}, 'box mdat has invalid boundaries'],
    ['something else', 'video', 'RIFF', {}, 'not a supported MP4, QuickTime, or WebM'],
    ['something else', 'audio', 'OggS', {}, 'not a supported WAV'],
    ['dangerous', 'html', page('<script>1</script>'), {}, 'disallowed script'],
    ['unfinished', 'html', page('{{asset:cat}}'), {}, 'unresolved Asset references'],
  ])('that is %s is no %s, and never delivered', async (_case, kind, content, change, message) => {
    const { item, verify, ledger, check } = openVerification();
    const damaged = item(kind, content, change);
    await expect(verify(damaged)).rejects.toMatchObject({
      name: 'ArtifactVerificationError',
      status: 'failed',
      message: expect.stringContaining(message),
    });
    // The first call throws, but a repeated one resolves to an unverified gate taken from the
    // stored failure. A caller therefore can't take the lack of an error for success.
    const gate = await verify(damaged);
    expect(gate.status).toBe('unverified');
    // Even the lenient check refuses here: it lets an unverified file through if its measurements
    // passed, and these did not.
    expect(() => ledger.assertDeliveryReady(check([damaged], gate))).toThrow('deterministic integrity verification');
  });

  it('is an image that nobody has looked at: delivered as unverified', async () => {
    const { item, verify, ledger, check } = openVerification();
    const image = item('image', png, { width: 30, height: 20 });
    const gate = await verify(image);
    expect(gate).toMatchObject({ status: 'unverified', notices: [{ code: 'multimodal_unavailable' }] });
    // The two checks differ here. `assertDeliveryReady` accepts an intact image without a verdict,
    // while `assertDeliveryPassed` insists on one.
    expect(ledger.assertDeliveryReady(check([image], gate)).get(image.id)).toBe(gate.verificationIds[0]);
    expect(() => ledger.assertDeliveryPassed(check([image], gate))).toThrow('has not passed');
    // The gate travels through the caller, so the ledger compares its status with the record and
    // does not take its word.
    const pretended = { ...gate, status: 'verified' as const };
    expect(() => ledger.assertDeliveryReady(check([image], pretended))).toThrow('does not match the persisted record');
    // The item keeps its id but has another hash, so a receipt holds for the exact content and not
    // for the name.
    const other = { ...image, contentHash: sha256Hex('other') };
    expect(() => ledger.assertDeliveryReady(check([other], gate))).toThrow('lacks a matching Verification Receipt');
    // Two items stand against one verification id. The ids are matched to the items one by one, so
    // the numbers have to agree.
    expect(() => ledger.assertDeliveryReady(check([image, image], gate))).toThrow('counts do not match');
  });

  it('must be the one that it is said to be', async () => {
    const { item, verify } = openVerification();
    const file = item('file', 'cat');
    // Both words have three bytes, so the size still fits and the hash alone can tell them apart.
    writeFileSync(file.localPath!, 'cow');
    await expect(verify(file)).rejects.toThrow('content hash does not match');
    // The mismatch was not stored as a final failure: once the right bytes are back, the same item
    // passes.
    writeFileSync(file.localPath!, 'cat');
    expect((await verify(file)).status).toBe('verified');
    await expect(verify()).rejects.toThrow('No Artifacts are pending verification');
    // A gate names a single policy, so files that fall under different ones can't share a call.
    await expect(verify(file, item('audio', 'ID3'))).rejects.toThrow('must not mix Artifact policies');
  });
});

describe('the verdict of a model', () => {
  // The score of 0.72 is the lowest shown to pass; the row with 0.71 ends in `needs_review`,
  // although its verdict is still `pass`.
  const result = (change: Partial<MultimodalResult>): MultimodalResult => ({
    verdict: 'pass',
    score: 0.72,
    summary: 'As asked',
    checks: [],
    issues: [],
    previewHash: sha256Hex('preview'),
    provider: 'tovin',
    model: 'vision',
    ...change,
  });

  it.each<[Partial<MultimodalResult>, string, string | undefined]>([
    [{}, 'passed', undefined],
    [{ score: 0.71 }, 'needs_review', 'multimodal_needs_review'],
    [{ verdict: 'fail' }, 'failed', 'multimodal_fail'],
  ])('%j makes the image %s', (change, status, errorCode) => {
    const { item, ledger, candidate } = openVerification();
    const id = candidate(item('image', png));
    // The candidate is still `pending`. A model may be asked only after the measurements have
    // passed and moved the record to `verifier_pending`.
    expect(() => ledger.beginMultimodal(id, 'tovin', 'vision')).toThrow('cannot start');
    expect(ledger.recordDeterministic(id, {}, { passed: true }).status).toBe('verifier_pending');
    ledger.beginMultimodal(id, 'tovin', 'vision');
    // An answer from a model other than the one begun with is refused without closing the record,
    // so the right answer can still be recorded on the next line.
    expect(() => ledger.recordMultimodal(id, result({ model: 'other' }))).toThrow('identity does not match');
    const recorded = ledger.recordMultimodal(id, result(change));
    expect([recorded.status, recorded.errorCode]).toEqual([status, errorCode]);
    // A final status stays as it is. The late call does not throw either, but returns the record
    // with its earlier outcome.
    expect(ledger.markNeedsReview(id, 'late', 'Too late').status).toBe(status);
  });

  it('is not asked for again after a crash, since it may have been paid for', () => {
    const { item, ledger, candidate } = openVerification();
    const id = candidate(item('image', png));
    ledger.recordDeterministic(id, {}, { passed: true });
    ledger.beginMultimodal(id, 'tovin', 'vision');
    // Stands for the next start after a crash. The question had begun and no answer was recorded,
    // so the record is closed as `needs_review` and not put back in the queue.
    ledger.recoverInterrupted();
    expect(ledger.require(id)).toMatchObject({ status: 'needs_review', errorCode: 'verifier_interrupted' });
    // The same content for the same call and requirement finds the existing record, so no fresh
    // candidate can lead to a second question.
    expect(candidate(item('image', png))).toBe(id);
  });
});

describe('a page that is to be published', () => {
  // This capability brings in the browser policy. Under `image.transform`, the page in the first
  // table was verified without any renderer.
  const toPublish = { capability: 'document.html.publish', provider: 'local', goal: 'Report' };

  function openPage(renderHtml: (page: object) => Promise<HtmlRenderResult>) {
    const { item, verifyAs, ledger, statuses } = openVerification({ htmlRenderer: { renderHtml } });
    const html = item('html', page('<p>Report'));
    return { html, ledger, statuses, verify: () => verifyAs(html, { requirement: toPublish }) };
  }

  it('is shown to a browser, once', async () => {
    const render = vi.fn(async () => shownPage);
    const { html, ledger, verify } = openPage(render);
    const gate = await verify();
    expect(await verify()).toEqual(gate);
    expect(gate).toMatchObject({ status: 'verified', policyId: 'ambrel.artifact.html-browser-rendered' });
    const [verificationId] = gate.verificationIds;
    const bytes = readFileSync(html.localPath!);
    // Two calls to `verify` led to one rendering. The renderer receives the bytes of the file with
    // their hash, and `undefined` stands where an abort signal would go.
    expect(render).toHaveBeenCalledExactlyOnceWith(
      { verificationId, contentHash: html.contentHash, html: bytes },
      undefined,
    );
    // The record keeps the size of the screenshot in place of its bytes, next to everything else
    // the browser reported.
    const { screenshot, ...kept } = shownPage;
    const browserRender = { ...kept, screenshotBytes: screenshot.length, visuallyNonBlank: true };
    expect(ledger.require(verificationId!).deterministicEvidence).toMatchObject({ selfContained: true, browserRender });
  });

  const incomplete = 'HTML did not produce a complete, visible page';
  // Each row changes `shownPage` in one respect, except for the blank page, which differs in its
  // picture and the hash of it. The good page is 1441 wide in a viewport of 1440, so one point too
  // many is tolerated and 1442 is not. A count out of range and a wrong hash are caught before
  // completeness is judged, hence their own messages.
  it.each<[string, Partial<HtmlRenderResult>, string]>([
    ['shows nothing', blankPage, incomplete],
    ['asks for something from outside', { blockedRequestCount: 1 }, incomplete],
    ['is too wide', { documentWidth: 1442 }, incomplete],
    ['lacks a picture', { incompleteImageCount: 1 }, incomplete],
    ['has too many parts to count', { elementCount: 10_001 }, 'HTML browser rendering element count is invalid'],
    ['was seen by somebody else', { screenshotHash: sha256Hex('other') }, 'Receipt identity is invalid'],
  ])('is refused for good when it %s', async (_case, change, message) => {
    const { verify, statuses } = openPage(async () => ({ ...shownPage, ...change }));
    await expect(verify()).rejects.toMatchObject({
      name: 'ArtifactVerificationError',
      message: expect.stringContaining(message),
    });
    // The browser did its work and the page fell short, so the failure is final.
    expect(statuses()).toEqual(['failed']);
  });

  it('may be shown again when the browser has failed, or was missing', async () => {
    // Only the first call rejects. Its plain `Error` says nothing about the page, so the record
    // stays `pending` and the second call can succeed.
    const render = vi
      .fn(async () => shownPage)
      .mockRejectedValueOnce(new Error('HTML browser rendering was cancelled'));
    const { verify, statuses } = openPage(render);
    await expect(verify()).rejects.toThrow('was cancelled');
    expect(statuses()).toEqual(['pending']);
    expect((await verify()).status).toBe('verified');

    const { item, verifyAs, statuses: others } = openVerification();
    const html = item('html', page('<p>Report'));
    await expect(verifyAs(html, { requirement: toPublish })).rejects.toThrow('No controlled HTML browser rendering');
    expect(others()).toEqual(['pending']);
  });
});

describe('an image that a model may look at', () => {
  const policyVersion = 'ambrel.external-data-use.v1';
  const approval = {
    approvalId: 'yes',
    provider: 'tovin',
    model: 'gemini-3.5-flash',
    destination: tovinGatewayDestination,
    policyVersion,
  };
  // The empty `checks` are replaced in `answerOf`; the cases below vary the score and the verdict.
  const verdict = { verdict: 'pass', score: 0.9, summary: 'A boat', checks: [], issues: [] };

  async function openJudgement(currentModel = () => approval.model) {
    const { services, authTokenClient } = await openTestGateway();
    // The verifier is the real one and talks to the test gateway, so the requests can be counted
    // and read afterwards.
    const multimodalVerifier = new TovinImageVerifier({ credentials: authTokenClient, currentModel });
    const { item, verifyAs, ledger } = openVerification({ multimodalVerifier });
    const image = item('image', png, { width: 30, height: 20 });
    return {
      services,
      // The approval is a default for a missing argument only: `judge()` has it, while `judge({})`
      // runs without any.
      async judge(options: Partial<VerifyArtifactsInput> = { externalMultimodalApproval: approval }) {
        const gate = await verifyAs(image, options);
        return { gate, record: ledger.require(gate.verificationIds[0]!) };
      },
      questions: async () => (await services.requests('chat')).map(({ body }) => body),
    };
  }

  it('gets its verdict once, and keeps what the model has seen', async () => {
    const { judge, questions } = await openJudgement();
    const { gate, record } = await judge();
    expect(gate).toMatchObject({ status: 'verified', notices: [] });
    // `toMatchObject` also compares the length of arrays, so the single entry expected below
    // proves that this second call sent nothing.
    expect(await judge()).toEqual({ gate, record });
    const asked = await questions();
    expect(asked).toMatchObject([
      {
        model: approval.model,
        response_format: { json_schema: { name: 'artifact_visual_verification' } },
        messages: [{ role: 'system' }, { content: [{ text: expect.stringContaining('"goal":"Smaller"') }, {}] }],
      },
    ]);
    // Takes the JPEG out of the request as sent. The stored hash must be that of this preview, not
    // of the PNG on disk.
    const [, address] = JSON.stringify(asked).match(/data:image\/jpeg;base64,([^"]+)/)!;
    expect(record).toMatchObject({
      verifierProvider: 'tovin',
      verifierModel: approval.model,
      multimodalEvidence: { verdict: 'pass', previewHash: sha256Hex(Buffer.from(address!, 'base64')) },
      usage: { total_tokens: expect.any(Number) },
    });
  });

  it.each<[string, Partial<VerifyArtifactsInput>]>([
    ['nobody has allowed it', {}],
    ['another model was allowed', { externalMultimodalApproval: { ...approval, model: 'other' } }],
    ['another place was allowed', { externalMultimodalApproval: { ...approval, destination: 'elsewhere' } }],
  ])('stays on this machine when %s', async (_case, options) => {
    const { judge, questions } = await openJudgement();
    const { gate, record } = await judge(options);
    expect(gate.notices).toMatchObject([{ message: 'External semantic verification was not run' }]);
    expect(record).toMatchObject({ status: 'needs_review', errorCode: 'external_multimodal_not_approved' });
    // This call does carry the approval, yet still asks nothing: `needs_review` is final, so a
    // later permission does not reopen the record.
    await judge();
    expect(await questions()).toEqual([]);
  });

  it.each<[string, Omit<ScriptedAnswer, 'service'>, object]>([
    ['too low a score', answerOf({ ...verdict, score: 0.71 }), { errorCode: 'multimodal_needs_review' }],
    ['no', answerOf({ ...verdict, verdict: 'fail' }), { status: 'failed', errorMessage: 'A boat' }],
    ['an impossible score', answerOf({ ...verdict, score: 1.2 }), { errorMessage: expect.stringMatching(/score/) }],
    ['no verdict', { chat: { parts: [{ text: 'Nice' }] } }, { errorMessage: expect.stringMatching(/no structured/) }],
    ['a failure', { status: 500, body: 'Sorry' }, { errorMessage: expect.stringMatching(/500/) }],
  ])('is not asked about again after %s', async (_case, answer, outcome) => {
    const { judge, services, questions } = await openJudgement();
    await services.script({ service: 'chat', ...answer });
    const { gate, record } = await judge();
    expect(gate.status).toBe('unverified');
    // The outcome is spread last, so the row with the verdict `fail` replaces `needs_review` by
    // `failed`.
    expect(record).toMatchObject({ status: 'needs_review', ...outcome });
    expect((await judge()).record).toEqual(record);
    // The second `judge` found a closed record. This holds even for status 500, where the cost of
    // the question is unknown.
    expect(await questions()).toHaveLength(1);
  });

  it('is asked about once more where the sign-in was refused, since that has cost nothing', async () => {
    const { judge, services, questions } = await openJudgement();
    // One refusal is scripted, so the repeated request within the same `judge` call gets the
    // gateway's usual answer and passes. That makes two requests.
    await services.script({ service: 'chat', status: 401, body: 'Expired' });
    expect((await judge()).record.status).toBe('passed');
    expect(await questions()).toHaveLength(2);
  });

  it('is shown to the model that was allowed, although the catalog names another by now', async () => {
    // The first two readings give the allowed model and later ones `newer`, as if the catalog
    // changed between the check of the approval and the request.
    const models = [approval.model, approval.model, 'newer'];
    const { judge, questions } = await openJudgement(() => models.shift() ?? 'newer');
    expect((await judge()).record).toMatchObject({ status: 'passed', verifierModel: approval.model });
    expect(await questions()).toMatchObject([{ model: approval.model }]);
  });

  // A function declaration, so that the table above can call it before this line is reached.
  // `checks` comes last and overrides the empty list in `verdict`.
  function answerOf(value: object): Omit<ScriptedAnswer, 'service'> {
    const checks = [{ criterion: 'Boat', passed: true, evidence: 'It floats' }];
    return { chat: { parts: [{ text: JSON.stringify({ ...value, checks }) }] } };
  }
});
