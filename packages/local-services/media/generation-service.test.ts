/*
 * Runs the generation services for real and talks to them over HTTP as a client would: upload
 * files, place an order, look at the run until it is finished, then download the results through
 * the local media network. The tests check pictures by size, bytes or average colours. Some close
 * the services and open new ones on the same folder, to see what survives a restart. The last test
 * puts a small HTTP server in the place of an image model and checks what it is asked.
 */
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import sharp, { type Sharp } from 'sharp';
import { describe, expect, it, onTestFinished } from 'vitest';
import { createLocalCertificate } from '../http/local-certificate.js';
import { localMediaNetwork } from '../index.js';
import { openServices, type SignedInServices } from '../testing/open-services.js';
import { runFfmpeg } from './run-ffmpeg.js';

/**
 * A body makes the request a POST, and bytes go out as they are instead of as JSON. The
 * authorization is taken from the opened services at each call, so a test can replace it in
 * between. Refusals do not throw; the caller reads them from the result.
 */
async function call(
  { services, authorization }: SignedInServices,
  path: string,
  body?: object,
  type = body instanceof Uint8Array ? 'application/octet-stream' : 'application/json',
) {
  const response = await fetch(`${services.addresses.openApiBaseUrl}/agent/${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { authorization, 'content-type': type },
    body: body instanceof Uint8Array ? Buffer.from(body) : JSON.stringify(body),
  });
  // The answer is spread last, so a member named `status` in it would replace the HTTP status.
  return { status: response.status, ...(await response.json()) };
}

const order = (name: string, params: object) => ({
  agent: { name, version: 'v1.0' },
  input: { taskName: 'T' },
  params,
});

/** The finished run, after a first look that finds it at work. */
async function generate(open: SignedInServices, name: string, params: object) {
  const { meta } = await call(open, 'runs', order(name, params));
  const first = await call(open, `runs/${meta.executionId}`);
  // A run is expected to be at work at the first look and finished at the second. There is no
  // waiting in between, so an additional look before this one would break the check.
  expect(first.data.executions).toEqual([{ status: 'running', result: [] }]);
  return (await call(open, `runs/${meta.executionId}`)).data;
}

/**
 * Results carry addresses on the media host. This network sends them to the running services,
 * where a plain fetch would try to reach that host itself.
 */
const networkOf = ({ services }: SignedInServices) => localMediaNetwork(async () => services.addresses.openApiBaseUrl);
/**
 * Does not check the status, so that tests can also look at partial and refused downloads.
 */
const download = async (open: SignedInServices, url: string, headers = {}) => {
  const response = await networkOf(open).fetch(url, { headers });
  return { response, bytes: Buffer.from(await response.arrayBuffer()) };
};

describe('generation', () => {
  it('makes pictures in the wanted shape and charges for them once', async () => {
    const open = await openServices();
    const params = { textDescription: 'A <lighthouse> & the sea', aspectRatio: '16:9', batchCount: 2 };
    const run = await generate(open, 'z-image', params);
    // Two pictures cost 20, so one costs 10, and the balance before was 1,000. The run has been
    // looked at twice by now, which must not charge it twice.
    expect(run).toMatchObject({ executions: [{ status: 'success' }], powerConsumption: 20, powerBalanceAmount: 980 });
    const [one, two] = await Promise.all(
      run.executions[0].result.map(({ image }: { image: string }) => download(open, image)),
    );
    expect(await sharp(one.bytes).metadata()).toMatchObject({ format: 'jpeg', width: 1024, height: 576 });
    const again = await generate(open, 'z-image', params);
    const third = await download(open, again.executions[0].result[0].image);
    // Pictures of one order differ because later ones get their number added to the words, such as
    // "(2)". The second order must count on from the first: starting again at 1 would make its
    // first picture equal to the first one here.
    expect([one.bytes.equals(two.bytes), third.bytes.equals(one.bytes), third.bytes.equals(two.bytes)]).toEqual([
      false,
      false,
      false,
    ]);
    // The media host gets its fixed public address without a DNS lookup.
    expect(await networkOf(open).resolveHost('media.ambrel.example')).toEqual(['203.0.113.10']);
  });

  it('makes again what earlier services have taken and not delivered', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'ambrel-orders-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    // Both services get the same identity, and with it the same folder. That is how the second can
    // find the order and the upload of the first.
    const identity = { folder, ...createLocalCertificate() };
    const first = await openServices({ identity });
    const source = sharp({ create: { width: 300, height: 200, channels: 3, background: 'red' } });
    const { data } = await call(first, 'files', new Uint8Array(await source.png().toBuffer()));
    // Sent without the helper, which has no way to add an idempotency key.
    const ordered = await fetch(`${first.services.addresses.openApiBaseUrl}/agent/runs`, {
      method: 'POST',
      headers: { authorization: first.authorization, 'content-type': 'application/json', 'idempotency-key': 'key-1' },
      body: JSON.stringify(order('removebg', { image: [data.url] })),
    });
    const { meta } = await ordered.json();
    // Closed before anybody has looked at the run, so the order is accepted but its result was not
    // handed out.
    await first.services.close();
    const next = await openServices({ identity });
    // The key has to lead to the same run as before the restart, not to a new one.
    expect((await call(next, 'runs/by-key/key-1')).meta).toEqual(meta);
    expect((await call(next, `runs/${meta.executionId}`)).data.executions).toMatchObject([{ status: 'running' }]);
    const { executions } = (await call(next, `runs/${meta.executionId}`)).data;
    expect(executions).toMatchObject([{ status: 'success' }]);
    const { bytes } = await download(next, executions[0].result[0].image);
    // The source of 300 x 200 is enlarged until its longer side has 1,024 pixels: 200 * 1024 / 300
    // is 683 when rounded.
    expect(await sharp(bytes).metadata()).toMatchObject({ width: 1024, height: 683 });
  });

  it('works on an uploaded picture', async () => {
    const open = await openServices();
    const source = sharp({ create: { width: 300, height: 200, channels: 3, background: 'red' } });
    const { data } = await call(open, 'files', new Uint8Array(await source.png().toBuffer()));
    const run = await generate(open, 'qwen-image-edit', { textDescription: 'Colder', image: [data.url] });
    const { bytes } = await download(open, run.executions[0].result[0].image);
    const { width, height } = await sharp(bytes).metadata();
    // The shape of the source stays 3:2. Rounding to whole pixels gives 1024 / 683 = 1.499, which
    // is within the tolerance.
    expect(width / height).toBeCloseTo(1.5);
    const { r, g, b } = (await sharp(bytes).stats()).dominant;
    // The source is pure red, so green and blue can only outweigh it if the colours were really
    // changed.
    expect(g + b).toBeGreaterThan(r);
  });

  it('makes three different pictures of one order, whatever that begins with', async () => {
    const open = await openServices();
    const upload = async (background: string) => {
      const picture = sharp({ create: { width: 60, height: 40, channels: 3, background } });
      return (await call(open, 'files', new Uint8Array(await picture.png().toBuffer()))).data.url;
    };
    const [cat] = (await generate(open, 'z-image', { textDescription: 'a cat' })).executions[0].result;
    const [photo, mask] = [await upload('#a05030'), await upload('black')];
    const underMask = 'Make it night\nApply this edit only within the black mask area: the second picture.';
    // Each case is a prompt followed by the pictures it works on. The first repeats the very words
    // its source was drawn from, the last adds a mask as second picture.
    for (const [textDescription, ...image] of [
      ['a cat', cat.image],
      ['a cat, please', cat.image],
      ['Make it night', cat.image],
      ['Make it night', photo],
      [underMask, photo, mask],
    ]) {
      const { executions } = await generate(open, 'qwen-image-edit', { textDescription, image, batchCount: 3 });
      const urls: string[] = executions[0].result.map(({ image }: { image: string }) => image);
      const files = await Promise.all(urls.map(async (url) => (await download(open, url)).bytes.toString('base64')));
      // Equal files fall together in the set, so 3 means that all differ. Prompt and number of
      // pictures are compared only to show in a failure which case it was.
      expect([textDescription, image.length, new Set(files).size]).toEqual([textDescription, image.length, 3]);
    }
  });

  it('cuts the subject of a picture out, expands a picture, and films what was cut out', async () => {
    const open = await openServices();
    // A video result has no image of its own, so its poster is looked at: the still picture from
    // which the film is made.
    const make = async (name: string, params: object) => {
      const [made] = (await generate(open, name, params)).executions[0].result;
      return {
        url: made.image ?? made.poster,
        picture: sharp((await download(open, made.image ?? made.poster)).bytes),
      };
    };
    // Averages a patch of 20 x 20 pixels and rounds each channel to steps of 51, from 0 for none
    // to 5 for full. Small losses from compression disappear that way. The patch is written to a
    // buffer first, because sharp takes statistics from the input and ignores pending steps such
    // as the extract.
    const corner = async ({ picture }: { picture: Sharp }, left = 5) => {
      const area = await picture.clone().extract({ left, top: 5, width: 20, height: 20 }).toBuffer();
      const { channels } = await sharp(area).stats();
      return channels.map(({ mean }) => Math.round(mean / 51));
    };
    const boat = await make('z-image', { textDescription: 'A boat on a lake at night', aspectRatio: '3:4' });
    const cut = await make('removebg', { image: [boat.url], 'mask-type': 'autoSubjectSegment', 'bg-hex': '#ffffff' });
    // No channel of the night sky may reach 5, otherwise a white corner after cutting out would
    // prove nothing.
    expect([await corner(boat), await corner(cut)]).toEqual([expect.not.arrayContaining([5]), [5, 5, 5]]);
    expect(await corner(await make('removebg', { image: [boat.url], 'bg-hex': '#ff0000' }))).toEqual([5, 0, 0]);
    // The film has to start from the cut out picture as it is: a newly drawn landscape would bring
    // back a sky in the corner.
    expect(
      await corner(await make('kling', { image: [cut.url], textDescription: 'It drifts', duration: '1s' })),
    ).toEqual([5, 5, 5]);
    // Here the ordered shape differs from that of the source, 16:9 against 3:4, and the order
    // wins.
    const drift = { image: [boat.url], textDescription: 'It drifts', duration: '1s', aspectRatio: '16:9' };
    expect(await (await make('kling', drift)).picture.metadata()).toMatchObject({ width: 1_024, height: 576 });
    // A mask of the same size as the boat picture, 3:4 or 768 x 1024: black on the left half,
    // white on the right.
    const half = await sharp({ create: { width: 768, height: 1_024, channels: 3, background: 'white' } })
      .composite([
        { input: { create: { width: 384, height: 1_024, channels: 3, background: 'black' } }, left: 0, top: 0 },
      ])
      .png()
      .toBuffer();
    const { data: mask } = await call(open, 'files', new Uint8Array(half));
    const alongMask = { image: [boat.url], 'mask-type': 'custom', 'custom-mask': [mask.url], 'bg-hex': '#00ff00' };
    const masked = await make('removebg', alongMask);
    // Black marks what is replaced by the background, so the left corner turns green. The patch at
    // 700 lies under white and has to keep the colours of the boat picture.
    expect(await corner(masked)).toEqual([0, 5, 0]);
    expect(await corner(masked, 700)).toEqual(await corner(boat, 700));
    // With a source, a drawing tool changes that picture. It keeps the shape of the source unless
    // an aspect ratio is ordered.
    const changed = (options: object) => make('z-image', { image: [boat.url], textDescription: 'At noon', ...options });
    expect(await (await changed({})).picture.metadata()).toMatchObject({ width: 768, height: 1_024 });
    const flat = await changed({ aspectRatio: '16:9' });
    expect(await flat.picture.metadata()).toMatchObject({ width: 1_024, height: 576 });
    // The canvas grows from 768 x 1024 to 1200 x 1100. With 0 to fill on the left, the corner has
    // to keep the colours it had.
    const wide = await make('expandimage', { image: [boat.url], width: '1200', height: '1100', 'fill-left': '0' });
    expect(await wide.picture.metadata()).toMatchObject({ width: 1_200, height: 1_100 });
    expect(await corner(wide)).toEqual(await corner(boat));
  });

  it('knows its own pictures again when they come back without their description, also after a new start', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'ambrel-drawn-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const identity = { folder, ...createLocalCertificate() };
    const first = await openServices({ identity });
    const picture = async (open: SignedInServices, name: string, params: object) => {
      const { executions } = await generate(open, name, params);
      return (await download(open, executions[0].result[0].image)).bytes;
    };
    const draw = (textDescription: string) => picture(first, 'z-image', { textDescription, aspectRatio: '1:1' });
    const [boat, fox] = [await draw('A boat on a lake'), await draw('A red fox in the snow')];
    await first.services.close();
    // A crash in the middle of writing
    appendFileSync(join(folder, 'drawn-pictures.txt'), '%7B%22recipe%22%3A%5B%22A%2\n');
    // The line added above ends within a percent escape, so it cannot be decoded. The descriptions
    // written before it must still be found.
    const next = await openServices({ identity });
    // Shrinks a picture to 6 x 6 pixels and compares their raw values. This ignores metadata and
    // file format but still tells two landscapes apart.
    const look = async (bytes: Uint8Array) => [...(await sharp(bytes).resize(6, 6, { fit: 'fill' }).raw().toBuffer())];
    const change = async (textDescription: string) => {
      // Encoding the picture again drops its metadata, as sharp does by default. The services can
      // then recognise it only by comparing it with what they noted.
      const { data } = await call(next, 'files', new Uint8Array(await sharp(boat).jpeg({ quality: 95 }).toBuffer()));
      return look(await picture(next, 'qwen-image-edit', { textDescription, image: [data.url], aspectRatio: '1:1' }));
    };
    // The prompt is that of the other picture, so the change must give exactly the fox the first
    // services drew.
    expect(await change('A red fox in the snow')).toEqual(await look(fox));
    expect(await change('Add a bird in the sky')).not.toEqual(await look(boat));
    // Who sends a prompt once more wants another picture of it.
    expect(await change('A boat on a lake')).not.toEqual(await look(boat));
    // Refusals do not throw by themselves: this rejects because the helpers find no finished
    // picture to read. Any other error on that way would satisfy it too.
    await expect(change('Make it friendlier')).rejects.toThrow();
  });

  it('makes a video with sound, which can be read in parts', async () => {
    const open = await openServices();
    const run = await generate(open, 'kling', { textDescription: 'Waves', aspectRatio: '9:16', duration: '1s' });
    const [{ video, poster }] = run.executions[0].result;
    // 9:16 puts the 1,024 pixels on the height.
    expect((await sharp((await download(open, poster)).bytes).metadata()).height).toBe(1024);
    const { bytes } = await download(open, video);
    // Leaves out the picture track and unpacks the sound. Uncompressed samples take much room,
    // 44,100 bytes a second for 16 bits at 22,050 Hz, so the limit shows that there is sound for
    // most of the second.
    const sound = await runFfmpeg({ 'video.mp4': bytes }, ['-i', 'video.mp4', '-vn'], 'sound.wav');
    expect(sound.length).toBeGreaterThan(30_000);
    // An MP4 file begins with four bytes of length and then the type "ftyp". Both ends of a range
    // count, so 4-7 are four bytes.
    const part = await download(open, video, { range: 'bytes=4-7' });
    expect([part.response.status, part.bytes.toString()]).toEqual([206, 'ftyp']);
    // A range that starts behind the end of the file cannot be answered in part.
    expect((await download(open, video, { range: 'bytes=99999999-' })).response.status).toBe(416);
  });

  it('works from the films and tunes of the user', async () => {
    const open = await openServices();
    const make = async (name: string, params: object) => (await generate(open, name, params)).executions[0].result[0];
    const { video, poster } = await make('kling', { textDescription: 'Waves', duration: '1s' });
    const { bytes } = await download(open, poster);
    // Nothing was said about the shape, and for videos that means 16:9.
    expect(await sharp(bytes).metadata()).toMatchObject({ width: 1_024, height: 576 });
    // This tool hands the film back under the same address instead of making a new one.
    expect(await make('ai-video-enhancer', { video: [video] })).toMatchObject({ status: 'success', video });
    // Two bytes are no playable tune, but they will do: audio is passed over when the order looks
    // for a picture to start from.
    const { data: tune } = await call(open, 'files', new Uint8Array([0, 1]), 'audio/mpeg');
    const next = { textDescription: 'At night', audio: [tune.url], video: [video], duration: '1s' };
    // The beginning of the given film serves as source, and the result must be a new film under
    // another address.
    expect(await make('seedance', next)).toMatchObject({
      status: 'success',
      video: expect.not.stringContaining(video),
    });
  });

  it('refuses what it cannot do with the code that clients know', async () => {
    const open = await openServices();
    const codeOf = async (path: string, body?: object) => {
      const { status, success, error } = await call(open, path, body);
      return [status, success, error.code];
    };
    expect(await codeOf('runs', { agent: {} })).toEqual([400, false, 'INVALID_ARGUMENT']);
    expect(await codeOf('runs/none')).toEqual([404, false, 'RESOURCE_NOT_FOUND']);
    // One less than a single picture costs.
    await open.services.setAccount({ powerBalanceAmount: 9 });
    expect(await codeOf('runs', order('z-image', {}))).toEqual([402, false, 'INSUFFICIENT_QUOTA']);
    // Comes last, because every later call would go out with this authorization and be refused.
    open.authorization = 'Bearer made-up';
    expect(await codeOf('info')).toEqual([401, false, 'UNAUTHORIZED']);
  });
});

it("has a model server of the user's own make and change the pictures", async () => {
  const asked: { path?: string; body: string }[] = [];
  // The server gives this same picture for every request, whatever it is asked.
  const drawing = await sharp({ create: { width: 1_536, height: 1_024, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
  const server = createServer(async (request, response) => {
    // Latin-1 turns each byte into one character, so the text fields of a form can be searched
    // even though it also contains a PNG.
    asked.push({ path: request.url, body: (await buffer(request)).toString('latin1') });
    response.end(JSON.stringify({ data: [{ b64_json: drawing.toString('base64') }] }));
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  // The slash at the end is deliberate: the paths checked below must not contain a double one.
  const open = await openServices({ forwardImagesTo: `http://127.0.0.1:${port}/v1/` });

  const drawn = await generate(open, 'z-image', { textDescription: 'A teal door', aspectRatio: '16:9' });
  const url = drawn.executions[0].result[0].image;
  // The server's picture of 1536 x 1024 was cut to the shape of the order.
  expect(await sharp((await download(open, url)).bytes).metadata()).toMatchObject({ width: 1_024, height: 576 });
  await generate(open, 'qwen-image-edit', { textDescription: 'Open it', image: [url] });

  // The orders run one after the other, so the first entry is the drawing and the second the
  // change.
  expect(asked.map(({ path }) => path)).toEqual(['/v1/images/generations', '/v1/images/edits']);
  // Newer servers refuse any further field.
  expect(JSON.parse(asked[0]!.body)).toEqual({ prompt: 'A teal door', n: 1, size: '1536x1024' });
  expect(asked[1]!.body).toContain('Open it');
});
