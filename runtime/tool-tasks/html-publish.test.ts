/*
 * Publishes HTML pages through the full set of tools and checks three places afterwards: the asset
 * library, the project folder and the steps of the run. openProject delivers a picture first,
 * because the page refers to it by version id. The renderer is a mock that counts renderings and
 * also serves as the point where tests interfere while a page is being verified. Tests that kill
 * the runtime make the same call in another process on the same database and folder, then let this
 * process recover it.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { shownPage } from '../modules/artifact-verification/html-render-fixture.js';
import { fileContentIdentity } from '../project-folder/atomic-files.js';
import { callDurableTool, type DurableToolCall } from './durable-tools-fixture.js';
import { killDurableTool } from './killed-tool-fixture.js';
import { openToolProject } from './tool-project-fixture.js';

/** A project with a picture on its canvas, and an agent that may call every tool. */
async function openProject() {
  const renderHtml = vi.fn(async () => shownPage);
  const { runtime, database, path, folder, sessionId, vevaviId, startRun } = openToolProject({
    htmlRenderer: { renderHtml },
  });
  const { services, tools } = runtime;
  const localPath = join(folder, 'boat.png');
  await sharp({ create: { width: 40, height: 30, channels: 3, background: 'blue' } }).toFile(localPath);
  // Size and hash are read from the file just written, so the delivery describes its actual bytes.
  const { byteSize: size, contentHash } = fileContentIdentity(localPath);
  const { items } = await services.piArtifactCollectionDelivery.deliver(sessionId, {
    title: 'Boat',
    description: '',
    provider: 'test',
    items: [{ id: 'boat', name: 'boat.png', kind: 'image', localPath, size, contentHash, width: 40, height: 30 }],
  });
  const agentRunId = startRun();
  const projectRoot = services.projectWorkspaceQueries.get(sessionId).folder!.path;
  const picture = items[0]!.assetRef!.versionId;
  const html = `<h1>A boat at night</h1><img alt="Boat" src="{{asset:${picture}}}"><p>It floats on quiet water.</p>`;
  const call = (input: object): DurableToolCall => ({
    agentRunId,
    sessionId,
    modelToolName: 'html_publish',
    input: { title: 'Boat report', html, ...input },
  });
  return {
    database,
    services,
    tools,
    agentRunId,
    sessionId,
    vevaviId,
    folder,
    projectRoot,
    picture,
    localPath,
    renderHtml,
    publish: (input: object = {}) => callDurableTool(runtime, call(input)),
    // Uses the same run, tool and input as publish without arguments, so what the killed process
    // leaves is that very call.
    killAt: (moment: string) => killDurableTool({ path, folder }, moment, call({})),
    /** Pages in the library, and in the folder of the project. */
    pages: () => ({
      listed: services.assetFabric.searchAssets(sessionId, { kind: 'html' }).items,
      files: readdirSync(projectRoot, { recursive: true, encoding: 'utf8' })
        .filter((name) => name.endsWith('.html'))
        .map((name) => join(projectRoot, name)),
    }),
  };
}

describe('a page of the agent', () => {
  it('is published once, with its pictures, and can be placed on the canvas beside them', async () => {
    const { publish, pages, picture, localPath, renderHtml, services, sessionId, vevaviId, agentRunId } =
      await openProject();
    const before = services.vevaviStateReads.getVevavi(vevaviId);
    const publication = await publish();
    // The second call is answered from the finished task, which is why the page is rendered only
    // once.
    expect(await publish()).toEqual(publication);
    expect(renderHtml).toHaveBeenCalledOnce();
    // Publishing adds to the library and leaves the canvas state untouched.
    expect(services.vevaviStateReads.getVevavi(vevaviId)).toEqual(before);

    const { listed, files } = pages();
    expect(listed).toMatchObject([{ name: 'Boat report.html', integrityStatus: 'verified' }]);
    const [{ assetId, versionId }] = listed as [(typeof listed)[0]];
    expect(publication).toEqual({
      schema: 'ambrel.document.html.publish.v1',
      assetRef: { assetId, versionId, shape: 'file' },
      name: 'Boat report.html',
      kind: 'html',
      size: listed[0]!.totalBytes,
      embeddedAssetCount: 1,
      status: 'published',
    });
    expect(files).toHaveLength(1);
    // The asset marker has been replaced by the bytes of the picture, so the page needs no other
    // file.
    expect(readFileSync(files[0]!, 'utf8')).toContain(
      `src="data:image/png;base64,${readFileSync(localPath).toString('base64')}"`,
    );
    expect(services.agentRunReads.get(agentRunId)?.steps).toMatchObject([
      { status: 'completed', detail: 'HTML Asset Version was published' },
    ]);
    expect(services.vevaviProvenance.sourceVersionIdsForProjectedAsset(sessionId, versionId)).toEqual([picture]);
  });

  // Each case gives its title, a part of the expected error and the interference. Whatever goes
  // wrong before the publication, no page and no effect may remain.
  it.each<[string, string, (project: Awaited<ReturnType<typeof openProject>>) => void]>([
    [
      'its run is stopped',
      'cancel',
      ({ tools, agentRunId }) => void tools.durableTaskCoordinator.cancelAgentRunTasks(agentRunId, 'Stopped'),
    ],
    [
      'its file is changed',
      'changed after verification',
      ({ folder }) => {
        const objects = join(folder, 'artifacts', 'objects');
        const [file] = readdirSync(objects, { recursive: true, encoding: 'utf8' }).filter((path) =>
          path.endsWith('.artifact'),
        );
        writeFileSync(join(objects, file!), '<p>Something else');
      },
    ],
    [
      'its verification no longer holds',
      'Artifact has not passed the matching verification gate',
      ({ services, database }) => {
        // Bound before the spy takes its place; otherwise the mock would call itself.
        const verify = services.artifactVerification.verifyArtifacts.bind(services.artifactVerification);
        vi.spyOn(services.artifactVerification, 'verifyArtifacts').mockImplementation(async (input) => {
          const gate = await verify(input);
          // Changes the stored status after the gate was computed, so the caller holds a result
          // that the database no longer supports.
          database.prepare("UPDATE artifact_verifications SET status = 'needs_review'").run();
          return gate;
        });
      },
    ],
  ])('leaves everything as it was when %s', async (_case, message, interrupt) => {
    const project = await openProject();
    const { publish, pages, renderHtml, database } = project;
    // The third case replaces a method and must be in place before the publish starts. The other
    // two strike while the page is being rendered.
    if (message.startsWith('Artifact has')) interrupt(project);
    else
      renderHtml.mockImplementation(async () => {
        interrupt(project);
        return shownPage;
      });
    await expect(publish()).rejects.toThrow(message);
    expect(pages()).toEqual({ listed: [], files: [] });
    // Pluck returns the bare count instead of a row object.
    expect(database.prepare('SELECT count(*) FROM tool_asset_effects').pluck().get()).toBe(0);
  });

  // These texts must match the moments of the crash process exactly, or nothing is killed there.
  it.each(['before the change', 'in the middle of the change', 'after the change'])(
    'is published once although the runtime is killed %s',
    async (moment) => {
      const { killAt, pages, services, tools, agentRunId } = await openProject();
      await killAt(moment);
      // The killed process cannot give its lease back. Expiring it here lets recovery take the
      // task up without waiting.
      tools.durableTaskPort.expireLeases();
      await tools.durableTaskCoordinator.settleAgentRunTasks(agentRunId);
      // Recovery finishes the task, while this makes up for files that did not reach the project
      // folder, as after a kill just before the copying.
      await services.repairProjectFiles(new AbortController().signal);
      // Array lengths are compared too, so this demands exactly one page in the library and one in
      // the folder.
      expect(pages()).toMatchObject({ listed: [{}], files: [expect.any(String)] });
      expect(services.agentRunReads.get(agentRunId)?.steps).toMatchObject([{ status: 'completed' }]);
    },
  );

  it('comes into the project folder later when that takes nothing now', async () => {
    const { publish, pages, services, projectRoot } = await openProject();
    const obstacle = join(projectRoot, 'outputs');
    // Without the force option this throws if the folder is absent, so it relies on the delivery
    // of the picture having created it.
    rmSync(obstacle, { recursive: true });
    // A plain file under the name of the folder makes writing below it fail.
    writeFileSync(obstacle, 'no folder');
    expect(await publish()).toMatchObject({ status: 'published' });
    // The library already has the page, so the publication counts although its copy is still to
    // come.
    expect(pages()).toMatchObject({ listed: [{}], files: [] });
    rmSync(obstacle);
    await services.repairProjectFiles(new AbortController().signal);
    expect(pages().files).toHaveLength(1);
  });

  it('is published although the machine slept meanwhile', async () => {
    const { publish, pages, renderHtml, services, agentRunId } = await openProject();
    onTestFinished(() => void vi.useRealTimers());
    renderHtml.mockImplementationOnce(async () => {
      // Telling the progress renews the lease, and nothing else does so soon.
      await expect.poll(() => services.agentRunReads.get(agentRunId)?.steps[0]?.progress).toBe(35);
      // Moves the date ahead by 3,600,000 ms, one hour. Fake timers are not switched on, so real
      // timers keep running as they would after a sleep.
      vi.setSystemTime(Date.now() + 3_600_000);
      return shownPage;
    });
    expect(await publish()).toMatchObject({ status: 'published' });
    // Attempt 1 shows that the jump did not make anyone start the work anew.
    expect(services.agentRunReads.get(agentRunId)?.steps).toMatchObject([{ attempt: 1 }]);
    expect(pages()).toMatchObject({ listed: [{}], files: [expect.any(String)] });
    expect(renderHtml).toHaveBeenCalledOnce();
  });

  // Each input overrides part of a valid one, and 80 letters of padding keep the size check from
  // answering first. Lengths count after trimming: 79 letters between two spaces are 81 characters
  // but only 79 bytes of content, below the minimum of 80, and ' a ' is a title of length 1.
  it.each<[string, object]>([
    ['only allows title and html', { theme: 'dark' }],
    ['html size must be between 80 B and 80 KB', { html: ` ${'a'.repeat(79)} ` }],
    ['at most 12 opaque versionIds', { html: `{{asset:.a}}${'a'.repeat(80)}` }],
    ['title length must be between 2 and 100', { title: ' a ' }],
    ['title contains a Runtime locator or secret', { title: 'Plan /draft' }],
    ['HTML contains disallowed external HTTP resources', { html: `<img src="https://a.example">${'a'.repeat(80)}` }],
    ['Asset version does not exist or is inaccessible', { html: `{{asset:unknown}}${'a'.repeat(80)}` }],
  ])('is refused: %s', async (message, input) => {
    const { publish, renderHtml, pages } = await openProject();
    await expect(publish(input)).rejects.toThrow(message);
    // The refusal comes before the costly rendering, not as a result of it.
    expect(renderHtml).not.toHaveBeenCalled();
    expect(pages().listed).toEqual([]);
  });
});
