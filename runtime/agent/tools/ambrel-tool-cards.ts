import { cutText } from '../../../platform/file-names.js';
import type { VevaviNodeDraft } from '../../../shared/contracts/vevavi.js';
import {
  type DirectModel,
  type GenerationOptionName,
  generationOptionNames,
} from '../../../shared/generation/direct-model.js';
import { draftParameters, parameterFor } from '../../../shared/generation/draft-settings.js';
import { generationModel, generationOptionValue } from '../../../shared/generation/generation-interaction-fields.js';
import { promptForAgent, replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { ambrelCliModelRoute } from '../../ambrel-cli/ambrel-cli-routing.js';
import type { VevaviDocumentNode } from '../../modules/vevavi/domain/vevavi-document.js';
import type { AmbrelCliExecuteInput } from '../../tool-adapters/ambrel-cli-execute-contract.js';
import { currentRevision, madeMeanwhile, outdatedOrder } from '../../tool-adapters/order-basis.js';
import type { PiRunContext } from './pi-run-context.js';

const shownBy = ({ data }: Pick<VevaviDocumentNode, 'data'>): string[] =>
  data.items?.flatMap(({ assetRef }) => assetRef?.versionId ?? []) ?? [];

/** The cards whose files go along. None when something goes along that no card shows. */
export function cardsSent({ services, vevaviId }: PiRunContext, versionIds: readonly string[] = []): string[] {
  if (!versionIds.length) return [];
  const cards = services.vevaviDocuments.listActiveDocumentNodes(vevaviId);
  const sent = versionIds.map((versionId) => cards.find((card) => shownBy(card).includes(versionId))?.id);
  return sent.includes(undefined) ? [] : (sent as string[]);
}

type Order = Pick<AmbrelCliExecuteInput, 'args' | 'assetVersionIds' | 'targetNodeId' | 'fallback'>;

/**
 * Refuses an order of an agent that does not know its cards as they are now: a version that its card no longer shows, or a
 * picture that somebody else has made during this task. The refusal names the versions, and the agent may mean them.
 */
export function assertCardsKnown(
  { services, vevaviId, runId }: PiRunContext,
  { assetVersionIds, targetNodeId }: Order,
  meantVersionIds: readonly string[],
): void {
  const { vevaviDocuments, vevaviFileScan, agentRunReads, artifactVersionReads } = services;
  // Another program may have changed a picture just now.
  vevaviFileScan.scan(vevaviId);
  const cards = vevaviDocuments.listActiveDocumentNodes(vevaviId);

  const target = cards.find(({ id }) => id === targetNodeId);
  const made = target && currentRevision(services, target);
  const [madeVersionId] = target ? shownBy(target) : [];
  const isByOthers = made && made.agentRunId !== runId && made.createdAt > (agentRunReads.get(runId)?.createdAt ?? '');
  if (isByOthers && madeVersionId && !meantVersionIds.includes(madeVersionId)) {
    throw outdatedOrder(
      `${madeMeanwhile}: version ${madeVersionId}. ${meantHint('it is to be replaced', madeVersionId)}`,
    );
  }

  const known = new Set([...cards.flatMap(shownBy), ...meantVersionIds]);
  const others = assetVersionIds.filter((versionId) => !known.has(versionId));
  if (!others.length) return;
  const revisions = vevaviDocuments.listNodeRevisions(cards.map(({ id }) => id));
  for (const card of cards) {
    for (const { availability, locator, artifactItemId } of revisions.get(card.id) ?? []) {
      const item = artifactItemId ? artifactVersionReads.get(artifactItemId)?.item : undefined;
      const earlier = item?.assetRef?.versionId ?? (availability === 'asset' ? locator : undefined);
      if (!earlier || !others.includes(earlier)) continue;
      const now = shownBy(card).join(', ') || 'none';
      throw outdatedOrder(
        `Card ${card.id} no longer shows version ${earlier}. Its current version: ${now}. ${meantHint('the earlier one is wanted', earlier)}`,
      );
    }
  }
}

const meantHint = (wish: string, versionId: string) =>
  `Only if the user has said that ${wish}, call again with "meantVersionIds": ["${versionId}"]`;

/**
 * Refuses an order for something else than the draft asks for: the user has confirmed that, has changed it since, or at
 * least sees it there.
 */
export function assertAsDraftAsks({ services, vevaviId }: PiRunContext, { args, targetNodeId, fallback }: Order): void {
  const card = targetNodeId && services.vevaviDocuments.findActiveDocumentNode(vevaviId, targetNodeId);
  const { prompt = '', generation } = (card ? (card.data.draft ?? {}) : {}) as VevaviNodeDraft;
  if (!holdsWords(orderedOption(args, 'prompt') ?? '', prompt)) {
    throw outdatedOrder(
      `The card asks for something else now: ${JSON.stringify(cutText(promptForAgent(prompt), 4_000))}. Order that, or change the card first`,
    );
  }
  const model = generation?.model ? generationModel(generation.model) : undefined;
  // Another model after failures has the user's word of its own, and other options.
  if (!model || fallback) return;
  const different = differentSetting(args, model, draftParameters(generation));
  if (!different) return;
  throw outdatedOrder(
    `The user has confirmed ${different.confirmed}. Order it with ${different.argument}, or change the card first if the user wants something else now`,
  );
}

/** Whether a prompt says all that the draft says. Where the draft names a card, the prompt may name it as it likes. */
function holdsWords(ordered: string, written: string): boolean {
  const plain = (text: string) => text.replace(/[\s\p{P}]+/gu, ' ').toLowerCase();
  const text = plain(ordered);
  let from = 0;
  for (const part of replaceReferenceTokens(written, () => '\n\0\n').split('\0')) {
    const words = plain(part).trim();
    const at = text.indexOf(words, from);
    if (at < 0) return false;
    from = at + words.length;
  }
  return true;
}

function differentSetting(
  args: readonly string[],
  { command, modelValue, label, options }: DirectModel,
  parameters: Readonly<Record<string, string>>,
): { confirmed: string; argument: string } | undefined {
  const route = modelValue ? `${command}:${modelValue}` : command;
  if (ambrelCliModelRoute(args).toLowerCase() !== route.toLowerCase()) {
    return { confirmed: label, argument: modelValue ? `${command} --model ${modelValue}` : command };
  }
  for (const option of options) {
    const { name } = option;
    const confirmed = parameterFor(option, parameters);
    const ordered = orderedOption(args, name);
    const value = ordered === undefined ? unnamed[name] : generationOptionValue(option, ordered);
    if (confirmed === undefined || value === confirmed) continue;
    const argument = confirmed === unnamed.tool ? `no --${name}` : `--${name} ${confirmed}`;
    return { confirmed: `${name} ${confirmed}`, argument };
  }
  return undefined;
}

/** What the service takes an option for that nobody names. */
const unnamed: Partial<Record<GenerationOptionName, string>> = { tool: 'none', batch: '1' };

const shownOptions: readonly GenerationOptionName[] = [
  'aspect-ratio',
  'image-size',
  'video-size',
  'resolution',
  'duration',
];

/** "9:16", "4K", "×4": what the user is asked to pay for. */
export function orderedSettings(args: readonly string[]): string[] {
  const count = orderedOption(args, 'batch') ?? '1';
  const names = generationOptionNames.filter((name) => shownOptions.includes(name));
  return [...names.flatMap((name) => orderedOption(args, name) ?? []), ...(count === '1' ? [] : [`×${count}`])];
}

function orderedOption(args: readonly string[], name: GenerationOptionName | 'prompt'): string | undefined {
  const flag = `--${name}`;
  const index = args.findIndex(
    (arg, place) => args[place - 1] !== '--prompt' && (arg === flag || arg.startsWith(`${flag}=`)),
  );
  return args[index] === flag ? args[index + 1] : args[index]?.slice(flag.length + 1);
}
