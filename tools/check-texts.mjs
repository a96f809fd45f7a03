#!/usr/bin/env node
// Fails on a text of the pages that none of them shows.
import { readdirSync, readFileSync } from 'node:fs';

const definition = /^ {2}'([\w.-]+)':/gm;
const texts = [];
let code = '';
for (const folder of ['renderer', 'shared']) {
  for (const path of readdirSync(folder, { recursive: true })) {
    if (!/\.tsx?$/.test(path) || /\.test\.|testing\//.test(path)) continue;
    const source = readFileSync(`${folder}/${path}`, 'utf8');
    if (!path.endsWith('-messages.ts')) code += source;
    else for (const [, key] of source.matchAll(definition)) texts.push({ key, path: `${folder}/${path}` });
  }
}

const named = new Set(Array.from(code.matchAll(/['"]([\w.-]+)['"]/g), ([, key]) => key));
/** Keys with a part that is known only when they are used, such as `material.kind.${kind}`. */
const composed = Array.from(code.matchAll(/`(\w[\w.-]*\.(?:[\w.-]|\$\{[^{}`]*\})*)`/g), ([, key]) => {
  const pattern = key.replaceAll('.', '\\.').replace(/\$\{[^}]*\}/g, '[\\w-]+');
  return new RegExp(`^${pattern}$`);
});
/** What is added to another key, as in `${key}.title`. */
const endings = new Set(Array.from(code.matchAll(/`\$\{[^{}`]*\}(\.[\w.]+)`/g), ([, ending]) => ending));

const isShown = (key) =>
  named.has(key) ||
  composed.some((pattern) => pattern.test(key)) ||
  [...endings].some((ending) => key.endsWith(ending) && isShown(key.slice(0, -ending.length)));

const unused = texts.filter(({ key }) => !isShown(key));
for (const { key, path } of unused) console.error(`${path}: nothing shows '${key}'`);
if (unused.length > 0) process.exit(1);
