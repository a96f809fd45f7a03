import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import type { inspectImageWithTovin } from '../../gateway/inspect-image-with-tovin.js';
import type { PiRunContext } from './pi-run-context.js';
import { createVisualInspectTool } from './visual-inspect-tool.js';

const credential = { accessToken: 'token', openApiBaseUrl: 'https://gateway.example' };

/**
 * The picture is wholly transparent, so its background in the copy for the model can be measured.
 * Length and hash are those of the actual bytes, because the tool reads the file through a check
 * against its descriptor.
 */
async function inspect(size: { width: number; height: number }, kind: MediaKind = 'image') {
  const path = join(temporaryFolder(), 'picture.png');
  const bytes = await sharp({ create: { ...size, channels: 4, background: { r: 0, g: 0, b: 0, alpha: 0 } } })
    .png()
    .toBuffer();
  writeFileSync(path, bytes);
  const notify = vi.fn();
  const ask = vi.fn<typeof inspectImageWithTovin>(async () => ({
    analysis: 'A boat',
    powerConsumption: 2,
    powerBalanceAmount: 98,
  }));
  const descriptor = {
    runtimeLocator: path,
    name: 'picture.png',
    kind,
    totalBytes: bytes.length,
    contentHash: createHash('sha256').update(bytes).digest('hex'),
  };
  const context = {
    sessionId: 'session',
    credentials: { tovinVerifierModel: 'eyes' },
    services: { materialLibrary: { resolveAccess: () => descriptor } },
    authTokenClient: { runWithCredential: (_purpose: string, ask: (given: object) => unknown) => ask(credential) },
    notify,
  } as unknown as PiRunContext;
  const args = { versionId: 'version-1', question: 'What is it?' };
  const { details } = await createVisualInspectTool(context, ask).execute('call', args);
  return { details, ask, notify };
}

it('shows a model that sees a small picture on white, and says what that cost', async () => {
  const { details, ask, notify } = await inspect({ width: 4_000, height: 3_000 });
  expect(details).toEqual({
    versionId: 'version-1',
    model: 'eyes',
    analysis: 'A boat',
    status: 'analyzed',
    powerConsumption: 2,
  });
  const { image, ...question } = ask.mock.calls[0]![0];
  expect(question).toEqual({ ...credential, model: 'eyes', question: 'What is it?' });
  // The longer side shrinks to 1,600, a factor of 0.4, which takes 3,000 to 1,200.
  expect(await sharp(image).metadata()).toMatchObject({ format: 'jpeg', width: 1_600, height: 1_200 });
  // Squeezed to one pixel, the picture gives its mean colour. JPEG has no transparency, so what
  // was see-through must have been laid on white.
  expect([...(await sharp(image).resize(1, 1).raw().toBuffer())]).toEqual([255, 255, 255]);
  expect(notify).toHaveBeenCalledWith(expect.objectContaining({ source: 'llm_gateway', powerBalanceAmount: 98 }));
});

it('refuses what is no picture, or too large a one', async () => {
  // The bytes are a valid PNG here as well: the kind in the descriptor decides, not the content.
  await expect(inspect({ width: 8, height: 8 }, 'video')).rejects.toThrow('only supports image Asset Versions');
  // That makes 40,008,000 pixels. Such a blank picture packs into a small file, so the limit on
  // bytes alone would let it pass.
  await expect(inspect({ width: 8_000, height: 5_001 })).rejects.toThrow('pixel limit');
});
