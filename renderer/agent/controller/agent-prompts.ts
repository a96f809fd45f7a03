import type { Translate } from '../../app/locale/translate.js';
import type { ReferenceGenerationRequest } from '../../vevavi/context/dialog-requests.js';

// What the page writes to the agent in the name of the user, in the language of the interface.

export function referenceGenerationPrompt(request: ReferenceGenerationRequest, t: Translate): string {
  const { prompt, aspectRatio, imageSize, quality, background, branchCount } = request;
  const settings = [aspectRatio, imageSize, quality, background, branchCount].join(', ');
  return t('agent.prompt.generate', { prompt: prompt.trim(), settings });
}

/** The first selected card is the picture, the second its mask. */
export const maskEditPrompt = (prompt: string, t: Translate): string =>
  t('agent.prompt.maskEdit', { prompt: prompt.trim() });
