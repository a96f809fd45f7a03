/*
 * Times the command that transforms a picture on a canvas, against the image operation alone with
 * the same settings. `prepare` writes a large photo, delivers it to a new project as an artifact
 * and wires the command handler to real services and tools. What it leaves behind is the closure
 * `transformByCommand`, so that a round measures the command without the set-up.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { createImageTransformCommandHandler } from '../runtime/commands/image-transform-command-handler.js';
import { TaskScope } from '../runtime/kernel/task-scope.js';
import { AgentRunCoordinator } from '../runtime/modules/agent-execution/application/agent-run-coordinator.js';
import { fileContentIdentity } from '../runtime/project-folder/atomic-files.js';
import { transformImage } from '../runtime/providers/transform-image.js';
import { composeProjectShell } from '../runtime/start-up/compose-project-shell.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../runtime/testing/workspace-database.js';
import { createRuntimeToolComposition } from '../runtime/tool-tasks/runtime-tool-composition.js';
import type { Benchmark } from './benchmark.js';

/**
 * 6,000 × 4,000 makes the 24 million pixels; the transform halves both sides, which leaves 6
 * million.
 */
const size = { width: 6_000, height: 4_000 };
/**
 * Both sides get this same object, so the image operation is equal and the rest of the difference
 * is the cost of the command.
 */
const transform = {
  width: 3_000,
  height: 2_000,
  fit: 'inside',
  withoutEnlargement: true,
  rotate: 0,
  flipHorizontal: false,
  flipVertical: false,
  kernel: 'lanczos3',
  format: 'jpeg',
  quality: 90,
} as const;

let workspace: TestWorkspaceDatabase;
let source: string;
let transformByCommand: () => Promise<unknown>;

/** What keeps the picture safe from a crash, checks it and puts it on the canvas must not cost more than making it. */
export default {
  name: 'changing a picture of 24 megapixels by command, beside the image operation alone',
  target: 2.5,

  async prepare() {
    workspace = createWorkspaceDatabase();
    const { connection: database, folder } = workspace;
    source = join(folder, 'photo.jpg');
    // The photo must be complete before its size and hash are taken below, as they are delivered
    // with the item.
    await writePhoto(source);

    const managedProjectsRoot = join(folder, 'Projects');
    const { services } = createWorkspaceStore(database, { schemaReady: true, managedProjectsRoot });
    const { sessionId } = services.workspaceCreation.createManagedProject('Project');
    const { byteSize, contentHash } = fileContentIdentity(source);
    const photo = { id: 'photo', name: 'photo.jpg', kind: 'image', localPath: source, ...size } as const;
    const { nodeId: sourceNodeId, items } = await services.piArtifactCollectionDelivery.deliver(sessionId, {
      title: 'Photo',
      description: '',
      provider: 'bench',
      items: [{ ...photo, size: byteSize, contentHash }],
    });
    // The command names the version that it starts from, so the delivery must have answered with
    // an item that has an asset reference.
    const { versionId } = items[0]!.assetRef!;

    // The tools and the coordinator of runs share this one scope.
    const scope = new TaskScope({ owner: 'benchmark' });
    const tools = createRuntimeToolComposition({
      database,
      scope,
      artifactRoot: join(folder, 'artifacts'),
      environment: {},
      ...composeProjectShell({ repoRoot: folder, artifactRoot: folder, scratchRoot: folder }, services),
      services,
    });
    const handle = createImageTransformCommandHandler({
      services,
      runs: new AgentRunCoordinator({ scope, abort: () => false }),
      capabilityRuntime: tools.durableTaskCoordinator,
      // Nobody listens for snapshots or canvas changes here, so what listeners would do with them
      // is not in the time.
      notifySnapshot: () => {},
      hearCanvasChanges: () => {},
    });
    // The result is meant for the node that holds the photo, but the version stays the delivered
    // one. Each round thus names the full 6,000 × 4,000 picture as its source and not the smaller
    // result of the round before.
    transformByCommand = () =>
      handle({
        type: 'image.transform.run',
        sessionId,
        sourceNodeId,
        targetNodeId: sourceNodeId,
        versionId,
        ...transform,
      });
  },

  subject: () => transformByCommand(),
  // Reading the file is part of each round, since the operation takes the bytes and not a path.
  baseline: () => transformImage(readFileSync(source), transform),
  dispose: () => workspace.dispose(),
} satisfies Benchmark;

/** Shapes and grain, so that it is as hard to compress as a photo. */
async function writePhoto(path: string): Promise<void> {
  // Grain around a middle grey: with a sigma of 12, about 95 percent of the values lie between 104
  // and 152.
  const noise = { type: 'gaussian', mean: 128, sigma: 12 } as const;
  // PNG loses nothing, so the grain reaches the final picture unharmed; the low compression level
  // saves time on a buffer that is soon thrown away.
  const grain = await sharp({ create: { ...size, channels: 3, background: '#000', noise } })
    .png({ compressionLevel: 1 })
    .toBuffer();
  // The shapes are drawn with an opacity of 0.7, so that the grain below still shows through them.
  const shapes = Buffer.from(
    `<svg width="${size.width}" height="${size.height}"><defs><linearGradient id="sky" x2="1" y2="1">
       <stop stop-color="#248"/><stop offset="1" stop-color="#fc8"/></linearGradient></defs>
       <rect width="100%" height="100%" fill="url(#sky)" opacity="0.7"/><circle cx="3000" cy="2200" r="900" fill="#a43" opacity="0.7"/></svg>`,
  );
  await sharp(grain)
    .composite([{ input: shapes }])
    .jpeg({ quality: 92 })
    .toFile(path);
}
