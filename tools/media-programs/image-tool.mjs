// The picture program of the agent's shell: what libvips does better than a film program, in one line each.
import { existsSync } from 'node:fs';
import sharp from 'sharp';

/**
 * The values in brackets repeat the defaults in `settings` of `convert`, so a changed default has
 * to be changed here too.
 */
const help = `Usage: image-tool info <picture>
       image-tool <picture> <new picture> [steps in their order]
       image-tool merge <original> <changed picture> <mask> <new picture>

merge takes the changed picture where the mask is black; all else stays the original, to the pixel in a png.
The ending of the new name decides its format: png, jpg, webp, avif, tiff or gif.

  --crop <width>x<height>+<left>+<top>   cut out a part
  --resize <width>x<height>              either may be left out, as in 800x
  --fit inside|contain|cover|fill        how a picture of another shape is resized (inside)
  --trim                                 cut off a border of one colour
  --pad <pixels>                         a border in the colour of --background
  --rotate <degrees>  --flip  --flop     turn; mirror top to bottom; mirror left to right
  --grayscale  --blur <sigma>  --sharpen
  --background <colour>                  for what is empty, such as "#ffffff" (transparent)
  --quality <1-100>                      for jpg, webp and avif (85)
`;

/**
 * The first word is either a command or the source picture. A picture whose name is just `info` or
 * `merge` therefore has to be given with a path, such as `./merge`.
 */
const [first, second, ...rest] = process.argv.slice(2);
// No words at all or `--help` is a question and ends with 0. A single other word, as in
// `image-tool a.png`, is an incomplete call: it gets the same text, but ends with 2.
if (!first || first === '--help' || !second) {
  console.log(help);
  process.exit(first === '--help' || !first ? 0 : 2);
}
// Refusals of our own and failures of the library both arrive in the one `catch` below, so the
// functions themselves need no handling of errors.
try {
  if (first === 'info') await describe(second);
  else if (first === 'merge') await merge([second, ...rest]);
  else await convert(first, second, rest);
} catch (error) {
  // The pictures that the command was to read: one for `info`, up to three for `merge`, without
  // the new name. Any other first word is not a key of this object, so the source picture itself
  // is taken.
  const sources = { info: [second], merge: [second, ...rest.slice(0, 2)] }[first] ?? [first];
  const unreadable = [];
  // Looked at one after another, so the order of the words decides which of several damaged
  // pictures is named.
  for (const path of sources) if (await isUnreadable(path)) unreadable.push(path);
  // A damaged source explains the failure better than the library's message. When the sources can
  // be read, the error's own message stands, and this is how the texts of `refuse` reach the user.
  console.error(`image-tool: ${unreadable[0] ? `${unreadable[0]} is damaged, or no picture` : error.message}`);
  process.exit(1);
}

/** Asked only after a failure, whose words are those of a library. */
async function isUnreadable(path) {
  // A missing file is not called damaged; the message of the first failure stays.
  if (!existsSync(path)) return false;
  // `stats` has to decode the pixels. `metadata` would be content with a good header, which a file
  // that was cut off still has.
  return sharp(path)
    .stats()
    .then(
      () => false,
      () => true,
    );
}

/**
 * Prints the facts as stored in the file: width and height are those before any EXIF orientation
 * is applied, unlike in `sizeOf`.
 */
async function describe(path) {
  const { format, width, height, space, channels, depth, density, hasAlpha, hasProfile, orientation, pages, size } =
    await sharp(path).metadata();
  // Names the facts one by one, because the metadata can also hold whole buffers, such as EXIF or
  // a colour profile. `JSON.stringify` leaves out what is undefined, such as `pages` where there
  // are none.
  const facts = {
    format,
    width,
    height,
    space,
    channels,
    depth,
    density,
    hasAlpha,
    hasProfile,
    orientation,
    pages,
    size,
  };
  console.log(JSON.stringify(facts, null, 2));
}

/**
 * Lays the changed picture over the original, with the mask turned into its transparency. Each
 * input is first brought to the upright size of the original, so that one pixel of each belongs to
 * one pixel of the others.
 */
async function merge([original, changed, mask, target, ...others]) {
  // Too few words leave `target` undefined, too many end up in `others`; both are refused before a
  // file is read.
  if (!target || others.length > 0) refuse('merge needs the original, the changed picture, the mask and the new name');
  requireFormat(target);
  const { width, height } = await sizeOf(sharp(original).autoOrient());
  // `fill` stretches without regard to the shape, so the result has exactly this size. Anything
  // else would leave bars or cut off an edge, and the raw buffers below would no longer fit their
  // stated width and height.
  const scaled = (picture) => picture.autoOrient().resize(width, height, { fit: 'fill' });
  // Raw bytes carry no header, so sharp has to be told their layout. One channel fits the mask and
  // its weight; the colours below replace it with three.
  const raw = { width, height, channels: 1 };
  // Transparent parts of the mask become white and so count as "keep the original". `negate` then
  // turns black into 255 and white into 0, which makes the buffer say how much of the changed
  // picture is wanted.
  const black = await scaled(sharp(mask).flatten({ background: '#ffffff' }))
    .toColourspace('b-w')
    .negate()
    .raw()
    .toBuffer();
  // Soft to the inside alone: half of a blurred edge lies outside, and falls to nothing here.
  const weight = await sharp(black, { raw })
    .blur(Math.max(0.5, Math.min(width, height) / 250))
    .linear(2, -255)
    .toColourspace('b-w')
    .raw()
    .toBuffer();
  // Exactly three bytes for each pixel, whatever the changed picture was, because the next step
  // reads this buffer as three channels.
  const colours = await scaled(sharp(changed)).removeAlpha().toColourspace('srgb').raw().toBuffer();
  // The weight becomes the alpha channel. Its stretch is 2 * v - 255: a blurred 255 stays 255, 191
  // becomes 127, and from 127 downwards it is cut to 0, so the outer half of an edge is fully
  // transparent. PNG carries the patch to the next step without loss.
  const patch = await sharp(colours, { raw: { ...raw, channels: 3 } })
    .joinChannel(weight, { raw })
    .png()
    .toBuffer();
  // Where the patch has alpha 0 the original pixel stays. It is turned upright here as well, since
  // `width` and `height` were measured that way.
  const { size } = await sharp(original)
    .autoOrient()
    .composite([{ input: patch }])
    .toFile(target);
  console.log(`${target}: ${width} x ${height}, ${size} bytes`);
}

/**
 * Called before any picture is opened, so a wrong ending costs no work. Upper and lower case are
 * both taken: `a.PNG` passes, `a.xyz` does not.
 */
function requireFormat(target) {
  if (/\.(png|jpe?g|webp|avif|tiff?|gif)$/i.test(target)) return;
  refuse(`${target} must end in .png, .jpg, .webp, .avif, .tiff or .gif`);
}

/**
 * Runs the steps one by one over the source and encodes the last result by the ending of the new
 * name.
 */
async function convert(source, target, words) {
  requireFormat(target);
  // Shared with the steps: `readSteps` writes into this object and the steps read it when they
  // run. An option such as `--fit` therefore holds for the whole call, even for a `--resize` that
  // stands before it, and the last of several wins.
  const settings = { fit: 'inside', background: '#00000000', quality: 85 };
  // Reads the words to their end first, so an unknown option is refused before the source is
  // opened.
  const steps = readSteps(words, settings);
  // The frames of an animation are read only for a target that gets them, gif or webp; for the
  // others the first one is taken. `autoOrient` turns the picture upright, so that crops count
  // from the corner that a viewer sees.
  let picture = sharp(source, { animated: /\.(gif|webp)$/i.test(target) }).autoOrient();
  // Each step works on the result of the last one; libvips would put them into an order of its own.
  let extent = steps.length > 0 ? await sizeOf(picture) : undefined;
  // Every step is carried out to finished pixels before the next one begins, and takes the picture
  // and its present size. With no steps, the source goes straight to the encoder.
  for (const step of steps) {
    // `uchar` brings each result to 8 bits a channel, whatever depth the source had. `info` tells
    // the real size after the step, which a trim or a slanted rotation does not let one know
    // beforehand.
    const { data, info } = await step(picture, extent).raw({ depth: 'uchar' }).toBuffer({ resolveWithObject: true });
    const { width, height, channels, pageHeight } = info;
    // Frames lie below one another in a single buffer: ten frames of 200 lines have a `height` of
    // 2000 and a `pageHeight` of 200. Without `pageHeight` the next step would take them for one
    // tall picture.
    picture = sharp(data, { raw: { width, height, channels, ...(pageHeight && { pageHeight }) } });
    // The height of one frame, because crops are checked against what is seen, not against the
    // stack.
    extent = { width, height: pageHeight ?? height };
  }
  // JPEG has no transparency, so empty places need a colour. This comes after the steps, since
  // `--pad` and `--rotate` can add empty places themselves.
  if (/\.jpe?g$/i.test(target)) picture = picture.flatten({ background: opaque(settings.background) });
  // `--quality` is passed on for these formats alone. png, tiff and gif are chosen by `toFile`
  // from the ending, with the library's settings.
  if (/\.(jpe?g|webp|avif)$/i.test(target)) {
    picture = picture.toFormat(target.split('.').at(-1).toLowerCase(), { quality: settings.quality });
  }
  const { width, height, size } = await picture.toFile(target);
  console.log(`${target}: ${width} x ${height}, ${size} bytes`);
}

/**
 * The size after turning upright: a photo stored as 300x200 with a quarter turn in its EXIF counts
 * as 200x300. Metadata describes the input and not the operations waiting on it, so this serves
 * for a freshly opened picture, and `convert` takes later sizes from `info`.
 */
async function sizeOf(picture) {
  const { autoOrient, pageHeight } = await picture.metadata();
  return { width: autoOrient.width, height: pageHeight ?? autoOrient.height };
}

/**
 * Turns the words into functions that are run later, in the same order. Options that only set
 * something add no function, but change `settings`.
 */
function readSteps(words, settings) {
  const steps = [];
  // A copy, because reading takes the words off the front.
  const queue = [...words];
  // Takes the next word whatever it looks like: in `--crop --flip` the value is `--flip`, which
  // the pattern of `--crop` then refuses. `refuse` throws, so the caller gets a word or nothing.
  const value = (option) => queue.shift() ?? refuse(`${option} needs a value`);
  // Signs and fractions are allowed, as in `-90` or `0.5`; `5px` gives NaN and is refused, and so
  // is `Infinity`.
  const number = (option) => {
    const text = value(option);
    return Number.isFinite(Number(text)) ? Number(text) : refuse(`${option} needs a number, not ${text}`);
  };
  while (queue.length > 0) {
    const option = queue.shift();
    switch (option) {
      case '--crop': {
        // Whole numbers without a sign, all four required. `slice(1)` below drops the full match:
        // `9x9+295+0` becomes 9, 9, 295 and 0.
        const match = /^(\d+)x(\d+)\+(\d+)\+(\d+)$/.exec(value(option)) ?? refuse('--crop needs 400x300+100+50');
        const [width, height, left, top] = match.slice(1).map(Number);
        // The limits can be checked only when the step runs, since earlier steps may have changed
        // the size. A part that ends exactly at the edge is allowed: with a width of 300, left 200
        // and width 100 pass.
        steps.push((picture, size) => {
          if (left + width > size.width || top + height > size.height) {
            refuse(`--crop reaches beyond the picture, which is ${size.width}x${size.height}`);
          }
          return picture.extract({ left, top, width, height });
        });
        break;
      }
      case '--resize': {
        const match = /^(\d*)x(\d*)$/.exec(value(option)) ?? refuse('--resize needs 800x600, 800x or x600');
        // An empty side becomes 0 and then undefined, by which sharp works it out from the shape:
        // `50x` makes 50x50 of a 200x200 picture.
        const [width, height] = match.slice(1).map((text) => Number(text) || undefined);
        // `settings` is read inside the function, so a `--fit` or `--background` later in the line
        // has been read by the time this runs.
        steps.push((picture) => picture.resize({ width, height, fit: settings.fit, background: settings.background }));
        break;
      }
      case '--fit':
        settings.fit = value(option);
        break;
      case '--trim':
        steps.push((picture) => picture.trim());
        break;
      // The same width on all four sides, so 50x50 with `--pad 5` becomes 60x60.
      case '--pad': {
        const width = number(option);
        steps.push((picture) =>
          picture.extend({ top: width, bottom: width, left: width, right: width, background: settings.background }),
        );
        break;
      }
      // A quarter turn swaps the sides, 300x200 to 200x300. Other angles need a larger picture,
      // whose empty corners take the background.
      case '--rotate': {
        const degrees = number(option);
        steps.push((picture) => picture.rotate(degrees, { background: settings.background }));
        break;
      }
      case '--flip':
      case '--flop':
      case '--grayscale':
      case '--sharpen': {
        // The option without its dashes is the name of the sharp method. Only the four cases above
        // come here, so no other word from the command line can choose a method.
        const method = option.slice(2);
        steps.push((picture) => picture[method]());
        break;
      }
      case '--blur': {
        const sigma = number(option);
        steps.push((picture) => picture.blur(sigma));
        break;
      }
      case '--background':
        settings.background = value(option);
        break;
      case '--quality':
        settings.quality = number(option);
        break;
      default:
        // Also reached by a word without dashes, such as a value too many after an option.
        refuse(`${option} is unknown; image-tool --help lists what there is`);
    }
  }
  return steps;
}

/**
 * The default background is transparent and would give a JPEG no colour of its own, so white takes
 * its place. The texts are compared as they are, and a colour that the user chose passes
 * unchanged.
 */
function opaque(background) {
  return background === '#00000000' ? '#ffffff' : background;
}

/**
 * A function, because `throw` is a statement and could not stand after `??` or in a conditional
 * expression. The `catch` at the top puts the program's name before the reason.
 */
function refuse(reason) {
  throw new Error(reason);
}
