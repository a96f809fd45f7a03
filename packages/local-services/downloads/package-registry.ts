/*
 * Serves packages as an npm registry does: a document for each package, the manifest of its latest
 * version, and its tarball. Publishing only records the files; packing happens at the first
 * request that needs the tarball or its hashes, and the result is kept. Only one version of each
 * package is held, so publishing replaces the one before.
 */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { create } from 'tar';
import type { ServiceRoute } from '../http/service-route.js';

export interface PublishedPackage {
  name: string;
  version: string;
  /** The files by path; a `package.json` with name and version is added when there is none. */
  files: Record<string, string | Uint8Array>;
}

/** The application's own packages, in the form that npm reads too. */
export class PackageRegistry {
  readonly #baseUrl: string;
  /**
   * Keyed by name without the version, so an entry must go whenever its package changes.
   */
  #tarballs = new Map<string, Promise<Buffer>>();
  #latest = new Map<string, PublishedPackage>();

  constructor(baseUrl: string) {
    this.#baseUrl = baseUrl;
    this.reset();
  }

  reset(): void {
    this.#tarballs.clear();
    this.#latest.clear();
    // `firstPackages` is a constant further down, so a registry can be constructed only once the
    // module has loaded.
    for (const first of firstPackages) this.publish(first);
  }

  /** Makes this the latest version, whatever its number. */
  publish(published: PublishedPackage): void {
    this.#latest.set(published.name, published);
    // Without this the new version would be served with the old version's tarball and hashes.
    this.#tarballs.delete(published.name);
  }

  routes(): ServiceRoute[] {
    const route = (path: string, answer: (published: PublishedPackage) => Promise<unknown>): ServiceRoute => ({
      service: 'registry',
      method: 'GET',
      path: `/registry/:package${path}`,
      answer: async ({ names }) => {
        // Looked up at each request, so a newly published version shows without building the
        // routes again.
        const published = this.#latest.get(names.package ?? '');
        return published ? { body: await answer(published) } : { status: 404, body: { error: 'not_found' } };
      },
    });
    return [
      route('/latest', (published) => this.#manifest(published)),
      route('/-/:file', (published) => this.#tarball(published)),
      route('', async (published) => ({
        name: published.name,
        'dist-tags': { latest: published.version },
        versions: { [published.version]: await this.#manifest(published) },
      })),
    ];
  }

  /**
   * Needs the packed bytes for its hashes, so even asking for the version alone packs the package.
   */
  async #manifest(published: PublishedPackage): Promise<object> {
    const { name, version } = published;
    const tarball = await this.#tarball(published);
    // A hash object can give its digest only once, so each algorithm starts with a new one.
    const digest = (algorithm: string) => createHash(algorithm).update(tarball);
    const dist = {
      tarball: `${this.#baseUrl}/registry/${name}/-/${name}-${version}.tgz`,
      integrity: `sha512-${digest('sha512').digest('base64')}`,
      shasum: digest('sha1').digest('hex'),
    };
    return { name, version, dist };
  }

  #tarball(published: PublishedPackage): Promise<Buffer> {
    const { name, version, files } = published;
    // The files are spread last, so a `package.json` among them replaces the generated one.
    const packed =
      this.#tarballs.get(name) ?? packTarball({ 'package.json': JSON.stringify({ name, version }), ...files });
    // Stored before packing has finished, so requests at the same time share one run and get
    // identical bytes.
    this.#tarballs.set(name, packed);
    return packed;
  }
}

const skill = `---
name: hello-canvas
description: Greets on the canvas. For trying out how skills are updated.
---

# Hello, canvas

## What this skill does

It adds a card with a greeting.
`;

/** The versions that the application carries itself, so that it finds itself up to date and downloads neither. */
const firstPackages: readonly PublishedPackage[] = [
  {
    name: 'ambrel-cli',
    version: '0.2.21',
    files: {
      'dist/index.js': `console.error('The application carries this program itself.');\nprocess.exitCode = 1;\n`,
    },
  },
  {
    name: 'ambrel-skill-package',
    version: '0.7.6',
    files: {
      LICENSE: 'For trying out the application.\n',
      'catalog/skills.json': '{"skills":[]}\n',
      'skills/hello-canvas/SKILL.md': skill,
    },
  },
];

/** The files as a package for npm: compressed, in a folder called `package`. */
async function packTarball(files: Record<string, string | Uint8Array>): Promise<Buffer> {
  // Each call gets a folder of its own, so packages packed at the same time do not mix.
  const folder = await mkdtemp(join(tmpdir(), 'ambrel-package-'));
  try {
    for (const [path, content] of Object.entries(files)) {
      // `writeFile` does not create folders: `dist/index.js` needs `dist` first.
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), content);
    }
    // Without owners and times the same files always give the same bytes.
    const options = { cwd: folder, gzip: true, portable: true, prefix: 'package', mtime: new Date(0) };
    // The `await` matters: without it `finally` would delete the folder while tar is still reading
    // from it. Entries are packed in the order of the keys, so a different order gives different
    // bytes and hashes.
    return await buffer(create(options, Object.keys(files)));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
