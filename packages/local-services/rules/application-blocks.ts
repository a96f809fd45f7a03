import { parseRecord, records } from '../chat/chat-request.js';
import { isRecord, textMember } from '../http/service-route.js';

/** A card as the application describes it to the model. */
export interface CardInput {
  nodeId: string;
  title: string;
  description: string;
  /** The version ids of those that it shows. */
  pictures: string[];
  isPage?: boolean;
  /** Told for a card that is described, and still to be made. */
  isDraft?: boolean;
}

export interface CanvasRequest {
  /** The card whose own conversation this is. */
  target?: CardInput & { wantsPicture: boolean; wantsText: boolean };
  selection: CardInput[];
}

export const materialKinds = ['image', 'video', 'audio', 'html', 'file'] as const;

export interface Material {
  versionId: string;
  name: string;
  kind: (typeof materialKinds)[number];
  bytes: number;
  isFavorite: boolean;
  /** Some collection holds it. */
  isCollected: boolean;
}

/** What the user sees of the material library, or has selected there. */
export interface LibraryView {
  materials: Material[];
  isSelection: boolean;
  /** There may be more: further down, or hidden by what the user has chosen to see. */
  isPart: boolean;
}

/** What the application adds to the user's words: blocks between a marker and the same marker with a slash. */
const block = /\[(AMBREL_[A-Z_]+)\]\s*(.*?)\s*\[\/\1\]/gs;
const steering = /\[USER_STEERING\]\s*(.*?)\s*\[\/USER_STEERING\].*/s;
/** What the user wrote earlier, and nobody began. A line of the application stands above it. */
const failedRequest = /^\[AMBREL_FAILED_REQUEST\]\n.*?\n(.*)\n\[\/AMBREL_FAILED_REQUEST\]$/s;
const resuming = /^Continue the task left unfinished.*/s;
/** Cards that the user names within the text: "Make a page | with [^1] and [^2]". The selection tells which they are. */
const cardMarks = /(?:用\s*|\b(?:with|from|using)\s+)?\[\^\d+\](?:(?:\s|,|、|和|and\b)*\[\^\d+\])*/g;
/** What was chosen at a card stands below the user's words. */
const settings = /\n\nUse these generation settings:.*/s;
const earlierConversation = /^.*<summary>.*<\/summary>/s;

export const withoutBlocks = (text: string): string => text.replace(block, '');

/** The application tells what has become of a tool call after a crash. Nobody has said anything. */
export const isHostNote = (text: string): boolean => text.startsWith('[HOST_');

/** What holds for the words from when the application has said so. */
export interface Circumstances {
  /** Only in a conversation about the material library. */
  library?: LibraryView;
  wantsTitle?: true;
  /** The user has said that generation needs no form. */
  isAutomatic?: true;
  /** The user has said that they generate by themselves, and wants the cards alone. */
  wantsDrafts?: true;
}

export interface UserWords {
  words: string;
  /** True for words that belong to the task that was under way, although an answer stands before them. */
  continues: boolean;
  /** Sent with a selection of its own while the agent was at work. */
  isUpdate: boolean;
  canvas?: CanvasRequest;
  circumstances: Circumstances;
}

export function readUserWords(text: string): UserWords {
  const failed = failedRequest.exec(text)?.[1];
  if (failed !== undefined) return readUserWords(failed);
  const blocks = new Map([...text.matchAll(block)].map(([, name = '', content = '']) => [name, content]));
  const plain = text.replace(block, '').replace(earlierConversation, '');
  const said = steering.exec(plain)?.[1];
  const mode = blocks.get('AMBREL_GENERATION_MODE') ?? '';
  const wantsDrafts = /: manual\b/.test(mode);
  const library = readLibraryView(blocks.get('AMBREL_WORKSPACE_CONTEXT') ?? '');
  const update = blocks.get('AMBREL_VEVAVI_SELECTION_UPDATE');
  const canvas = update ?? blocks.get('AMBREL_VEVAVI_REQUEST');
  const words = (said ?? plain).replace(resuming, '').replace(settings, '').replace(cardMarks, '').trim();
  return {
    words: wantsDrafts ? withoutMode(words) : words,
    continues: said !== undefined || resuming.test(plain),
    isUpdate: update !== undefined,
    ...(canvas ? { canvas: readCanvasRequest(canvas) } : {}),
    circumstances: {
      ...(library && { library }),
      // Words with names of cards are the title as they stand, which the application gives by itself.
      ...(blocks.has('AMBREL_SESSION_TITLE_REQUEST') && plain.search(cardMarks) < 0 && { wantsTitle: true }),
      ...(/: automatic\b/.test(mode) && { isAutomatic: true }),
      ...(wantsDrafts && { wantsDrafts }),
    },
  };
}

/** "Four posters, drafts only" wants posters. */
function withoutMode(words: string): string {
  const clauses = words.replace(/^draft\b(?= (?!only))/i, 'make').split(/(?<=[,;:.!?，；：。！？\n])/);
  const others = clauses.filter((clause) => !/草稿|\bdrafts?\b|手动|\bmanual|生成|\bgenerat/i.test(clause)).join('');
  return others.replace(/[\s,;，；]+$/, '') || words;
}

function readCanvasRequest(json: string): CanvasRequest {
  const { request, target, inputs } = parseRecord(json) ?? {};
  const wantsPicture = textMember(request, 'requestedKind') === 'image';
  const wantsText = isRecord(request) && textMember(request.generation, 'kind') === 'text';
  return {
    selection: records(inputs).map(cardInput),
    ...(isRecord(target) ? { target: { ...cardInput(target), wantsPicture, wantsText } } : {}),
  };
}

function readLibraryView(json: string): LibraryView | undefined {
  const { context } = parseRecord(json) ?? {};
  if (!isRecord(context) || context.type !== 'material_library') return undefined;
  const { visibleItems, hasMore, activeCollection, view } = context;
  const { sort: _, ...filters } = isRecord(view) ? view : {};
  const selected = records(context.selectedItems);
  const isSelection = selected.length > 0;
  const isPartOfAll = hasMore === true || activeCollection !== undefined || Object.keys(filters).length > 0;
  return {
    materials: (isSelection ? selected : records(visibleItems)).map((item) => ({
      versionId: textMember(item, 'versionId') ?? '',
      name: textMember(item, 'name') ?? '',
      kind: materialKinds.find((kind) => kind === item.kind) ?? 'file',
      bytes: Number(item.totalBytes),
      isFavorite: item.favorite === true,
      isCollected: Array.isArray(item.collectionIds) && item.collectionIds.length > 0,
    })),
    isSelection,
    isPart: isSelection ? context.selectedCount !== undefined : isPartOfAll,
  };
}

/** What the application says of cards of which it knows nothing. */
const noDescription = /^(?:Local file|本地文件)$/;

const cardInput = (card: Record<string, unknown>): CardInput => ({
  nodeId: textMember(card, 'nodeId') ?? '',
  title: textMember(card, 'title') ?? '',
  description: (textMember(card, 'description') ?? '').replace(noDescription, ''),
  pictures: records(card.assets).flatMap((asset) =>
    asset.kind === 'image' ? (textMember(asset, 'assetVersionId') ?? []) : [],
  ),
  isPage: records(card.assets).some(({ kind }) => kind === 'html'),
  isDraft: isRecord(card.draft),
});
