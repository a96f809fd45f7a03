import { relative } from 'node:path';
import type { SessionManager } from '../../../packages/agent-loop/index.js';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeMove } from '../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../shared/values/is-record.js';
import type { VevaviDocumentNode } from '../../modules/vevavi/domain/vevavi-document.js';
import type { Services } from '../../store/store-services.js';
import { outdatedOrder } from '../../tool-adapters/order-basis.js';
import { vevaviAgentSemanticContextCharacterBudget } from '../prompt/vevavi-semantic-text-budget.js';
import { cardFrame } from './card-frame.js';
import {
  type CardNews,
  describeNews,
  describeSources,
  draftOf,
  isShownWhole,
  type NamedCard,
  type ShownCard,
  stateOfCard,
} from './card-news.js';
import { cardFile } from './placed-card.js';

/** A card as the agent of a conversation knows it. */
interface KnownCard {
  title: string;
  x: number;
  y: number;
  /** What it shows: a version, or the prompt of a draft. Empty when there is nothing to lose. */
  content: string;
  /** Model and options of a draft. */
  settings?: string;
  /** The cards from which a draft is to be made, in their order. Earlier transcripts say nothing of them. */
  sources?: string[];
  /** The size that somebody has given it. Earlier transcripts have none. */
  size?: string;
  /** The cards that a group holds. */
  members?: string[];
  /** Absent while the agent has not had every word of it. */
  isRead?: true;
}

interface LookedAt {
  card: KnownCard;
  node: VevaviDocumentNode;
}

/** A card as a message to the model tells of it. */
interface ReferencedCard {
  nodeId: string;
  description?: string;
  draft?: { prompt?: string };
}

type CanvasServices = Services<
  'vevaviDocuments' | 'vevaviGeometryMeasurements' | 'vevaviWorkspacePersistence' | 'vevaviFileScan'
>;

/**
 * What the agent of a conversation knows of the cards, as it was told or has made them. So it hears of what the user has
 * changed since, and never replaces something that it does not know. It is kept with the transcript.
 */
export class KnownCards {
  readonly #services: CanvasServices;
  readonly #vevaviId: string;
  /** Absent until the agent has begun its first turn. */
  #heard: Map<string, KnownCard> | undefined;
  /** What stands in answers that the model is still to read: the other calls beside them were made without it. */
  readonly #told = new Map<string, KnownCard | undefined>();
  readonly #unkept = new Set<string>();
  /** The cards of which the latest answers told. */
  #latestIds: ReadonlySet<string> = new Set();
  /** The folder of the canvas, which gets another name with it. Earlier transcripts have none. */
  #folder: string | undefined;
  #keptFolder: string | undefined;
  #lastLook: { revision: number; cards: Map<string, LookedAt> } | undefined;
  #transcript: Pick<SessionManager, 'appendRecord'> | undefined;

  constructor(services: CanvasServices, vevaviId: string) {
    this.#services = services;
    this.#vevaviId = vevaviId;
  }

  /** Goes on from what the transcript says. */
  open(transcript: Pick<SessionManager, 'records' | 'appendRecord'>): void {
    this.#transcript = transcript;
    this.#told.clear();
    this.#unkept.clear();
    const records = transcript.records().filter(isCardsRecord);
    this.#keptFolder = records.findLast(({ folder }) => folder)?.folder;
    this.#folder = this.#keptFolder;
    this.#heard = records.length > 0 ? new Map() : undefined;
    for (const [nodeId, card] of records.flatMap(({ knownCards }) => Object.entries(knownCards)))
      this.#hear(nodeId, card ?? undefined);
    this.#unkept.clear();
  }

  /** The model gets all answers so far. */
  hearAnswers(): void {
    this.#latestIds = new Set(this.#told.keys());
    for (const [nodeId, card] of this.#told) this.#hear(nodeId, card);
    this.#told.clear();
    this.keep();
  }

  /** The conversation was condensed: of texts that did not come with the latest answers, the model has a summary at best. */
  forgetWords(): void {
    for (const [nodeId, { card, node }] of this.#lookAtAll()) {
      const { isRead, ...known } = this.#heard?.get(nodeId) ?? card;
      if (isRead && !this.#latestIds.has(nodeId) && !isShownWhole(node, { id: nodeId })) this.#hear(nodeId, known);
    }
    this.keep();
  }

  keep(): void {
    const folder = this.#folder === this.#keptFolder ? undefined : this.#folder;
    if (!this.#transcript || (this.#unkept.size === 0 && !folder)) return;
    const cards = [...this.#unkept].map((nodeId) => [nodeId, this.#heard?.get(nodeId) ?? null]);
    this.#transcript.appendRecord({ knownCards: Object.fromEntries(cards), ...(folder && { folder }) });
    this.#unkept.clear();
    this.#keptFolder = this.#folder;
  }

  /** What others have changed since the agent last heard of it. Nothing for whoever begins: it has all still to be read. */
  tellNews(): string | undefined {
    this.#scan();
    const canvas = this.#lookAtAll();
    const earlierFolder = this.#folder;
    this.#folder = this.#findFolder() ?? this.#folder;
    if (!this.#heard || this.#isOfAnotherCopy()) {
      this.#heard = new Map();
      for (const [nodeId, { card }] of canvas) this.#hear(nodeId, card);
      return undefined;
    }
    const news = [...canvas].flatMap(([nodeId, { card, node }]): CardNews[] => {
      const known = this.#latest(nodeId);
      if (known && isSame(known, card)) return [];
      this.#tell({ card, node }, false);
      return [
        {
          node,
          isNew: !known,
          hasOtherContent: known?.content !== card.content,
          hasOtherSettings: known?.settings !== card.settings,
          ...(known && !hasSameSources(known, card) && { otherSources: this.#named(card.sources) }),
          ...(known?.members?.join() !== card.members?.join() && { otherMembers: this.#named(card.members) }),
          isMoved: known !== undefined && !isAtSamePlace(known, card),
          isResized: known !== undefined && !hasSameSize(known, card),
          ...(known && known.title !== card.title && { earlierTitle: known.title }),
        },
      ];
    });
    const gone = [...new Set([...this.#heard.keys(), ...this.#told.keys()])].flatMap((nodeId) => {
      const known = canvas.has(nodeId) ? undefined : this.#latest(nodeId);
      if (!known) return [];
      this.#told.set(nodeId, undefined);
      return [{ nodeId, title: known.title, isGroup: known.members !== undefined }];
    });
    const newFolder = earlierFolder === this.#folder || !earlierFolder ? undefined : this.#folder;
    if (news.length + gone.length === 0 && !newFolder) return undefined;
    const frameOf = (nodeId: string) => cardFrame({ services: this.#services, vevaviId: this.#vevaviId }, nodeId).frame;
    const { text, wholeTextIds } = describeNews({ news, gone, newFolder }, frameOf);
    for (const nodeId of wholeTextIds) this.#told.set(nodeId, { ...canvas.get(nodeId)!.card, isRead: true });
    return text;
  }

  /** Notes what an answer or a message says of cards, which may be less than all of it. */
  noteShown(shown: readonly ShownCard[]): void {
    const canvas = this.#look(shown.map(({ id }) => id));
    for (const words of shown) {
      const found = canvas.get(words.id);
      if (found) this.#tell(found, isShownWhole(found.node, words));
    }
  }

  /** Notes the cards that a message tells of. Where their texts are too long together, the model reads less of them. */
  noteReferences(references: readonly ReferencedCard[]): void {
    const shown = references.map(({ nodeId: id, description, draft }) => ({ id, description, prompt: draft?.prompt }));
    const letters = shown.reduce(
      (sum, { description = '', prompt = '' }) => sum + description.length + prompt.length,
      0,
    );
    const isWhole = letters <= vevaviAgentSemanticContextCharacterBudget;
    this.noteShown(isWhole ? shown : shown.map(({ id }) => ({ id })));
  }

  #tell({ node, card }: LookedAt, isWhole: boolean): void {
    const known = this.#latest(node.id);
    const isRead = isWhole || (known?.isRead && known.content === card.content);
    this.#told.set(node.id, { ...card, ...(isRead && { isRead: true }) });
  }

  /** Notes that the agent knows every word of a card. */
  noteRead(nodeId: string): void {
    for (const found of this.#look([nodeId]).values()) this.#tell(found, true);
  }

  /** The agent has read or written every word of a file, which may be that of a card. */
  noteFile(path: string): void {
    const workspace = this.#services.vevaviWorkspacePersistence.get(this.#vevaviId);
    const name = workspace && relative(workspace.vevaviRoot, path).replaceAll('\\', '/');
    if (!name || name.startsWith('..')) return;
    this.#scan();
    const card = this.#services.vevaviDocuments
      .listCardFileNames(this.#vevaviId)
      .find(({ filePath }) => filePath === name);
    if (card) this.noteRead(card.id);
  }

  /** Carries out a change of the agent, which knows what it has done. */
  noteOwnChange<T>(change: () => T): T {
    const before = this.#lookAtAll();
    const result = change();
    this.#takeOver(before, this.#lookAtAll());
    return result;
  }

  /** Carries out what may write into the folder of the canvas. Whatever else changes there meanwhile is not the agent's. */
  async noteOwnFiles<T>(work: () => Promise<T>): Promise<T> {
    this.#scan();
    const before = this.#lookAtAll();
    return this.#services.vevaviFileScan.asAgent(this.#vevaviId, async () => {
      try {
        return await work();
      } finally {
        this.#scan();
        this.#takeOverFiles(before);
      }
    });
  }

  #takeOverFiles(before: Map<string, LookedAt>): void {
    const after = this.#lookAtAll();
    const changedIds = [...after].flatMap(([id, { card }]) =>
      before.get(id)?.card.content === card.content ? [] : id,
    );
    const revisions = this.#services.vevaviDocuments.listNodeRevisions(changedIds);
    const ownIds = changedIds.filter((id) => {
      const currentId = after.get(id)!.node.currentRevisionId;
      return revisions.get(id)?.find((revision) => revision.id === currentId)?.origin === 'external';
    });
    this.#takeOver(before, after, new Set(ownIds));
  }

  /** What a tool has put on cards, the agent has made. */
  noteFilled(nodeIds: readonly string[]): void {
    for (const [nodeId, { card }] of this.#look(nodeIds)) {
      const { x, y } = this.#latest(nodeId) ?? card;
      this.#know(nodeId, { ...card, x, y, isRead: true });
    }
  }

  /** Refuses to replace what the agent does not know as it is now, and tells it. */
  requireKnown(nodeIds: readonly string[]): void {
    const unknown = this.findUnknown(nodeIds);
    if (unknown) throw new Error(unknown.reason);
  }

  /** The cards that the agent does not know as they are now, and what it is told in place of replacing them. */
  findUnknown(nodeIds: readonly string[]): { nodeIds: string[]; reason: string } | undefined {
    const unknown = [...this.#look(nodeIds)].filter(([nodeId, { card }]) => {
      const known = this.#heard?.get(nodeId);
      return card.content !== '' && !(known?.isRead && known.content === card.content);
    });
    if (unknown.length === 0) return undefined;
    const reasons = unknown.map(([nodeId, found]) => {
      const { card, node } = found;
      const { state, isWhole } = stateOfCard(
        node,
        cardFile({ services: this.#services, vevaviId: this.#vevaviId }, nodeId).projectFile?.projectRelativePath,
      );
      const known = this.#heard?.get(nodeId);
      this.#tell(found, isWhole);
      const isChanged = known !== undefined && known.content !== card.content;
      const reason = isChanged
        ? 'The user has changed this card since you read it'
        : 'You have not read all of this card';
      return `${reason}: ${nodeId}. ${state}`;
    });
    return {
      nodeIds: unknown.map(([nodeId]) => nodeId),
      reason: `${reasons.join('\n')}\nNothing was written there. Write it again, with all that should stay`,
    };
  }

  /** Refuses to have a draft made from cards that the user has changed since the agent last heard of them, and tells it. */
  requireKnownSources(nodeId: string): void {
    const found = this.#look([nodeId]).get(nodeId);
    const known = this.#heard?.get(nodeId);
    if (!found || !known || hasSameSources(known, found.card)) return;
    this.#tell(found, false);
    throw outdatedOrder(
      `The user has changed the references of this card: ${nodeId}. It is made ${describeSources(this.#named(found.card.sources))} now`,
    );
  }

  #named(nodeIds: readonly string[] = []): NamedCard[] {
    return [...this.#look(nodeIds)].map(([nodeId, { card }]) => ({ nodeId, title: card.title }));
  }

  /** Tells which cards the user has deleted since the agent last heard of them. */
  findDeletedByUser(nodeIds: readonly string[]): string[] {
    const present = this.#look(nodeIds);
    const deleted = nodeIds.filter((id) => this.#heard?.has(id) && !present.has(id));
    if (deleted.length > 0 && deleted.length === nodeIds.length) {
      throw new Error(`The user has deleted ${deleted.join(', ')}. Go on without`);
    }
    return deleted;
  }

  /** Tells where cards stand that the user has moved since the agent last heard of them. */
  takeMovedByUser(nodeIds: readonly string[]): VevaviNodeMove[] {
    return [...this.#look(nodeIds)].flatMap(([nodeId, { card }]) => {
      const known = this.#heard?.get(nodeId);
      if (!known || isAtSamePlace(known, card)) return [];
      const { x, y } = card;
      this.#told.set(nodeId, { ...(this.#latest(nodeId) ?? known), x, y });
      return [{ nodeId, x, y }];
    });
  }

  /** Tells which of these cards stand where the agent does not know of them. */
  findPlacedByOthers(nodes: readonly VevaviDocumentNode[]): ReadonlySet<string> {
    const heard = this.#heard;
    if (!heard) return new Set();
    const isKnownThere = (node: VevaviDocumentNode) => {
      const known = heard.get(node.id);
      const looks = looksOf(node);
      return known !== undefined && isAtSamePlace(known, looks) && hasSameSize(known, looks);
    };
    return new Set(nodes.flatMap((node) => (isKnownThere(node) ? [] : node.id)));
  }

  #findFolder(): string | undefined {
    try {
      return this.#services.vevaviWorkspacePersistence.get(this.#vevaviId)?.directory;
    } catch {
      // It is away with its drive, and comes back under the name that it had.
      return undefined;
    }
  }

  /** Files that somebody has put into the folder of the canvas, or changed there, are cards from now on. */
  #scan(): void {
    try {
      this.#services.vevaviFileScan.scan(this.#vevaviId);
    } catch (error) {
      // They are there all the same, and the next read of the canvas tries again.
      console.error(`[Agent Runtime] New files of Vevavi ${this.#vevaviId} could not be shown yet`, error);
    }
  }

  /** Never called within a change, which could still be taken back: its revision would then stand for another canvas. */
  #lookAtAll(): Map<string, LookedAt> {
    const { vevaviDocuments } = this.#services;
    const revision = vevaviDocuments.getDocumentRevision(this.#vevaviId);
    if (this.#lastLook?.revision !== revision) {
      this.#lastLook = { revision, cards: this.#lookAt(vevaviDocuments.listActiveDocumentNodes(this.#vevaviId)) };
    }
    return this.#lastLook.cards;
  }

  #look(nodeIds: readonly string[]): Map<string, LookedAt> {
    const { vevaviDocuments } = this.#services;
    return this.#lookAt(nodeIds.flatMap((id) => vevaviDocuments.findActiveDocumentNode(this.#vevaviId, id) ?? []));
  }

  #lookAt(nodes: readonly VevaviDocumentNode[]): Map<string, LookedAt> {
    const { vevaviDocuments } = this.#services;
    const relations = nodes.some(draftOf) ? vevaviDocuments.listEdges(this.#vevaviId) : [];
    const groupIds = nodes.flatMap(({ id, kind }) => (kind === 'group' ? id : []));
    const members = groupIds.length > 0 ? vevaviDocuments.listActiveGroupMembers(this.#vevaviId, groupIds) : [];
    return new Map(
      nodes.flatMap((node): [string, LookedAt][] => {
        const { id, kind } = node;
        if (kind === 'operation') return [];
        const idsOfMembers = members.flatMap((member) => (member.groupId === id ? member.id : [])).sort();
        if (kind === 'group') return [[id, { node, card: groupOf(node, idsOfMembers) }]];
        const sources = relations.flatMap(({ source, target }) => (target === id ? source : []));
        return [[id, { node, card: cardOf(node, this.#usable(sources)) }]];
      }),
    );
  }

  /** Operations come and go with the work of agents, and nothing is made from a deleted card. */
  #usable(nodeIds: readonly string[]): string[] {
    return nodeIds.filter((id) => {
      const kind = this.#services.vevaviDocuments.findActiveDocumentNode(this.#vevaviId, id)?.kind;
      return kind !== undefined && kind !== 'operation';
    });
  }

  /** Cards of a copied project have other ids than its conversations know. Deleted ones still have their rows. */
  #isOfAnotherCopy(): boolean {
    const knownIds = [...(this.#heard?.keys() ?? [])];
    return (
      knownIds.length > 0 && this.#services.vevaviDocuments.findDocumentNodes(this.#vevaviId, knownIds).length === 0
    );
  }

  #latest(nodeId: string): KnownCard | undefined {
    return this.#told.has(nodeId) ? this.#told.get(nodeId) : this.#heard?.get(nodeId);
  }

  /** What else had changed on these cards is still to be told. */
  #takeOver(before: Map<string, LookedAt>, after: Map<string, LookedAt>, contentIds?: ReadonlySet<string>): void {
    for (const nodeId of new Set([...before.keys(), ...after.keys()])) {
      const [was, is, known] = [before.get(nodeId)?.card, after.get(nodeId)?.card, this.#latest(nodeId)];
      if (contentIds && !contentIds.has(nodeId)) continue;
      if (!was && is) this.#know(nodeId, { ...is, isRead: true });
      else if (!is) this.#know(nodeId, undefined);
      else if (was && known && !isSame(was, is)) {
        const isRead = was.content === '' || (known.isRead && [was.content, is.content].includes(known.content));
        const { isRead: _, ...before } = known;
        this.#know(nodeId, { ...before, ...changesBetween(was, is), ...(isRead && { isRead: true }) });
      }
    }
  }

  #know(nodeId: string, card: KnownCard | undefined): void {
    this.#told.delete(nodeId);
    this.#hear(nodeId, card);
  }

  #hear(nodeId: string, card: KnownCard | undefined): void {
    this.#heard ??= new Map();
    if (card) this.#heard.set(nodeId, card);
    else this.#heard.delete(nodeId);
    this.#unkept.add(nodeId);
  }
}

function looksOf({ x, y, data: { title = '', width, height } }: VevaviDocumentNode) {
  const size = width && height ? `${width} × ${height}` : 'its own';
  return { title, x: Math.round(x), y: Math.round(y), size };
}

function cardOf(node: VevaviDocumentNode, sources: string[]): KnownCard {
  const { description = '' } = node.data;
  const looks = looksOf(node);
  const draft = draftOf(node);
  if (draft) {
    const { prompt = '', generation } = draft;
    return {
      ...looks,
      content: prompt.trim() && sha256Hex(prompt.trim()),
      sources,
      ...(generation && { settings: sha256Hex(JSON.stringify(generation)) }),
    };
  }
  const version = node.currentRevisionId ?? node.data.items?.[0]?.assetRef?.versionId;
  return { ...looks, content: version ?? (description && sha256Hex(description)) };
}

/** A group has no place of its own here: its frame follows its cards, whose places are told. */
const groupOf = ({ data }: VevaviDocumentNode, members: string[]): KnownCard => ({
  title: data.title ?? '',
  x: 0,
  y: 0,
  content: '',
  members,
});

const isAtSamePlace = (one: Point, other: Point) => one.x === other.x && one.y === other.y;

const hasSameSize = ({ size: one }: Pick<KnownCard, 'size'>, { size: other }: Pick<KnownCard, 'size'>) =>
  !one || !other || one === other;

const hasSameSources = ({ sources: one }: KnownCard, { sources: other }: KnownCard) =>
  !one || !other || one.join() === other.join();

const isSame = (one: KnownCard, other: KnownCard) =>
  one.title === other.title &&
  isAtSamePlace(one, other) &&
  hasSameSize(one, other) &&
  one.content === other.content &&
  one.settings === other.settings &&
  hasSameSources(one, other) &&
  one.members?.join() === other.members?.join();

function changesBetween(was: KnownCard, is: KnownCard): Partial<KnownCard> {
  const names = Object.keys({ ...was, ...is }) as (keyof KnownCard)[];
  return Object.fromEntries(
    names.flatMap((name) => (String(was[name]) === String(is[name]) ? [] : [[name, is[name]]])),
  );
}

interface CardsRecord {
  knownCards: Record<string, KnownCard | null>;
  folder?: string;
}

const isCardsRecord = (record: unknown): record is CardsRecord => isRecord(record) && isRecord(record.knownCards);
