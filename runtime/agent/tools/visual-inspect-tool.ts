/*
 * Answers a question about one stored picture by sending a reduced copy to a vision model. A call
 * goes from the version id to its descriptor, then to checked bytes, the preview and the gateway,
 * and stops at the first step that fails, before anything is spent. The balance that comes back
 * goes to pages, the rest to the calling model.
 */
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import { readVerifiedAssetBytes } from '../../../platform/asset-file-broker.js';
import { type ImageInspection, inspectImageWithTovin } from '../../gateway/inspect-image-with-tovin.js';
import { createVisualInspectionPreview } from '../../modules/artifact-verification/visual-inspection-preview.js';
import { closedObject, defineTool, textOf } from './define-tool.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';

/**
 * Used twice, for the early refusal and as the bound of the read. A file of exactly this size
 * still passes. The error text names 20 MiB and has to change along with it.
 */
const mostBytes = 20 * 1024 * 1024;

/** `image_inspect`: lets a model that sees what others cannot answer a question about a picture. */
export function createVisualInspectTool(context: PiRunContext, inspect = inspectImageWithTovin): AgentTool {
  const { services, credentials, authTokenClient, sessionId } = context;
  return defineTool({
    name: 'image_inspect',
    label: 'Inspect Image',
    description:
      'Visually inspect one image Asset Version (kind=image) only when needed. Video, audio, and other Asset kinds are unsupported, and inspection is not a routine post-generation step.',
    promptSnippet: 'Inspect image Asset Versions only; video and non-image Assets are unsupported',
    parameters: closedObject({
      versionId: textOf(
        8,
        180,
        'Pass only an image Asset Version ID (kind=image); video, audio, and other kinds are unsupported. Prefer AMBREL_VEVAVI_REQUEST.inputs[].assets[].assetVersionId, or assetRef.versionId from material_search or from vevavi_inspect with includeItems=true. Never pass a Node ID, Vevavi item ID, or file.currentRevisionId.',
      ),
      question: textOf(
        4,
        1_200,
        'State the specific visual question to verify. Do not use this Tool for dimensions, format, hashes, or file existence.',
      ),
    }),
    async execute(_toolCallId, { versionId, question }, signal) {
      // Read at each call, so a run without a vision model still gets the tool and fails only when
      // using it.
      const { tovinVerifierModel: model } = credentials;
      if (!model) throw new Error('Vision model is not configured');
      const descriptor = services.materialLibrary.resolveAccess(sessionId, versionId);
      if (descriptor.kind !== 'image') {
        throw new Error(
          'image_inspect only supports image Asset Versions (kind=image), not video, audio, or other asset types',
        );
      }
      // Goes by the recorded size, so a large file is refused without being read, and with advice
      // that the model can act on.
      if (descriptor.totalBytes > mostBytes) {
        throw new Error('The picture is larger than 20 MiB: make a smaller copy with `image-tool` first');
      }
      const image = await createVisualInspectionPreview(await readVerifiedAssetBytes(descriptor, mostBytes));
      // The signal goes to the credential step and to the request, so that cancelling ends either.
      // Without one the key is left out rather than set to undefined.
      const { analysis, powerConsumption, powerBalanceAmount } = await authTokenClient.runWithCredential(
        'llm-gateway',
        ({ accessToken, openApiBaseUrl }) =>
          inspect({ accessToken, openApiBaseUrl, model, question, image, ...(signal && { signal }) }),
        { ...(signal && { signal }) },
      );
      // Comes after the answer, and cannot turn it into a failure.
      tellBalance(context, powerBalanceAmount);
      return jsonResult({
        versionId,
        model,
        analysis,
        status: 'analyzed',
        ...(powerConsumption !== undefined && { powerConsumption }),
      });
    },
  });
}

/** The question has been answered and paid for, whether or not pages hear of the new balance. */
function tellBalance({ notify }: PiRunContext, powerBalanceAmount: ImageInspection['powerBalanceAmount']): void {
  // Only a missing balance is skipped; a balance of 0 is told.
  if (powerBalanceAmount === undefined) return;
  try {
    notify({ type: 'account.power-balance.observed', source: 'llm_gateway', powerBalanceAmount });
  } catch (error) {
    console.error('[Agent Runtime] Failed to publish visual-inspection billing balance', error);
  }
}
