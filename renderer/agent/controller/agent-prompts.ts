import type { ReferenceGenerationRequest } from '../../vevavi/context/dialog-requests.js';

// What the page itself writes to the agent is English in every language of the interface.

export function referenceGenerationPrompt(request: ReferenceGenerationRequest): string {
  const { prompt, aspectRatio, imageSize, quality, background, branchCount } = request;
  const settings = [aspectRatio, imageSize, quality, background, branchCount].join(', ');
  return `${prompt.trim()}\nSettings: ${settings} result(s).`;
}

/** The first selected card is the picture, the second its mask. */
export function maskEditPrompt(prompt: string): string {
  return [
    `Apply this edit only within the black mask area: ${prompt.trim()}`,
    'The first selected image is the source to preserve. The second is a same-size black-and-white mask: black may change; white must remain unchanged.',
    'Use explicit mask/inpaint parameters when available. Otherwise pass both source and mask as references and follow their black/white meaning exactly.',
    'Do not alter subjects, text, composition, lighting, or pixels outside the mask. Return one complete image, not a mask, comparison, or grid.',
  ].join('\n');
}
