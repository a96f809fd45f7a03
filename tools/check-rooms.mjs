#!/usr/bin/env node
// Fails on an import that runs against the map of the rooms in room-rules.mjs.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, normalize } from 'node:path/posix';
import { exceptions, foldersAbove, innerFolders, rooms } from './room-rules.mjs';

/** What only tests use may import every room, as they may; nothing else may import it. */
const isForTests = (path) =>
  /-(?:fixture|crash-process)\.[jt]s$|\/testing\/|^platform\/(?:temporary-folder|free-port)\.[jt]s$/.test(path);

/**
 * Yields the sources whose imports are checked. Tests and their helpers are left out here, so they
 * may import what they like.
 */
function* sourceFiles(folder) {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`;
    if (entry.isDirectory()) yield* sourceFiles(path);
    else if (/\.tsx?$/.test(entry.name) && !/\.test\.tsx?$/.test(entry.name) && !isForTests(path)) yield path;
  }
}

/** The longest room name that the path lies in; `undefined` for files that stand beside the rooms. */
function roomOf(top, path) {
  const inside = path.slice(top.length + 1);
  // One room may lie within another, so the longest name comes first: between `a` and `a/b`, the
  // path `a/b/c.ts` belongs to `a/b`.
  return Object.keys(rooms[top] ?? {})
    .filter((room) => inside.startsWith(`${room}/`))
    .sort((left, right) => right.length - left.length)[0];
}

/**
 * Permission passes on: if a may import b and b may import c, a may import c too. The recursion
 * shares `seen`, so rooms that import each other don't keep it going forever.
 */
function reachable(top, room, seen = new Set()) {
  for (const next of rooms[top][room].imports) {
    if (seen.has(next)) continue;
    seen.add(next);
    reachable(top, next, seen);
  }
  return seen;
}

/**
 * Gives the place of the file's inner folder in the order of its room, or -1 if the room has no
 * order or doesn't list that folder.
 */
function innerOrder(top, room, path) {
  const order = innerFolders[room];
  if (!order) return -1;
  return order.indexOf(path.slice(`${top}/${room}/`.length).split('/')[0]);
}

/**
 * Gives the reason why an import is refused, or `undefined` if it is allowed. Both paths count
 * from the project root.
 */
function refusal(from, to) {
  if (isForTests(to)) return `${to} is for tests`;
  const [fromTop] = from.split('/');
  const [toTop] = to.split('/');
  if (fromTop !== toTop) {
    return foldersAbove[fromTop].includes(toTop) ? undefined : `${fromTop}/ may not import ${toTop}/`;
  }
  const fromRoom = roomOf(fromTop, from);
  const toRoom = roomOf(toTop, to);
  // The entries at the root of a folder may import every room, but no room may import them.
  if (!fromRoom) return undefined;
  if (!toRoom) return fromTop === 'platform' ? undefined : `${fromRoom} may not import ${to}, which belongs to no room`;
  if (fromRoom === toRoom) {
    const [own, other] = [innerOrder(fromTop, fromRoom, from), innerOrder(toTop, toRoom, to)];
    // Imports run from later folders to earlier ones: place 1 may import place 0, but not the
    // reverse. A file without a place is free to import any folder of its room.
    return own >= 0 && other > own ? `${from} may not import the later folder of ${to}` : undefined;
  }
  if (!reachable(fromTop, fromRoom).has(toRoom)) return `${fromRoom} may not import ${toRoom}`;
  if (fromTop === 'runtime' && toRoom.startsWith('modules/') && /\/sqlite-[^/]+$/.test(to) && fromRoom !== 'store') {
    return `only store may import ${to}`;
  }
  return undefined;
}

const refusals = Object.entries(rooms).flatMap(([top, inside]) =>
  Object.entries(inside)
    .filter(([, { purpose }]) => !purpose)
    .map(([room]) => `${top}/${room} has no purpose in room-rules.mjs`),
);
for (const top of Object.keys(foldersAbove)) {
  let files = [];
  try {
    files = [...sourceFiles(top)];
  } catch (error) {
    // A folder that doesn't exist counts as empty; other errors end the check.
    if (error.code !== 'ENOENT') throw error;
  }
  for (const file of files) {
    const text = readFileSync(file, 'utf8');
    for (const [, path] of text.matchAll(/(?:from|import|import\()\s*'(\.[^']+)'/g)) {
      // From `host/a/c.ts`, `../b/d.js` becomes `host/b/d.js`. Dots still leading after that point
      // outside the project.
      const to = normalize(join(dirname(file), path));
      if (exceptions[file]?.test(to) || !/\.js$/.test(to)) continue;
      const reason = to.startsWith('..') ? 'leaves the project' : refusal(file, to);
      if (reason) refusals.push(`${file}: ${reason}`);
    }
  }
}

// A file that breaks the same rule in several imports is named once.
for (const line of new Set(refusals)) console.error(line);
if (refusals.length) process.exit(1);
