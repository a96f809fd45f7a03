import { copyFileSync, existsSync, linkSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { externalLibraries } from './external-libraries.ts';
import { carriedNode, projectRoot } from './machine.mjs';

/** Gives the files a second place, which keeps them when they are replaced at the first. */
export function linkTree(source, target) {
  if (statSync(source).isDirectory()) {
    for (const name of readdirSync(source)) linkTree(join(source, name), join(target, name));
    return;
  }
  mkdirSync(dirname(target), { recursive: true });
  try {
    linkSync(source, target);
  } catch {
    copyFileSync(source, target); // another disk, or one without links
  }
}

/** The libraries outside the bundles with all that they need, and the Node.js that runs them. */
export function linkLibraries(folder) {
  const linked = new Set();
  const link = (name) => {
    const library = join(projectRoot, 'node_modules', name);
    if (linked.has(name) || !existsSync(library)) return; // optional ones are there for some systems only
    linked.add(name);
    linkTree(library, join(folder, 'node_modules', name));
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(join(library, 'package.json'), 'utf8'));
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) link(needed);
  };
  externalLibraries.forEach(link);
  const node = carriedNode();
  if (node) linkTree(node, node.replace(projectRoot, folder));
}
