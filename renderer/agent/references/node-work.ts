import type { VevaviNodeWork } from '../../../shared/contracts/agent-commands.js';
import type { RequestedKind } from '../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { ActiveVevavi } from '../../../shared/contracts/vevavi.js';
import type { Translate } from '../../app/locale/translate.js';
import { nodeDraft } from '../../vevavi/rules/node-content.js';
import type { ComposerReference } from './composer-reference.js';
import { referencesTo } from './vevavi-references.js';

/** The one card that the user works on, with the cards that lead to it. */
export interface NodeWorkContext {
  nodeId: string;
  title: string;
  draft: boolean;
  contentKind?: string;
  references: ComposerReference[];
}

export function nodeWorkContext(
  { nodes, edges }: Pick<ActiveVevavi, 'nodes' | 'edges'>,
  selectedNodeIds: string[],
  t: Translate,
): NodeWorkContext | undefined {
  const [nodeId, ...others] = selectedNodeIds;
  const node = others.length ? undefined : nodes.find(({ id }) => id === nodeId);
  if (!node || !isContentNode(node)) return undefined;
  const sourceIds = new Set(edges.filter(({ target }) => target === node.id).map(({ source }) => source));
  const sources = [...sourceIds].flatMap((id) => nodes.find((source) => source.id === id) ?? []);
  return {
    nodeId: node.id,
    title: node.data.title,
    draft: nodeDraft(node) !== undefined,
    contentKind: node.data.contentKind,
    references: referencesTo(sources, t),
  };
}

type Generation = NonNullable<VevaviNodeWork['generation']>;

/** What the agent is to do with the card: fill an empty one, change its content, or replace it by another kind. */
export function agentNodeTarget(
  context: NodeWorkContext,
  generation?: Generation,
  displayPrompt?: string,
): VevaviNodeWork {
  const { contentKind } = context;
  const otherKind = generation && contentKind && contentKind !== generation.kind;
  const requestedKind =
    generation?.kind ?? (contentKind === 'file' ? undefined : (contentKind as RequestedKind | undefined));
  const shownPrompt = displayPrompt?.trim();
  return {
    targetNodeId: context.nodeId,
    action: context.draft ? 'fill' : otherKind ? 'replace' : 'revise',
    ...(requestedKind && { requestedKind }),
    ...(generation && { generation }),
    ...(shownPrompt && { displayPrompt: shownPrompt }),
    references: context.references.map(({ token, composerToken = '' }) => ({ token: composerToken, nodeId: token })),
  };
}

const settingsHead = 'Use these generation settings:';

/** What the user has written themselves: messages, runs and versions keep the settings with it. */
export function withoutGenerationSettings(prompt: string): string {
  return (prompt.split(`\n\n${settingsHead}`)[0] ?? '').trim();
}

const kindNames = { text: 'Text', image: 'Image', video: 'Video' } as const;

/** The settings are English whatever the interface speaks: they are written for the agent, and nobody else sees them. */
export function generationSettingsPrompt(prompt: string, generation: Generation): string {
  const { kind, model, aspectRatio, resolution, durationSeconds } = generation;
  const settings = [
    `- Content type: ${kindNames[kind]}`,
    `- Model: ${model?.trim() || 'Auto select'}`,
    aspectRatio && `- Aspect ratio: ${aspectRatio}`,
    resolution && `- Resolution: ${resolution}`,
    durationSeconds !== undefined && `- Duration: ${durationSeconds} seconds`,
  ].filter(Boolean);
  return [prompt.trim(), '', settingsHead, ...settings].join('\n');
}
