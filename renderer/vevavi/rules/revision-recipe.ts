import type { NodeRevision } from '../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../shared/values/is-record.js';

/** How a revision was made, as far as pages use it to make another one. */
export interface RevisionRecipe {
  provider?: string;
  prompt?: string;
  generation?: { kind?: string; model?: string };
  /** The generation command: its name, then flags and values. */
  args: string[];
  /** The prompt as it was written at the card, where it names others. */
  writtenPrompt?: string;
  /** The track of the music package that was put on the card. */
  trackId?: string;
}

type Fields = Readonly<Record<string, unknown>>;

const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});
const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];

/** The stored recipe is any JSON: what does not fit counts as absent. */
export function revisionRecipe(revision: NodeRevision | undefined): RevisionRecipe {
  const recipe = fieldsOf(revision?.recipe);
  const generation = fieldsOf(recipe.generation);
  const parameters = fieldsOf(recipe.parameters);
  return {
    provider: textOf(recipe.provider),
    prompt: textOf(recipe.prompt),
    generation: { kind: textOf(generation.kind), model: textOf(generation.model) },
    args: textsOf(parameters.args),
    writtenPrompt: textOf(parameters.writtenPrompt),
    trackId: textOf(parameters.trackId),
  };
}

/** The value after a flag such as `--model`. */
export function recipeArgument({ args }: RevisionRecipe, flag: string): string | undefined {
  const index = args.indexOf(flag);
  return index < 0 ? undefined : args[index + 1];
}
