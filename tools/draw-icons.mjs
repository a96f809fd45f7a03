#!/usr/bin/env node
// Draws the application's icons into assets/, from the mark that its pages show. Run it when the mark has changed.
import { writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';

const path = (name) => fileURLToPath(new URL(`../${name}`, import.meta.url));
const draw = (size) =>
  sharp(path('renderer/app/ui/mark.svg'), { density: (72 * size) / 32 })
    .resize(size)
    .png();

/** The dock of macOS expects room around the shape. */
async function dockIcon() {
  const margin = { top: 100, bottom: 100, left: 100, right: 100, background: 'transparent' };
  return draw(824).extend(margin).toBuffer();
}

/** Windows takes the picture that fits best; since Vista they may be PNG. */
async function windowsIcon() {
  const sizes = [16, 24, 32, 48, 64, 128, 256];
  const pictures = await Promise.all(sizes.map((size) => draw(size).toBuffer()));
  const head = Buffer.alloc(6 + 16 * sizes.length);
  head.writeUInt16LE(1, 2); // an icon, not a cursor
  head.writeUInt16LE(sizes.length, 4);
  let offset = head.length;
  for (const [index, picture] of pictures.entries()) {
    const entry = 6 + 16 * index;
    head.writeUInt8(sizes[index] % 256, entry); // 0 stands for 256
    head.writeUInt8(sizes[index] % 256, entry + 1);
    head.writeUInt16LE(1, entry + 4);
    head.writeUInt16LE(32, entry + 6);
    head.writeUInt32LE(picture.length, entry + 8);
    head.writeUInt32LE(offset, entry + 12);
    offset += picture.length;
  }
  return Buffer.concat([head, ...pictures]);
}

writeFileSync(path('assets/ambrel-logo-icon.png'), await dockIcon());
writeFileSync(path('assets/ambrel-desktop.ico'), await windowsIcon());
