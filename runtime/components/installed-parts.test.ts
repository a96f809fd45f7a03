/*
 * Runs the updates of three installed parts, the skills, the music and the command line program,
 * against temporary folders on the real disk. The skills come over HTTPS from local services, the
 * music from a fetch function that answers from memory, and the program from a runner that writes
 * the files a package manager would leave. Each test has its own artifact folder, so state passes
 * only between the calls within one test. Most of them end by listing that folder or one inside
 * it, which shows both what was installed and that no staging or backup folder stayed behind.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Agent } from 'undici';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { zipArchive } from '../../packages/local-services/downloads/zip-archive.js';
import { type LocalServices, startLocalServices } from '../../packages/local-services/index.js';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { updateAmbrelCliComponent } from '../ambrel-cli/update-ambrel-cli.js';
import type { FetchFunction } from '../infrastructure/network/network-functions.js';
import { SkillPackageUpdates } from '../skills/skill-package-updates.js';
import { installLatestMusicPackage, type MusicPackageProgress } from './install-music-package.js';
import { installedMusicTrackAsset, listInstalledMusicTracks, musicPackageStatus } from './music-package-manager.js';

// Several tests and hooks set the registry variable; without this the value would reach the tests
// that follow.
afterEach(() => vi.unstubAllEnvs());

describe('official skills', () => {
  let services: LocalServices;
  let fetch: FetchFunction;

  beforeEach(async () => {
    services = await startLocalServices({ anyPort: true });
    // The services use a certificate of their own, so requests need an agent that accepts it as
    // its authority.
    const dispatcher = new Agent({ connect: { ca: readFileSync(services.addresses.certificateFile) } });
    fetch = (url, options) => globalThis.fetch(url, { ...options, dispatcher } as RequestInit);
    vi.stubEnv('AMBREL_NPM_REGISTRY', `${services.addresses.secureBaseUrl}/registry/`);
    // Vitest runs a function returned from `beforeEach` after the test. The agent closes first and
    // lets go of its connections before their server stops.
    return async () => {
      await dispatcher.close();
      await services.close();
    };
  });

  // The version is written into `SKILL.md`, so a test can tell from the disk which release it has.
  // `files` is spread last and can therefore replace a default file, such as the catalog.
  const publish = (version: string, files: Record<string, string> = {}) =>
    services.publishPackage({
      name: 'ambrel-skill-package',
      version,
      files: {
        LICENSE: 'Free',
        'catalog/skills.json': readFileSync('assets/ambrel-skill-package/catalog/skills.json', 'utf8'),
        'skills/create-custom-skill/scripts/check-custom-skill.mjs': '',
        'skills/hello/SKILL.md': `---\nname: hello\ndescription: Greets\n---\n${version}`,
        ...files,
      },
    });

  it('are replaced as a whole, once there is another version', async () => {
    const artifactRoot = temporaryFolder();
    const onUpdated = vi.fn();
    const updates = new SkillPackageUpdates({ artifactRoot, onUpdated, fetch });
    // Nothing has been published by this test yet, so this call changes nothing and must not count
    // for `onUpdated`, which is expected twice for the two versions below.
    expect(await updates.update()).toMatchObject({ version: '0.7.6', updated: false });
    // The second round has to replace the folder that the first has put in place.
    for (const version of ['0.8.0', '0.8.1']) {
      await publish(version);
      expect(await updates.check()).toMatchObject({ latestVersion: version, updateAvailable: true });
      expect(await updates.update()).toMatchObject({ version, updated: true, updating: false });
      expect(readFileSync(join(artifactRoot, 'ambrel-skill-package/skills/hello/SKILL.md'), 'utf8')).toContain(version);
    }
    expect(onUpdated).toHaveBeenCalledTimes(2);
    expect(readdirSync(artifactRoot)).toEqual(['ambrel-skill-package']);
  });

  it('stay as they are when the newer ones are not whole', async () => {
    const artifactRoot = temporaryFolder();
    const updates = new SkillPackageUpdates({ artifactRoot, onUpdated: () => {}, fetch });
    await publish('0.8.0');
    await updates.update();
    const manifest = { name: 'ambrel-skill-package', version: '0.9.0' };
    // The path climbs out of the package, which has to end the update before anything is replaced.
    const resources = { schemaVersion: 1, runtimeResources: ['../../outside'] };
    await publish('0.9.0', { 'package.json': JSON.stringify({ ...manifest, ambrelDesktop: resources }) });
    await expect(updates.update()).rejects.toThrow('resource path is invalid');
    // The status keeps the working version and carries the error beside it.
    expect(updates.status()).toMatchObject({ version: '0.8.0', error: expect.stringContaining('invalid') });
    // Each bad release has a higher version than 0.8.0, otherwise it would not be taken as an
    // update at all.
    await publish('0.9.1', { 'catalog/skills.json': '{}' });
    await expect(updates.update()).rejects.toThrow('catalog cannot be read');
    await publish('0.9.2');
    // In each round one limit is 500 bytes and the other a million, so both limits are shown to
    // work on their own.
    for (const limits of [
      { downloadedBytes: 500, unpackedBytes: 1e6 },
      { downloadedBytes: 1e6, unpackedBytes: 500 },
    ]) {
      const limited = new SkillPackageUpdates({ artifactRoot, onUpdated: () => {}, fetch, limits });
      await expect(limited.update()).rejects.toThrow('too large');
    }
    // Four failed updates have gone before, and none may leave a folder of its own.
    expect(readdirSync(artifactRoot)).toEqual(['ambrel-skill-package']);

    // `updates` was created under the earlier address, so this also shows that the registry is
    // read at the time of the check. The address is refused for its form, not because nothing
    // answers there.
    vi.stubEnv('AMBREL_NPM_REGISTRY', 'http://127.0.0.1:1');
    await expect(updates.check()).rejects.toThrow('must be an HTTPS registry URL without credentials');
  });

  it('return when a process ended between putting the old ones away and the new ones in place', async () => {
    const artifactRoot = temporaryFolder();
    await publish('0.8.0');
    await new SkillPackageUpdates({ artifactRoot, onUpdated: () => {}, fetch }).update();
    // These two lines build the state between the two renames: the old skills lie under a backup
    // name, the staging folder is still there, and nothing is at the real place.
    renameSync(join(artifactRoot, 'ambrel-skill-package'), join(artifactRoot, 'ambrel-skill-package.backup-1'));
    mkdirSync(join(artifactRoot, '.ambrel-skill-package-update-1'));
    // Creating the object is enough to repair the folder. It has to happen synchronously, since
    // the next line looks at once.
    new SkillPackageUpdates({ artifactRoot, onUpdated: () => {}, fetch });
    expect(readdirSync(artifactRoot)).toEqual(['ambrel-skill-package']);
  });
});

describe('music', () => {
  const manifestUrl = 'https://music.example/ambrel-music-package/latest.json';
  const rain = { title: 'Rain', category: 'calm', packageName: 'ambrel-music-package-calm', packagePath: 'rain.ogg' };

  /** A release with one track, and the network that offers it. */
  function release({ version = '1.0.0', tracks = [{ id: 'rain', ...rain }], url = 'releases/music.zip' } = {}) {
    const json = (value: unknown) => Buffer.from(JSON.stringify(value));
    const root = 'node_modules/ambrel-music-package';
    // The count is taken from the list, so a release passes that check whatever tracks a test
    // gives it.
    const catalog = { packageVersion: version, trackCount: tracks.length, categories: ['calm'], tracks };
    const archive = zipArchive({
      [`${root}/package.json`]: json({ name: 'ambrel-music-package', version }),
      [`${root}/catalog/music.json`]: json(catalog),
      'node_modules/ambrel-music-package-calm/rain.ogg': Buffer.from('drops'),
    });
    const sha256 = createHash('sha256').update(archive).digest('hex');
    const manifest = {
      schema: 'ambrel.music-package.v1',
      version,
      archive: { format: 'zip', sha256, bytes: archive.length, url },
    };
    // The manifest is turned into JSON at each request, so a test may still change it after
    // `release` has returned. Every other address gets the whole archive with status 200, and each
    // call makes a new response because a body can be read only once.
    const fetch = vi.fn<FetchFunction>(async (address) =>
      String(address) === manifestUrl ? Response.json(manifest) : new Response(new Uint8Array(archive)),
    );
    return { fetch, manifest, archive };
  }

  it('is installed with its progress, found and used', async () => {
    const artifactRoot = temporaryFolder();
    const progress: MusicPackageProgress[] = [];
    const { fetch, archive } = release();
    const source = {
      artifactRoot,
      manifestUrl,
      fetch,
      onProgress: (step: MusicPackageProgress) => progress.push(step),
    };
    expect(() => listInstalledMusicTracks(artifactRoot, {})).toThrow('Music package is not installed');
    // Both calls start before either has ended, so the second joins the first. That is why
    // `second` is the very same object, `updated: true` included.
    const [first, second] = await Promise.all([installLatestMusicPackage(source), installLatestMusicPackage(source)]);
    expect(first).toEqual({ installed: true, version: '1.0.0', updated: true });
    expect(second).toBe(first);
    const totalBytes = archive.length;
    expect(progress.at(0)).toEqual({ phase: 'preparing' });
    // This has to be looked at before the next call, which adds another `preparing` step and then
    // stops because the version is already there.
    expect(progress.at(-1)).toEqual({ phase: 'installing', downloadedBytes: totalBytes, totalBytes });
    expect(await installLatestMusicPackage(source)).toMatchObject({ updated: false });

    // Spaces around the query and its case do not matter. The title `Rain` does not contain the
    // word, so it is found through another field.
    const { tracks } = listInstalledMusicTracks(artifactRoot, { query: ' CALM ' });
    expect(tracks).toEqual([{ id: 'rain', title: 'Rain', category: 'calm' }]);
    // The name joins the title with the extension of the file, and the size is the five bytes of
    // `drops`.
    expect(installedMusicTrackAsset(artifactRoot, 'rain')).toMatchObject({ name: 'Rain.ogg', kind: 'audio', size: 5 });
    expect(() => installedMusicTrackAsset(artifactRoot, 'snow')).toThrow('Music track does not exist');
  });

  it.each<[string, (offer: ReturnType<typeof release>) => void]>([
    ['is not trusted', ({ manifest }) => Object.assign(manifest.archive, { url: 'https://other.example/a.zip' })],
    ['is not trusted', ({ manifest }) => Object.assign(manifest.archive, { url: '/elsewhere/a.zip' })],
    ['manifest is invalid', ({ manifest }) => Object.assign(manifest, { version: '../1' })],
    ['integrity validation failed', ({ manifest }) => Object.assign(manifest.archive, { sha256: 'a'.repeat(64) })],
    ['integrity validation failed', ({ manifest }) => Object.assign(manifest.archive, { bytes: 7 })],
  ])('that %s changes nothing', async (message, spoil) => {
    // The first three cases fail at the manifest, before the package folder is made. The last two
    // fail in the download: the checksum has the right form but belongs to other bytes, and with a
    // size of 7 the archive is too long.
    const artifactRoot = temporaryFolder();
    const offer = release();
    spoil(offer);
    const installation = installLatestMusicPackage({ artifactRoot, manifestUrl, fetch: offer.fetch, onProgress() {} });
    await expect(installation).rejects.toThrow(message);
    const root = join(artifactRoot, 'music-packages');
    // Depending on the case the folder does not exist or is empty, and both count as unchanged.
    expect(existsSync(root) ? readdirSync(root) : []).toEqual([]);
  });

  it('arrives over a network that is slow and breaks off, with every byte sent once', async () => {
    // Only timeouts are faked, and the stream below moves the clock itself, so hours of transfer
    // pass without waiting.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const artifactRoot = temporaryFolder();
    const { archive, manifest } = release();
    const half = Math.ceil(archive.length / 2);
    const sent: number[] = [];
    /** Each byte takes 20 seconds. */
    const slowly = (bytes: Uint8Array, end: 'close' | 'break' | 'silence' = 'close') => {
      let at = 0;
      return new ReadableStream<Uint8Array>({
        pull(controller) {
          // Twenty seconds are less than the 30 allowed for the manifest and the 120 for the
          // archive, so a slow transfer goes on although its total is far above both.
          vi.advanceTimersByTime(20_000);
          // The start is read before `++at` raises it, so the first call hands over `subarray(0,
          // 1)`, a single byte.
          if (at < bytes.length) return controller.enqueue(bytes.subarray(at, ++at));
          if (end === 'close') controller.close();
          if (end === 'break') controller.error(new TypeError('terminated'));
          // Together with the 20 seconds above, 140 pass without a byte, which is more than the
          // archive may be silent.
          if (end === 'silence') vi.advanceTimersByTime(120_000);
        },
      });
    };
    const install = (end?: 'break' | 'silence', mostBytes = archive.length) =>
      installLatestMusicPackage({
        artifactRoot,
        manifestUrl,
        onProgress() {},
        async fetch(address, options) {
          if (String(address) === manifestUrl) return new Response(slowly(Buffer.from(JSON.stringify(manifest))));
          const range = new Headers(options?.headers).get('range');
          // `bytes=300-` gives 300, and a request without a range starts at 0.
          const start = Number(/^bytes=(\d+)-$/.exec(range ?? '')?.[1] ?? 0);
          const bytes = new Uint8Array(archive).subarray(start, start + mostBytes);
          // Only requests for the archive are counted; those for the manifest have returned above.
          sent.push(bytes.length);
          return new Response(slowly(bytes, end), { status: range ? 206 : 200 });
        },
      });

    // Each call goes on where the one before stopped. With an archive of 600 bytes the three would
    // send 300, 10 and 290, which is 600 in all, so no byte comes twice.
    await expect(install('break', half)).rejects.toThrow('terminated');
    await expect(install('silence', 10)).rejects.toThrow('Music Package download timed out');
    expect(await install()).toMatchObject({ updated: true });
    expect(sent).toEqual([half, 10, archive.length - half - 10]);
    // The part file has served its purpose and must be gone, with only the version and the pointer
    // left.
    expect(readdirSync(join(artifactRoot, 'music-packages')).sort()).toEqual(['1.0.0', 'current.json']);
  });

  it('must hold the files that it lists, inside its packages', async () => {
    const artifactRoot = temporaryFolder();
    // The path leads from the package of the track to a file that does exist in the neighbouring
    // package. It is refused for where it lies, not because it is missing.
    const tracks = [{ id: 'rain', ...rain, packagePath: '../ambrel-music-package/package.json' }];
    const { fetch } = release({ tracks });
    await expect(installLatestMusicPackage({ artifactRoot, manifestUrl, fetch, onProgress() {} })).rejects.toThrow(
      'Music Package is missing audio file: rain',
    );
  });

  it('keeps of earlier packages only the last one, which may be playing', async () => {
    const artifactRoot = temporaryFolder();
    // With 1.1.0 the folder of 1.0.0 is still kept as the one just replaced. With 1.2.0 that place
    // goes to 1.1.0, and 1.0.0 is removed.
    for (const version of ['1.0.0', '1.1.0', '1.2.0']) {
      await installLatestMusicPackage({
        artifactRoot,
        manifestUrl,
        fetch: release({ version }).fetch,
        onProgress() {},
      });
    }
    expect(readdirSync(join(artifactRoot, 'music-packages')).sort()).toEqual(['1.1.0', '1.2.0', 'current.json']);
  });

  it('replaces what a crash or the user has left broken', async () => {
    const artifactRoot = temporaryFolder();
    const source = { artifactRoot, manifestUrl, fetch: release().fetch, onProgress() {} };
    await installLatestMusicPackage(source);
    const root = join(artifactRoot, 'music-packages');
    // Only the catalog goes. The version folder and the pointer stay, so the new package has to
    // move a broken folder out of its way.
    rmSync(join(root, '1.0.0/node_modules/ambrel-music-package/catalog'), { recursive: true });
    // The name begins with the staging prefix, as the rest of an interrupted installation would.
    mkdirSync(join(root, '.staging-old'));
    writeFileSync(join(root, '.staging-old', 'package.zip'), 'half');
    expect(musicPackageStatus(artifactRoot)).toEqual({ installed: false });
    // The version is the same as before, yet it counts as an update, because a package without a
    // catalog is not taken as installed.
    expect(await installLatestMusicPackage(source)).toMatchObject({ updated: true });
    expect(readdirSync(root).sort()).toEqual(['1.0.0', 'current.json']);
  });
});

describe('the program that generates', () => {
  /** Stands in for the package manager, which leaves this version where it was told to. */
  const update = (latest: string, installs: { version?: string; folder?: string; program?: string } = {}) => {
    // By default the installed version is the one announced; a test that sets `version` makes the
    // two differ.
    const { version = latest, folder = 'lib', program = '' } = installs;
    const install = vi.fn();
    // The runner is used in two ways. With `/npm-cli.js` it installs into `cwd`; any other entry
    // is the installed program being started, which answers with its version, or fails if its file
    // says `broken`.
    const runRequired = async ({ entry, cwd = '' }: { entry: string; cwd?: string }) => {
      if (entry !== '/npm-cli.js') {
        if (readFileSync(entry, 'utf8') === 'broken') throw new Error('SyntaxError');
        return version;
      }
      install();
      // npm puts global packages under `lib/node_modules` on Unix and directly under
      // `node_modules` on Windows. `folder` stands for that difference.
      const root = join(cwd, folder, 'node_modules', 'ambrel-cli');
      mkdirSync(join(root, 'dist'), { recursive: true });
      writeFileSync(join(root, 'package.json'), JSON.stringify({ version }));
      writeFileSync(join(root, 'dist', 'index.js'), program);
      return '';
    };
    const setCliPath = vi.fn();
    const start = (artifactRoot: string) =>
      updateAmbrelCliComponent({
        artifactRoot,
        shippedVersion: '0.2.21',
        npmCli: '/npm-cli.js',
        runner: { runRequired },
        fetchLatestVersion: async () => latest,
        setCliPath,
      });
    return { install, setCliPath, start };
  };

  beforeEach(() => vi.stubEnv('AMBREL_NPM_REGISTRY', 'https://packages.example'));

  it.each(['lib', '.'])('is used once the registry has a newer one (%s)', async (folder) => {
    const artifactRoot = temporaryFolder();
    const { start, setCliPath, install } = update('0.3.0', { folder });
    expect((await start(artifactRoot)).update).toMatchObject({ version: '0.3.0', updated: true });
    expect((await start(artifactRoot)).update).toMatchObject({ version: '0.3.0', updated: false });
    // The second start finds the version in its folder and does not install it again.
    expect(install).toHaveBeenCalledOnce();
    // The path is the same for both layouts, so `lib` must not appear in it.
    const cliPath = join(
      artifactRoot,
      'ambrel-cli-packages',
      '0.3.0',
      'node_modules',
      'ambrel-cli',
      'dist',
      'index.js',
    );
    // The path is handed over at every start, also when nothing was updated.
    expect(setCliPath.mock.calls).toEqual([[cliPath], [cliPath]]);
    expect(existsSync(cliPath)).toBe(true);
  });

  it('is installed again where its folder was damaged', async () => {
    const artifactRoot = temporaryFolder();
    const { start, setCliPath } = update('0.3.0');
    await start(artifactRoot);
    const cliPath: string = setCliPath.mock.lastCall?.[0];
    // Only the entry file is removed, and `package.json` still names the right version, so that
    // alone must not be enough to count as installed.
    rmSync(cliPath);
    expect((await start(artifactRoot)).update).toMatchObject({ version: '0.3.0', updated: true });
    expect(existsSync(cliPath)).toBe(true);
  });

  it('stays as it is when the newer one does not start', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { start, setCliPath } = update('0.3.0', { program: 'broken' });
    await expect(start(temporaryFolder())).rejects.toThrow('0.3.0 does not start on this machine');
    // The path may be handed over only after the program has started once, so the one in use
    // stays.
    expect(setCliPath).not.toHaveBeenCalled();
  });

  it('stays as it is when there is none, or not that one', async () => {
    const artifactRoot = temporaryFolder();
    // The newest version equals the shipped one, so there is nothing to install.
    expect((await update('0.2.21').start(artifactRoot)).update).toEqual({ version: '0.2.21', updated: false });
    // The registry announces 0.3.0 but 0.3.1 arrives, which must not be put under the announced
    // name.
    const wrong = update('0.3.0', { version: '0.3.1' });
    await expect(wrong.start(artifactRoot)).rejects.toThrow('verification failed');
    // This version would lead out of the packages folder if it were used as a folder name.
    await expect(update('../../0.3.0').start(artifactRoot)).rejects.toThrow('metadata is invalid');
    expect(wrong.setCliPath).not.toHaveBeenCalled();
    // Listing would throw if the folder were missing, so it was made, and the failed attempts have
    // left nothing in it.
    expect(readdirSync(join(artifactRoot, 'ambrel-cli-packages'))).toEqual([]);
  });
});
