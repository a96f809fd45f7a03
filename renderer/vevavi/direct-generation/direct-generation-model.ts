import type { VevaviNode, VevaviNodeGenerationSpec } from '../../../shared/contracts/vevavi.js';
import { legacyManagedAssetStatusDescriptions } from '../../../shared/copy/legacy-workspace-copy.js';
import { supportedLocales } from '../../../shared/copy/locale.js';
import { persistedWorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import { isMadeByTool } from '../../../shared/generation/cards-for-model.js';
import { directImageModels } from '../../../shared/generation/direct-image-models.js';
import {
  type DirectModel,
  type DirectModelOption,
  generationOptionNames,
} from '../../../shared/generation/direct-model.js';
import { directVideoModels } from '../../../shared/generation/direct-video-models.js';
import { draftParameters, parameterFor, usualModel } from '../../../shared/generation/draft-settings.js';
import { generationModel } from '../../../shared/generation/generation-interaction-fields.js';
import { referencesNamedIn } from '../../../shared/generation/prompt-references.js';
import { plainWords, writtenLines } from '../../../shared/vevavi/written-lines.js';
import type { Translate } from '../../app/locale/translate.js';
import { closestAspectRatio } from '../rules/closest-aspect-ratio.js';
import { currentRevision, nodeContentKind, nodeDraft, textOfCard } from '../rules/node-content.js';
import { optionValueText } from '../rules/option-value-text.js';
import { placeholderNodeTitles } from '../rules/reference-nodes.js';
import { type RevisionRecipe, recipeArgument, revisionRecipe } from '../rules/revision-recipe.js';

// What the bar of a card begins with: as the card was made last, or as its draft asks for.

export function candidateModels(node: VevaviNode, referenceNodes: VevaviNode[]): readonly DirectModel[] {
  const draft = nodeDraft(node);
  const { items = [] } = node.data;
  const isVideo = draft?.requestedKind === 'video' || nodeContentKind(node) === 'video' || items.some(isVideoItem);
  if (isVideo) return directVideoModels;
  const hasOnlyWords = referenceNodes.every(isTextCard);
  if (draft && !items.length && referenceNodes.length > 0 && hasOnlyWords) return directImageModels;
  // What the user has agreed to, or what has made the picture, is not exchanged for another model, which may cost more.
  const own = hasOnlyWords ? (modelOfDraft(node) ?? modelOfRecipe(recipeOf(node), directImageModels)) : undefined;
  return directImageModels.filter((model) => model.acceptsImages || model === own);
}

/** What a draft asks for, and a finished card whose prompt was changed after its picture had been ordered. */
const askedSettings = (node: VevaviNode): VevaviNodeGenerationSpec | undefined =>
  nodeDraft(node)?.generation ?? node.data.nextGeneration;

function modelOfDraft(node: VevaviNode): DirectModel | undefined {
  const wanted = askedSettings(node)?.model;
  return wanted ? generationModel(wanted) : undefined;
}

const isVideoItem = ({ kind }: { kind: string }) => kind === 'video';

export function isTextCard(node: VevaviNode): boolean {
  return nodeContentKind(node) === 'text' && !node.data.items?.length;
}

export function initialModel(node: VevaviNode, candidates: readonly DirectModel[]): DirectModel {
  const found = modelOfDraft(node) ?? modelOfRecipe(recipeOf(node), candidates);
  return candidates.find(({ id }) => id === found?.id) ?? usualModel(candidates[0]?.mediaType ?? 'image');
}

function modelOfRecipe(recipe: RevisionRecipe, candidates: readonly DirectModel[]): DirectModel | undefined {
  const value = recipeArgument(recipe, '--model');
  const ofValue = value === undefined ? undefined : candidates.find(({ modelValue }) => modelValue === value);
  return ofValue ?? candidates.find(({ command, modelValue }) => command === recipe.args[0] && !modelValue);
}

export function initialPrompt(node: VevaviNode, referenceIds: readonly string[] = []): string {
  const draft = nodeDraft(node);
  if (!draft && isMadeByTool(currentRevision(node))) return '';
  const written = draft?.prompt ?? node.data.prompt ?? promptOfRecipe(recipeOf(node), referenceIds);
  if (written !== undefined || draft) return written ?? '';
  const description = node.data.description?.trim() ?? '';
  return placeholderNodeTitles.has(description) || saysOrigin(description) ? '' : description;
}

/** A longer text is about more than one picture. */
const mostLettersOfWords = 1_000;

/** What a card asks for, or else, for one that is to come from a text, the words of that until the user changes them. */
export function promptToBegin(node: VevaviNode, references: readonly VevaviNode[]): string {
  const own = initialPrompt(
    node,
    references.map(({ id }) => id),
  );
  const draft = nodeDraft(node);
  const texts = references.filter(isTextCard);
  // Whoever has emptied the prompt wants other words.
  if (own || !draft || draft.prompt !== undefined || texts.length !== 1) return own;
  const words = wordsOfCard(texts[0]!);
  if (words.length > mostLettersOfWords) return '';
  // What the user adds to several lines is one more.
  return words.includes('\n') ? `${words}\n` : words;
}

/** The text as it is read, without the marks of Markdown. */
export const wordsOfCard = (node: VevaviNode): string =>
  writtenLines(textOfCard(node).trim(), Infinity)
    .map(({ words }) => plainWords(words))
    .join('\n');

/** The prompt as it was written, or, where the cards that it names are no longer there, as it was sent. */
function promptOfRecipe(recipe: RevisionRecipe, referenceIds: readonly string[]): string | undefined {
  const { writtenPrompt } = recipe;
  const namesReferences =
    writtenPrompt !== undefined && referencesNamedIn(writtenPrompt).some((id) => referenceIds.includes(id));
  return namesReferences ? writtenPrompt : recipeArgument(recipe, '--prompt');
}

const originKeys = [
  'asset.projectFileDescription',
  'asset.localFileDescription',
  'asset.workspaceFileDescription',
  'asset.restoredVersionDescription',
  'asset.imageTransformDescription',
  'asset.splitDescription',
  'artifact.directGeneratedDescription',
  'artifact.expandImageDescription',
  'artifact.removeBackgroundDescription',
  'artifact.agentCliDeliveredDescription',
] as const;

/** Descriptions in pieces, where the names and sizes of the card were put in between. */
const originDescriptions = [
  ...[...legacyManagedAssetStatusDescriptions].map((text) => [text]),
  ...supportedLocales.flatMap((locale) =>
    originKeys.map((key) => persistedWorkspaceCopy(locale, key).split(/{{\w+}}/)),
  ),
];

/** Whether it tells where a file comes from, not what it shows. Cards keep such texts in the language of their time. */
function saysOrigin(description: string): boolean {
  return originDescriptions.some(([start = '', ...others]) => {
    const end = others.at(-1);
    if (end === undefined) return description === start;
    return description.startsWith(start) && description.endsWith(end);
  });
}

export const recipeOf = (node: VevaviNode): RevisionRecipe => revisionRecipe(currentRevision(node));

/**
 * The options as the user has entered them, or else as the card asks for, or was made last. A shape that nobody has chosen
 * is that of the picture which is changed.
 */
export function modelParameters(
  node: VevaviNode,
  { options }: DirectModel,
  { entered = {}, references = [] }: { entered?: Readonly<Record<string, string>>; references?: VevaviNode[] } = {},
): Record<string, string> {
  const recipe = recipeOf(node);
  const made = generationOptionNames.flatMap((name) => {
    // Who changes one of several results means that one, and pays for as many as are ordered.
    if (name === 'batch') return [];
    const value = recipeArgument(recipe, `--${name}`);
    return value === undefined ? [] : [[name, value]];
  });
  const sources = [entered, draftParameters(askedSettings(node)), Object.fromEntries(made)];
  const valueFor = (option: DirectModelOption) =>
    sources.map((source) => parameterFor(option, source)).find(Boolean) ??
    (option.name === 'aspect-ratio' ? closestAspectRatio([node, ...references], option.values) : undefined) ??
    option.defaultValue;
  return Object.fromEntries(options.map((option) => [option.name, valueFor(option)]));
}

export function parameterText(name: string, value: string, t: Translate): string {
  return optionValueText(name, value, t) ?? (value === 'jpeg' || value === 'png' ? value.toUpperCase() : value);
}
