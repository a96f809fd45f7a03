/*
 * Publishes pages through project_file_publish in a project folder on disk and checks what others
 * would receive. Pictures, films and sounds go out inside the page as base64 data addresses, so
 * the tests take these from the published text, decode them and look at sizes, tags and content.
 * One photo, with a name in its Exif data and a turned orientation, is the shared input. The last
 * test covers a page that is refused, where the answer must name the problems and no card may
 * appear.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { runFfmpeg, runFfmpegForAll } from '../../../packages/local-services/media/run-ffmpeg.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createMaterialTools } from './material-tools.js';

const owner = 'Mei Lin';
/**
 * Orientation 6 shows the stored 2400 by 1200 pixels turned by a quarter, so upright the photo
 * measures 1200 by 2400. Brought down to a longest side of 1600, that is 800 by 1600, the size
 * expected below.
 */
const photo = await sharp({ create: { width: 2_400, height: 1_200, channels: 3, background: '#2468ac' } })
  .withExif({ IFD0: { Artist: owner } })
  .withMetadata({ orientation: 6 })
  .jpeg()
  .toBuffer();

function open() {
  const tools = openAgentTools(createMaterialTools);
  const write = (path: string, content: string | Buffer) => writeFileSync(join(tools.projectRoot, path), content);
  const publish = (projectRelativePath: string) => tools.call('project_file_publish', { projectRelativePath });
  const read = (path: string) => readFileSync(join(tools.projectRoot, path), 'utf8');
  // Both folders must exist before the first write, which creates none. The space in the second
  // name matters, since pages name it both as it is and as %20.
  for (const folder of ['pages', 'our pics']) mkdirSync(join(tools.projectRoot, folder));
  write('our pics/sea.jpg', photo);
  return { ...tools, write, publish, read };
}

/**
 * A text without matching addresses gives an empty list and the expectation inside then checks
 * nothing, so callers also check the count or the text around the pictures.
 */
const picturesIn = (page: string) =>
  Promise.all(
    [...page.matchAll(/data:image\/\w+;base64,([\w+/=]+)/g)].map(([, data]) => {
      const bytes = Buffer.from(data!, 'base64');
      expect(bytes.includes(owner)).toBe(false);
      return sharp(bytes).metadata();
    }),
  );

it('publishes a page with its pictures in it, which are small, upright and without what the phone has noted', async () => {
  const { write, publish, read, cards } = open();
  // Six places name the photo: url(), image-set(), an SVG image, src, srcset and a data address
  // without a subtype. The CSS content text, the alt text, the link and the "#a" reference look
  // similar but must come through unchanged.
  const html = `<!DOCTYPE html><html lang="en"><head><title>Sea &amp; sky</title>
<style>@media print { b { color: red } } header { background: url('../our%20pics/sea.jpg') }
b { background: image-set("../our%20pics/sea.jpg" type("image/jpeg")); content: "sea.jpg" }</style></head>
<body><svg xmlns="http://www.w3.org/2000/svg"><image xlink:href="../our pics/sea.jpg"/><use href="#a"/></svg>
<img src="our pics/sea.jpg" srcset="../icon.png 1x, ../our%20pics/sea.jpg 2x" alt="JavaScript: the &quot;sea&quot;">
<img src=data:image;base64,${photo.toString('base64')} width=50><a href="https://example.com/menu">Menu</a></body></html>`;
  write('pages/menu.html', html);
  const { projectFile } = await publish('pages/menu.html');
  expect(projectFile.projectRelativePath).toBe('Vevavies/Untitled canvas/menu.html');
  const page = read(projectFile.projectRelativePath);
  // The expectation is built from the source, so any further change shows up as a difference. The
  // content policy is copied from the result, which pins its presence and place but not its
  // wording. Of srcset one picture remains, without its 2x, and the absent icon.png causes no
  // refusal.
  expect(page.replace(/data:image\/jpeg;base64,[\w+/=]+/g, 'PICTURE')).toBe(
    html
      .replace(
        '<head>',
        `<head>${/<meta charset="utf-8"><meta http-equiv="Content-Security-Policy"[^>]+>/.exec(page)?.[0]}<meta name="viewport" content="width=device-width,initial-scale=1">`,
      )
      .replace("url('../our%20pics/sea.jpg')", 'url("PICTURE")')
      .replace('image-set("../our%20pics/sea.jpg"', 'image-set(url("PICTURE")')
      .replace('"../our pics/sea.jpg"', '"PICTURE"')
      .replace('"our pics/sea.jpg"', '"PICTURE"')
      .replace('"../icon.png 1x, ../our%20pics/sea.jpg 2x"', '"PICTURE"')
      .replace(/data:image;base64,[\w+/=]+/, 'PICTURE'),
  );
  const pictures = await picturesIn(page);
  expect(pictures.map(({ width, height }) => [width, height])).toEqual(Array(6).fill([800, 1_600]));

  // The agent goes on with its own, and what is published once more stays as it is.
  expect(read('pages/menu.html')).toBe(html);
  // The published copy needs no more changes, so selfContainedPage finds equal bytes and returns
  // the same path instead of delivering another copy.
  await publish(projectFile.projectRelativePath);
  expect([read(projectFile.projectRelativePath), cards().length]).toEqual([page, 1]);
});

it('puts the pictures into a page that has a card already', async () => {
  const { write, publish, read, cards, card } = open();
  // The leading slash stands for the project folder: readNamed looks below the folder of the page
  // first, then strips the slash and finds the photo.
  write('Vevavies/Untitled canvas/menu.html', '<img src="/our pics/sea.jpg">');
  const { nodeId, projectFile } = await publish('Vevavies/Untitled canvas/menu.html');
  expect(projectFile.projectRelativePath).toBe('Vevavies/Untitled canvas/menu.html');
  expect(await picturesIn(read(projectFile.projectRelativePath))).toMatchObject([{ width: 800 }]);
  expect(cards()).toHaveLength(1);
  expect(card(nodeId).data).toMatchObject({ title: 'menu.html' });
});

it('takes along films and drawings without what stands in them for their owner alone', async () => {
  const { write, publish, read } = open();
  const names = ['sea.mp4', 'sea.webm', 'sea.mp3', 'sea.wav', 'sea.flac', 'sea.ogg', 'sea.opus'];
  const input = ['-f', 'lavfi', '-i', 'testsrc=d=1:s=64x48', '-f', 'lavfi', '-i', 'sine=d=1'];
  // In ffmpeg, options apply to the output that follows them, so the title has to be repeated
  // before each name.
  const media = await runFfmpegForAll(
    {},
    [...input, ...names.flatMap((name) => ['-metadata', `title=${owner}`, '-id3v2_version', '3', name])],
    names,
  );
  for (const [index, name] of names.entries()) write(`pages/${name}`, media[index]!);
  const photoInDrawing = `<image href="data:image/jpeg;base64,${photo.toString('base64')}"/>`;
  write(
    'pages/sea.svg',
    `<svg inkscape:export-filename="/home/${owner}/sea.png"><metadata>${owner}</metadata><!-- ${owner} -->${photoInDrawing}</svg>`,
  );
  const shown = [...names, 'sea.svg'].map((name) => `<img src="${name}">`).join('');
  // A parsed page keeps the content of a template apart from its ordinary tree, so a comment in
  // there is a case of its own.
  write('pages/film.html', `<!-- ${owner} wants more for it -->${shown}<template><!-- ${owner} --></template>`);
  const { projectFile } = await publish('pages/film.html');
  expect(read(projectFile.projectRelativePath)).not.toContain(owner);
  const files = [...read(projectFile.projectRelativePath).matchAll(/data:([\w/+]+);base64,([\w+/=]+)/g)];
  const sent = files.map(([, , data]) => Buffer.from(data!, 'base64'));
  // The drawing stands last in the page, so what is left in sent has the order of names.
  const drawing = sent.pop()!.toString();
  expect(drawing.replace(/[\w+/=]{99,}/, 'PICTURE')).toBe('<svg><image href="data:image/jpeg;base64,PICTURE"/></svg>');
  await picturesIn(drawing);

  // The md5 output hashes decoded frames and samples rather than the file, so equal sums mean that
  // picture and sound are untouched. With -xerror a damaged file fails instead of giving a sum.
  const played = (name: string, bytes: Buffer) =>
    runFfmpeg({ [name]: bytes }, ['-xerror', '-err_detect', 'crccheck', '-i', name, '-f', 'md5'], 'sum').then(String);
  for (const [index, name] of names.entries()) {
    const [before, after] = [media[index]!, sent[index]!];
    // The true for the source shows that the format did store the title; without it, the false
    // after it would prove nothing.
    expect([name, before.includes(owner), after.includes(owner)]).toEqual([name, true, false]);
    expect(await played(name, after)).toBe(await played(name, before));
  }
});

it('says what others would not see, so that the agent can mend it', async () => {
  const { write, publish, cards } = open();
  write('notes.txt', 'secret');
  write(
    'pages/menu.html',
    `<link rel="stylesheet" href="a.css"><script src="a.js"></script><style>@import "https://a.example/b.css";</style>
<img src="pics/sea.jpg" onclick="go()"><img src="//a.example/b.png"><img src="../../secret.png"><img src="../notes.txt">
<img src="data:image/png;base64,${photo.subarray(0, 3_000).toString('base64')}"><a href=" javascript:go()">Go</a>
<meta http-equiv=Refresh content="0"><form></form>`,
  );
  // Turns the rejection into a value. Had the page been published, there would be no message to
  // split and the next statement would fail.
  const refusal: Error = await publish('pages/menu.html').catch((error) => error);
  expect(refusal.message.split('\n').map((line) => line.slice(0, 60))).toMatchInlineSnapshot(`
    [
      "The page was not published, because others would not see it ",
      "- <link>: write styles into <style>, where url() may name fo",
      "- <script>: pages run no scripts. Write what it does into th",
      "- onclick in <img>: pages run no scripts",
      "-  javascript:go(): pages run no scripts",
      "- <meta http-equiv="refresh">: pages stay where they are. Us",
      "- <form>: nobody would get what is written there. Name an ad",
      "- https://a.example/b.css: pages load nothing from elsewhere",
      "- pics/sea.jpg: the project has no such file. Name it by its",
      "- //a.example/b.png: pages load nothing from elsewhere. Save",
      "- ../../secret.png: the project has no such file. Name it by",
      "- ../notes.txt: this is no picture, film, sound or font that",
      "- A picture in the page is damaged, or no picture",
    ]
  `);
  expect(cards()).toEqual([]);
});
