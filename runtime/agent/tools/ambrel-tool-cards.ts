import type { VevaviNodeDraft } from '../../../shared/contracts/vevavi.js';
import { type GenerationOptionName, generationOptionNames } from '../../../shared/generation/direct-model.js';
import { generationModel, generationOptionValue } from '../../../shared/generation/generation-interaction-fields.js';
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

/** Refuses an order with other settings than the card has. They are those that the user has confirmed, or set there since. */
export function assertConfirmedSettings(
  { services, vevaviId }: PiRunContext,
  { args, targetNodeId, fallback }: Order,
): void {
  const card = targetNodeId && services.vevaviDocuments.findActiveDocumentNode(vevaviId, targetNodeId);
  const { generation } = (card ? (card.data.draft ?? {}) : {}) as VevaviNodeDraft;
  const model = generation?.model ? generationModel(generation.model) : undefined;
  // Another model after failures has the user's word of its own, and other options.
  if (!generation || !model || fallback) return;
  const { command, modelValue, label, options } = model;
  const route = modelValue ? `${command}:${modelValue}` : command;
  const refuse = (confirmed: string, wanted: string) => {
    throw outdatedOrder(
      `The user has confirmed ${confirmed}. Order it with ${wanted}, or change the card first if the user wants something else now`,
    );
  };
  if (ambrelCliModelRoute(args).toLowerCase() !== route.toLowerCase()) {
    refuse(label, modelValue ? `${command} --model ${modelValue}` : command);
  }
  for (const option of options) {
    const confirmed = generation.parameters?.[option.name];
    const ordered = orderedOption(args, option.name);
    // What nobody names is "none", and one result.
    const value =
      ordered === undefined
        ? { tool: 'none', batch: '1' }[option.name as string]
        : generationOptionValue(option, ordered);
    if (confirmed !== undefined && value !== confirmed) {
      refuse(
        `${option.name} ${confirmed}`,
        confirmed === 'none' ? `no --${option.name}` : `--${option.name} ${confirmed}`,
      );
    }
  }
}

const shownOptions: readonly GenerationOptionName[] = [
  'aspect-ratio',
  'image-size',
  'video-size',
  'resolution',
  'duration',
];

/** "9:16", "4K": what the user is asked to pay for. */
export const orderedSettings = (args: readonly string[]): string[] =>
  generationOptionNames.flatMap((name) => (shownOptions.includes(name) ? (orderedOption(args, name) ?? []) : []));

function orderedOption(args: readonly string[], name: GenerationOptionName): string | undefined {
  const flag = `--${name}`;
  const index = args.findIndex(
    (arg, place) => args[place - 1] !== '--prompt' && (arg === flag || arg.startsWith(`${flag}=`)),
  );
  return args[index] === flag ? args[index + 1] : args[index]?.slice(flag.length + 1);
}
