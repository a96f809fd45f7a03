// Makes PNG files smaller without loss where the program of this name is not installed, and takes its usual arguments.
import { readFileSync, writeFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { crc32, deflateSync, inflateSync } from 'node:zlib';

/**
 * The eight bytes with which a PNG file begins: `readChunks` demands them, `optimize` writes them
 * back.
 */
const signature = Buffer.from('89504e470d0a1a0a', 'hex');
/** What changes how the picture looks; `safe` keeps it. */
const visible = new Set([
  'IHDR',
  'PLTE',
  'IDAT',
  'IEND',
  'tRNS',
  'gAMA',
  'cHRM',
  'sRGB',
  'iCCP',
  'sBIT',
  'bKGD',
  'pHYs',
  'acTL',
  'fcTL',
  'fdAT',
  'cICP',
]);
/**
 * For `--strip all`: what decoding takes, including the chunks of animations. Beyond what `safe`
 * removes, the hints about colours and pixel size go as well, so a picture may be shown in
 * slightly different colours although its pixel values are the same.
 */
const needed = new Set(['IHDR', 'PLTE', 'IDAT', 'IEND', 'tRNS', 'acTL', 'fcTL', 'fdAT']);

const usage = 'Usage: oxipng [-o 0-6|max] [--strip safe|all|none] [--out <file>] [-q] <PNG files>';
/**
 * Has to stand below `usage`: `readWords` is called at once and prints that constant when a word
 * is wrong.
 */
const { values, positionals } = readWords();
// Help and version were asked for and end with 0. A call without any file gets the same usage
// text, but ends with 2.
if (values.help || values.version || positionals.length === 0) {
  console.log(values.version ? 'oxipng, as Ambrel brings it' : usage);
  process.exit(values.help || values.version ? 0 : 2);
}
// Each file stands for itself: a failure is reported and sets the exit code to 1, and the next
// file still gets its turn.
for (const path of positionals) {
  try {
    const before = readFileSync(path);
    const after = optimize(before, values.strip ?? 'none');
    // The result never grows. If 900 bytes would become 950, the file stays as it is, with the
    // chunks that `--strip` would have removed.
    const best = after.length < before.length ? after : before;
    // In place, a file is written only when it got smaller. With `--out` it is written in any
    // case, since the caller expects a file there, if need be a plain copy.
    if (best === after || values.out) writeFileSync(values.out ?? path, best);
    if (!values.quiet) console.log(`${values.out ?? path}: ${before.length} -> ${best.length} bytes`);
  } catch (error) {
    console.error(`oxipng: ${path}: ${error.message}`);
    // `exitCode` and not `exit`, which would leave the remaining files undone.
    process.exitCode = 1;
  }
}

function readWords() {
  try {
    // `parseArgs` is strict by default and throws at unknown options and missing values, which the
    // `catch` turns into one line and the usage.
    return parseArgs({
      allowPositionals: true,
      options: {
        opt: { type: 'string', short: 'o' },
        strip: { type: 'string' },
        out: { type: 'string' },
        quiet: { type: 'boolean', short: 'q' },
        help: { type: 'boolean', short: 'h' },
        version: { type: 'boolean', short: 'V' },
        // This program needs no more than one thread, and leaves pictures as interlaced as they are.
        threads: { type: 'string', short: 't' },
        interlace: { type: 'string', short: 'i' },
      },
    });
  } catch (error) {
    // Node.js adds advice after the first sentence; the split keeps only what comes before it,
    // such as "Unknown option '--bend'".
    console.error(`oxipng: ${error.message.split('. ')[0]}\n${usage}`);
    process.exit(2);
  }
}

/**
 * Compresses the same picture in several ways, keeps the shortest and puts the file together again
 * around it. The other chunks are copied as they are, or left out as `strip` says.
 */
function optimize(file, strip) {
  const chunks = readChunks(file);
  const header = chunks.find(({ type }) => type === 'IHDR')?.data;
  if (!header) throw new Error('not a PNG file');
  // The IDAT chunks are pieces of one compressed stream, cut at any place, so they must be joined
  // before they can be unpacked.
  const pixels = inflateSync(Buffer.concat(chunks.filter(({ type }) => type === 'IDAT').map(({ data }) => data)));
  // Byte 12 of the header tells whether the picture is interlaced. If so, its passes have lines of
  // different lengths, which `filterAnew` does not handle, and the bytes are only compressed
  // again. The lines as they came always take part, as their old filters may be the best.
  const candidates = [pixels, ...(header[12] === 0 ? filterAnew(pixels, header) : [])];
  // Which filters compress best is hard to foresee, so each candidate is really compressed. At
  // equal length the earlier one stays.
  const compressed = candidates
    .map((data) => deflateSync(data, { level: 9, memLevel: 9 }))
    .reduce((best, next) => (next.length < best.length ? next : best));
  // Looks up the test for a chunk type by the value of `--strip`. Any other word finds nothing and
  // is refused before the file is put together.
  const kept = { none: () => true, safe: (type) => visible.has(type), all: (type) => needed.has(type) }[strip];
  if (!kept) throw new Error(`--strip ${strip} is unknown`);
  // The new data goes to the place of the first IDAT chunk and the other IDAT chunks fall away.
  // The rest keeps its order, which matters in a PNG: a palette, for one, must come before the
  // pixels.
  const first = chunks.findIndex(({ type }) => type === 'IDAT');
  return Buffer.concat([
    signature,
    ...chunks.flatMap(({ type, data }, index) => {
      // `writeChunk` gives a list of buffers and an empty list means nothing; `flatMap` joins both
      // kinds into one list.
      if (type === 'IDAT') return index === first ? writeChunk(type, compressed) : [];
      return kept(type) ? writeChunk(type, data) : [];
    }),
  ]);
}

/**
 * Splits the file into types and data. The data are views into `file`, not copies, so nobody may
 * write into them.
 */
function readChunks(file) {
  if (!file.subarray(0, 8).equals(signature)) throw new Error('not a PNG file');
  const chunks = [];
  for (let at = 8; at < file.length; ) {
    const length = file.readUInt32BE(at);
    chunks.push({ type: file.toString('latin1', at + 4, at + 8), data: file.subarray(at + 8, at + 8 + length) });
    // Besides its data a chunk has 4 bytes of length, 4 of type and 4 of checksum. The header with
    // 13 bytes of data begins at 8, so the next chunk begins at 8 + 13 + 12 = 33.
    at += length + 12;
  }
  return chunks;
}

/**
 * Gives the four parts of a chunk in the order of the file; `optimize` joins them.
 */
function writeChunk(type, data) {
  const [length, sum, name] = [Buffer.alloc(4), Buffer.alloc(4), Buffer.from(type, 'latin1')];
  length.writeUInt32BE(data.length);
  // The checksum covers the type and then the data, so that of the name is the starting value for
  // the data. The length before them counts the data alone.
  sum.writeUInt32BE(crc32(data, crc32(name)));
  return [length, name, data, sum];
}

/** The picture with one filter for all lines, and with the one that seems best for each. */
function filterAnew(pixels, header) {
  const [width, height, depth] = [header.readUInt32BE(0), header.readUInt32BE(4), header[8]];
  // Samples for each pixel by the colour type of the header: grey, RGB, palette index, grey with
  // alpha, RGBA.
  const channels = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 }[header[9]];
  // How many bytes back the same sample of the pixel to the left lies: 3 for RGB with 8 bits.
  // Where several pixels share a byte, PNG takes the byte before, hence at least 1.
  const step = Math.max(1, (channels * depth) >> 3);
  // Lines are filled up to whole bytes: 10 pixels of 1 bit take 2 bytes.
  const length = Math.ceil((width * channels * depth) / 8);
  const lines = [];
  // PNG counts the line above the first one as zeros.
  let above = Buffer.alloc(length);
  for (let row = 0; row < height; row += 1) {
    // Each stored line has one byte in front that names its filter, hence `length + 1`.
    const start = row * (length + 1);
    // A copy, because the next line writes into it, while `pixels` is still needed unchanged as a
    // candidate.
    const line = Buffer.from(pixels.subarray(start + 1, start + 1 + length));
    // Undoes the filter from left to right, since `predict` reads bytes of this line that are
    // already restored. A Buffer keeps the lowest 8 bits, as PNG demands: 200 + 100 is stored as
    // 44.
    for (let at = 0; at < length; at += 1) line[at] += predict(pixels[start], line, above, at, step);
    lines.push(line);
    above = line;
  }
  // `filtered[filter][row]` is each line in all five filters. For the first row `lines[-1]` is
  // undefined, and `filterLine` puts zeros in its place.
  const filtered = [0, 1, 2, 3, 4].map((filter) =>
    lines.map((line, row) => filterLine(filter, line, lines[row - 1], step)),
  );
  // Chooses for each line the filter with the smallest weight, and the lower number when two are
  // equal. This is an estimate, so the result only competes with the others in `optimize`.
  const best = lines.map((_, row) =>
    filtered.map((all) => all[row]).reduce((chosen, next) => (weight(next) < weight(chosen) ? next : chosen)),
  );
  return [filtered[0], filtered[2], filtered[4], best].map((all) => Buffer.concat(all));
}

/**
 * The reverse of the restoring above. The extra byte in front holds the filter's number, by which
 * a reader knows how to undo it.
 */
function filterLine(filter, line, above = Buffer.alloc(line.length), step) {
  const result = Buffer.alloc(line.length + 1);
  result[0] = filter;
  // Differences below zero wrap around: 10 - 20 is stored as 246, and 246 + 20 gives 10 again.
  for (let at = 0; at < line.length; at += 1) result[at + 1] = line[at] - predict(filter, line, above, at, step);
  return result;
}

/**
 * The value that PNG's filters expect for a byte. Restoring and filtering share it, and it reads
 * only the line above and bytes further left, which are known in both directions. A change here
 * that departs from the standard would spoil the picture.
 */
function predict(filter, line, above, at, step) {
  const left = at < step ? 0 : line[at - step];
  const up = above[at];
  if (filter === 0) return 0;
  if (filter === 1) return left;
  if (filter === 2) return up;
  // Rounded down, as the standard has it; the sum may go beyond 255, since these are plain numbers
  // here.
  if (filter === 3) return (left + up) >> 1;
  const corner = at < step ? 0 : above[at - step];
  // The Paeth filter: left + up - corner is an estimate, and these are its distances from left, up
  // and corner. With left 50, up 60 and corner 40 the estimate is 70 and the distances are 20, 10
  // and 30, so `up` is taken.
  const [a, b, c] = [Math.abs(up - corner), Math.abs(left - corner), Math.abs(left + up - 2 * corner)];
  // The order settles equal distances, left before up before corner. PNG lays it down, and a
  // decoder follows the same one.
  if (a <= b && a <= c) return left;
  return b <= c ? up : corner;
}

/** Small differences, in either direction, compress well. */
function weight(line) {
  let sum = 0;
  // Starts at 1 to pass over the filter's number. From 128 on, a byte stands for a difference
  // below zero: 246 is -10 and counts as 10.
  for (let at = 1; at < line.length; at += 1) sum += line[at] < 128 ? line[at] : 256 - line[at];
  return sum;
}
