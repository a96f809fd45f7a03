import { type Fields, words } from '../../shared/contracts/value-tests.js';
import { directImageModels } from '../../shared/generation/direct-image-models.js';
import { directVideoModels } from '../../shared/generation/direct-video-models.js';

/** Names and values of the parameters become arguments of a command line, so only known ones pass. */
export function fitsDirectModel({ modelId, prompt, parameters }: Fields): boolean {
  const model = [...directImageModels, ...directVideoModels].find((known) => known.id === modelId);
  if (!model || (model.promptRequired !== false && !words(7_500)(prompt))) return false;
  return Object.entries(parameters as Fields).every(([name, value]) =>
    model.options.some((option) => option.name === name && option.values.some((allowed) => allowed === value)),
  );
}
