#!/usr/bin/env node
// Fails on a comment that can't be read alone, because its first word leads back to the name below it.
import { readdirSync, readFileSync } from 'node:fs';

const folders = ['bench', 'host', 'journeys', 'packages', 'platform', 'renderer', 'runtime', 'shared', 'tools'];
const withoutSubject =
  /\/\*\*[\s*]+(?!For tests)(?:Also|And|As|At|But|By|For|From|In|Into|It|Its|Of|On|Or|So|That|The same|Their|These|They|This|Those|To|Under|With|Without)\b/g;

let isRefused = false;
for (const folder of folders) {
  for (const path of readdirSync(folder, { recursive: true })) {
    if (!/\.(?:tsx?|mjs)$/.test(path)) continue;
    const text = readFileSync(`${folder}/${path}`, 'utf8');
    for (const { 0: start, index } of text.matchAll(withoutSubject)) {
      const line = text.slice(0, index + start.length).split('\n').length;
      console.error(
        `${folder}/${path}:${line}: let the comment begin with what it tells of, not with "${start.match(/\w.*$/)[0]}"`,
      );
      isRefused = true;
    }
  }
}
if (isRefused) process.exit(1);
