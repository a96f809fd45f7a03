import { parseRecord, records } from '../chat/chat-request.js';
import { isRecord, textMember } from '../http/service-route.js';

/** A card as the application describes it to the model. */
export interface CardInput {
  nodeId: string;
  title: string;
  description: string;
  /** The version ids of those that it shows. */
  pictures: string[];
}

export interface CanvasRequest {
  /** The card whose own conversation this is. */
  target?: CardInput & { wantsPicture: boolean; wantsText: boolean };
  selection: CardInput[];
}

/** What the application adds to the user's words: blocks between a marker and the same marker with a slash. */
const block = /\[(AMBREL_[A-Z_]+)\]\s*(.*?)\s*\[\/\1\]/gs;
const steering = /\[USER_STEERING\]\s*(.*?)\s*\[\/USER_STEERING\].*/s;
const resuming = /^Continue the task left unfinished.*/s;
/** What was chosen at a card stands below the user's words. */
const settings = /\n\nUse these generation settings:.*/s;
const earlierConversation = /^.*<summary>.*<\/summary>/s;

/** The application tells what has become of a tool call after a crash. Nobody has said anything. */
export const isHostNote = (text: string): boolean => text.startsWith('[HOST_');

export interface UserWords {
  words: string;
  /** True for words that belong to the task that was under way, although an answer stands before them. */
  continues: boolean;
  wantsTitle: boolean;
  /** The user has said that generation needs no form. */
  isAutomatic: boolean;
  canvas?: CanvasRequest;
}

export function readUserWords(text: string): UserWords {
  const blocks = new Map([...text.matchAll(block)].map(([, name = '', content = '']) => [name, content]));
  const plain = text.replace(block, '').replace(earlierConversation, '');
  const said = steering.exec(plain)?.[1];
  const canvas = blocks.get('AMBREL_VEVAVI_SELECTION_UPDATE') ?? blocks.get('AMBREL_VEVAVI_REQUEST');
  return {
    words: (said ?? plain)
      .replace(resuming, '')
      .replace(settings, '')
      .replace(/\[\^\d+\]/g, '') // marks of selected cards within the text
      .trim(),
    continues: said !== undefined || resuming.test(plain),
    wantsTitle: blocks.has('AMBREL_SESSION_TITLE_REQUEST'),
    isAutomatic: /: automatic\b/.test(blocks.get('AMBREL_GENERATION_MODE') ?? ''),
    ...(canvas ? { canvas: readCanvasRequest(canvas) } : {}),
  };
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

const cardInput = (card: Record<string, unknown>): CardInput => ({
  nodeId: textMember(card, 'nodeId') ?? '',
  title: textMember(card, 'title') ?? '',
  description: textMember(card, 'description') ?? '',
  pictures: records(card.assets).flatMap((asset) =>
    asset.kind === 'image' ? (textMember(asset, 'assetVersionId') ?? []) : [],
  ),
});
