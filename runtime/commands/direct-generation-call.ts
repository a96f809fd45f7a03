/*
 * Turns the command of a card that asks for a picture or film into one call: the arguments of the
 * command line, the media it sends, and the question put to the user. The model and its options
 * are checked first, then the cards are looked up, and only then is the prompt written, since its
 * wording depends on which media the model takes. Nothing is ordered here; whatever does not fit
 * is thrown as an error before there is a call.
 */
import { cutText } from '../../platform/file-names.js';
import { commandLimits } from '../../shared/contracts/command-limits.js';
import { isContentNode } from '../../shared/contracts/is-content-node.js';
import type { RuntimeCommandOf } from '../../shared/contracts/runtime-commands.js';
import type { VevaviNode } from '../../shared/contracts/vevavi.js';
import type { WorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import { cardsForModel } from '../../shared/generation/cards-for-model.js';
import { directImageModels } from '../../shared/generation/direct-image-models.js';
import type { DirectModel } from '../../shared/generation/direct-model.js';
import { directVideoModels } from '../../shared/generation/direct-video-models.js';
import { generationArguments, mediaForModel } from '../../shared/generation/generation-arguments.js';
import { type NamedCard, promptForModel } from '../../shared/generation/prompt-references.js';
import { DomainError } from '../kernel/domain-error.js';
import { titleFromPrompt } from '../modules/vevavi/domain/vevavi-node-text.js';
import {
  type AmbrelCliExecuteInput,
  normalizeAmbrelCliExecuteInput,
} from '../tool-adapters/ambrel-cli-execute-contract.js';

/** One paid call that a card asks for by itself, and how the user is asked for it. */
export interface DirectGenerationCall {
  /** The kind by which the texts are chosen that tell of its run. */
  kind: 'directGenerateImage' | 'directGenerateVideo' | 'directRemoveBackground' | 'directExpandImage';
  /** The card that gets the results; without one they become cards of their own. */
  targetNodeId?: string;
  /**
   * The command line with the media it refers to. The question is shown for this input, so both
   * have to be built from the same command.
   */
  input: AmbrelCliExecuteInput;
  /**
   * Here isPaid marks a call that merely fetches what was paid for before, for which no lasting
   * permission is offered.
   */
  question: { title: string; summary: string; modelLabel: string; batch: number; isPaid?: true; isAgreed?: true };
}

/** What the canvas holds, without the trash. */
export type ReadNodes = () => readonly VevaviNode[];

/**
 * Limits the description alone. The prompt among the arguments keeps its full length.
 */
const maxDescriptionLength = 1_200;

export function directGenerationCall(
  command: Omit<RuntimeCommandOf<'vevavi.directGenerateImage'>, 'type'>,
  readNodes: ReadNodes,
  copy: WorkspaceCopy,
): DirectGenerationCall {
  const written = command.prompt.trim();
  const model = [...directImageModels, ...directVideoModels].find(({ id }) => id === command.modelId);
  if (!model) throw unavailable('model', 'The selected generation model is unavailable');
  // A model that says nothing about prompts needs one; only an explicit false lets a blank prompt
  // through.
  if (model.promptRequired !== false && !written) {
    throw new DomainError('direct_generation_prompt_required', 'A generation prompt is required');
  }
  const options = chosenOptions(model, command.parameters);
  const { target, references } = findCards(command, readNodes);
  const cards = cardsForModel(target, references).map(namedCard);
  const media = mediaForModel(
    model,
    cards.flatMap(({ items }) => items),
  );
  // The model gets pictures by number, people get the titles of cards. With the media, a reference
  // to a card may become "image 2, image 3"; with an empty list of media the same reference
  // becomes "photo". The title and description use the second form.
  const prompt = promptForModel(written, { cards, media });
  const readable = promptForModel(written, { cards, media: [] });

  const { label } = model;
  const mediaWord = model.mediaType ?? 'image';
  // A model without a batch option counts as making one result, so the question can still name a
  // number.
  const batch = options.find(({ name }) => name === 'batch')?.value ?? '1';
  return {
    kind: model.mediaType === 'video' ? 'directGenerateVideo' : 'directGenerateImage',
    targetNodeId: target.id,
    input: paidInput({
      args: generationArguments(model, { prompt, media, options }),
      assetVersionIds: media.map(({ versionId }) => versionId),
      title: titleFromPrompt(readable) || copy('artifact.modelGeneratedTitle', { model: label }),
      description: readable || copy('artifact.directGeneratedDescription', { model: label }),
      ...(prompt !== written && { writtenPrompt: written }),
      sourceNodeIds: references.map(({ id }) => id).filter((id) => id !== target.id),
      targetNodeId: target.id,
    }),
    question: {
      title: `Use ${label} directly?`,
      summary: `Generate ${batch} ${mediaWord} results with ${label} and use account power points. This operation does not use an Agent.`,
      modelLabel: label,
      batch: Number(batch),
    },
  };
}

/**
 * A card without items gets an empty list, so that the media of all cards can be joined without a
 * check.
 */
function namedCard({ id, data: { title, items = [] } }: VevaviNode): NamedCard {
  return { id, title, items };
}

/** What the user approves, with a description of any length. */
export function paidInput(
  input: Required<
    Pick<AmbrelCliExecuteInput, 'args' | 'assetVersionIds' | 'title' | 'description' | 'sourceNodeIds' | 'targetNodeId'>
  > &
    Pick<AmbrelCliExecuteInput, 'writtenPrompt'>,
): AmbrelCliExecuteInput {
  // The mode and the shortened description stand after the spread and so replace what the input
  // brought along.
  return normalizeAmbrelCliExecuteInput({
    ...input,
    mode: 'execute',
    description: cutText(input.description, maxDescriptionLength),
  });
}

/**
 * Goes through the options of the model, not through the parameters, so a parameter that the model
 * does not know is ignored. A missing or empty value becomes the default, and the default too must
 * be among the permitted values.
 */
function chosenOptions({ options }: DirectModel, parameters: Readonly<Record<string, string>>) {
  return options.map(({ name, values, defaultValue }) => {
    const value = parameters[name] || defaultValue;
    if (!values.includes(value)) throw new Error(`Unsupported value for the ${name} option`);
    return { name, value };
  });
}

function findCards(
  {
    sourceNodeIds,
    referenceNodeIds = [],
  }: Pick<RuntimeCommandOf<'vevavi.directGenerateImage'>, 'sourceNodeIds' | 'referenceNodeIds'>,
  readNodes: ReadNodes,
): { target: VevaviNode; references: VevaviNode[] } {
  const [targetId] = sourceNodeIds;
  // An empty list is refused here as well as a list of two, because its first entry is undefined.
  if (targetId === undefined || sourceNodeIds.length > 1) {
    throw new DomainError(
      'direct_generation_invalid_target_count',
      'Direct generation requires exactly one target Node',
    );
  }
  // Groups and other nodes that are not content are left out, so naming one fails just like naming
  // a card that is gone.
  const cards = new Map(
    readNodes()
      .filter(isContentNode)
      .map((node) => [node.id, node]),
  );
  const target = cards.get(targetId);
  if (!target) throw unavailable('source', 'A source Node for direct generation is unavailable');
  // A card named twice counts once towards the limit. The order of first mention is kept, and with
  // it the order in which references are passed on.
  const referenceIds = [...new Set(referenceNodeIds)];
  if (referenceIds.length > commandLimits.directReferences) {
    throw new DomainError(
      'direct_generation_reference_limit',
      'Direct generation supports at most five reference Nodes',
    );
  }
  // One missing reference refuses the whole call; otherwise the user would pay for a result made
  // without it.
  const references = referenceIds.map((id) => {
    const card = cards.get(id);
    if (!card) throw unavailable('reference', 'A reference Node for direct generation is unavailable');
    return card;
  });
  return { target, references };
}

const unavailable = (what: 'model' | 'source' | 'reference', message: string) =>
  new DomainError(`direct_generation_${what}_unavailable`, message);
