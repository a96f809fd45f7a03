import { mediaKinds } from '../files/media-formats.js';
import { isRecord } from '../values/is-record.js';
import type { ArtifactItem } from './assets.js';
import { aspectRatio, isImageGenerationBrief } from './image-generation-brief.js';
import { isRequestedKind } from './requested-kinds.js';
import {
  anything,
  exactRecord,
  flag,
  id,
  leftToService,
  list,
  number,
  oneOf,
  optional,
  record,
  shaped,
  type Test,
  text,
  type ValueOf,
  type ValueTest,
  wholeNumber,
  within,
  words,
} from './value-tests.js';

/**
 * How far a member goes with a copy of its card: into files that may be read on any machine, to other canvases here, or not
 * at all.
 */
type Reach = 'anywhere' | 'here' | 'nowhere';

/**
 * What a member says something about: the card itself, its content, or the file that holds the content. Undo takes back what
 * was done to the card, also after another program has written the content.
 */
type Subject = 'card' | 'content' | 'file';

interface CardMember {
  /** A file from elsewhere must pass it. Of stored data only the kind is asked, and what is of another kind is left out. */
  readonly test: ValueTest;
  readonly reach: Reach;
}
type ValuesIn<Members extends Readonly<Record<string, CardMember>>> = {
  -readonly [Name in keyof Members]?: ValueOf<Members[Name]['test']>;
};

const anyText = text();
const anyRecord = record({});
/** Whoever reads it from stored data looks at it first. */
const unsure = <T>(inFiles: Test<T> = shaped<T>(anything)) => leftToService(inFiles);

/** The limits of chosen widths and heights. */
export const cardLengths = { least: 24, most: 10_000 };
const length = leftToService(number(cardLengths.least, cardLengths.most), Number.isFinite);

/** Settings of a draft, which also come from agents and from files that were made elsewhere. */
export const generationFields = {
  kind: oneOf('text', 'image', 'video'),
  model: optional(words(200)),
  aspectRatio: optional(aspectRatio),
  resolution: optional(oneOf('1K', '2K', '4K', '720p', '1080p')),
  durationSeconds: optional(wholeNumber(1, 120)),
};
const parameters = within(shaped<Record<string, string>>(anyRecord), (given) =>
  Object.entries(given).every(([name, setting]) => name.length >= 1 && name.length <= 80 && text(240)(setting)),
);
export const generationSpec = record({ ...generationFields, parameters: optional(parameters) });

export const draftImageTransform = record({
  mode: oneOf('resize', 'crop', 'split', 'upscale', 'orient'),
  sourceVersionId: anyText,
});
export const draftApiTool = exactRecord({ kind: oneOf('remove-background', 'expand-image'), sourceVersionId: id() });

/** Width and height of the picture that a tool makes. Its card has that shape from the beginning. */
export const draftShape = exactRecord({ width: wholeNumber(1), height: wholeNumber(1) });
/** The card is larger than at first where somebody has enlarged the picture from which it is made. */
const shapeOfCard = exactRecord({ width: wholeNumber(1), height: wholeNumber(1), cardWidth: optional(wholeNumber(1)) });

export const draftPromptLength = 12_000;
/** What a draft keeps for making its content. */
export const draftMembers = {
  prompt: { test: text(draftPromptLength), reach: 'anywhere' },
  requestedKind: { test: isRequestedKind, reach: 'anywhere' },
  generation: { test: leftToService(generationSpec, isReadableGeneration), reach: 'anywhere' },
  imageTransform: { test: leftToService(draftImageTransform, anyRecord), reach: 'here' },
  apiTool: { test: leftToService(draftApiTool, anyRecord), reach: 'here' },
  shape: { test: leftToService(shapeOfCard, anyRecord), reach: 'here' },
} as const satisfies Record<string, CardMember>;
export type VevaviNodeDraft = ValuesIn<typeof draftMembers>;

export const isItemSide = wholeNumber(1, 65_536);
const side = optional(unsure(isItemSide));
export const itemNameLength = 500;
export const cardItem = record({
  id: id(240),
  name: words(itemNameLength),
  kind: leftToService(oneOf(...mediaKinds), anyText),
  width: side,
  height: side,
});

export const cardTitleLength = 300;
/** Everything that a card holds. Types and checks come from here; members that nobody describes stay as they are. */
export const cardMembers = {
  title: { test: text(cardTitleLength), reach: 'anywhere', of: 'content' },
  // That title, where it is known that somebody has given it: no content takes it away, even one that it could be from.
  givenTitle: { test: unsure<string>(), reach: 'anywhere', of: 'content' },
  description: { test: anyText, reach: 'anywhere', of: 'content' },
  eyebrow: { test: anyText, reach: 'anywhere', of: 'content' },
  badge: { test: anyText, reach: 'anywhere', of: 'content' },
  // What comes next at a finished card, where it is not what the card was made with.
  prompt: { test: anyText, reach: 'anywhere', of: 'content' },
  nextGeneration: { test: leftToService(generationSpec, isReadableGeneration), reach: 'anywhere', of: 'content' },
  width: { test: length, reach: 'anywhere', of: 'card' },
  height: { test: length, reach: 'anywhere', of: 'card' },
  resizeMode: { test: unsure(oneOf('preserve', 'free')), reach: 'anywhere', of: 'card' },
  // Until it is resized, the card of a text is no wider than its words. Others have the usual width.
  fitsWords: { test: unsure(flag), reach: 'anywhere', of: 'content' },
  // A card lies above those of lower layers. Without one it is in the lowest, 0.
  layer: { test: leftToService(wholeNumber(0), Number.isSafeInteger), reach: 'anywhere', of: 'card' },
  generation: { test: unsure(isImageGenerationBrief), reach: 'anywhere', of: 'content' },
  contentKind: { test: leftToService(oneOf('text', ...mediaKinds), anyText), reach: 'anywhere', of: 'content' },
  draft: {
    test: leftToService(shaped<VevaviNodeDraft>(optionalMembers(draftMembers)), anyRecord),
    reach: 'anywhere',
    of: 'content',
  },
  items: { test: shaped<ArtifactItem[]>(list(cardItem)), reach: 'anywhere', of: 'file' },
  previewUrl: { test: unsure<string>(), reach: 'nowhere', of: 'content' },
  localPath: { test: unsure<string>(), reach: 'nowhere', of: 'file' },
  // Of groups.
  collapsed: { test: unsure(flag), reach: 'anywhere', of: 'card' },
  // The layer of its ground while it is open. Without one it lies below all cards.
  openLayer: { test: leftToService(wholeNumber(0), Number.isSafeInteger), reach: 'anywhere', of: 'card' },
  // The user has made it just now, and has still to name it.
  isUnnamed: { test: unsure(flag), reach: 'nowhere', of: 'content' },
  groupMemberCount: { test: leftToService(wholeNumber(0), Number.isFinite), reach: 'anywhere', of: 'card' },
  // Of cards that show the work of an agent, or came from it.
  status: { test: unsure<string>(), reach: 'anywhere', of: 'content' },
  progress: { test: unsure<number>(), reach: 'anywhere', of: 'content' },
  tool: { test: unsure<string>(), reach: 'anywhere', of: 'content' },
  provider: { test: unsure<string>(), reach: 'anywhere', of: 'content' },
  agentRunId: { test: unsure<string>(), reach: 'nowhere', of: 'content' },
  agentToolCallId: { test: unsure<string>(), reach: 'nowhere', of: 'content' },
  referenceArtifactItemId: { test: unsure<string>(), reach: 'here', of: 'content' },
} as const satisfies Record<string, CardMember & { readonly of: Subject }>;
export type VevaviNodeData = ValuesIn<typeof cardMembers> & { title: string };

export function cardMembersOf(subject: Subject): readonly string[] {
  return Object.entries(cardMembers).flatMap(([name, { of }]) => (of === subject ? [name] : []));
}

/** How far each member of an item travels: most hold only where its file lies. */
const itemReach: Readonly<Record<keyof ArtifactItem, Reach>> = {
  id: 'anywhere',
  name: 'anywhere',
  kind: 'anywhere',
  size: 'anywhere',
  width: 'anywhere',
  height: 'anywhere',
  // By which the file is found again where somebody has it.
  contentHash: 'anywhere',
  assetRef: 'here',
  version: 'here',
  versionFamilyId: 'here',
  versionHistory: 'here',
  parentItemIds: 'here',
  parentItemCount: 'here',
  verificationStatus: 'here',
  isDamaged: 'anywhere',
  isMoving: 'anywhere',
  downloadable: 'here',
  localPath: 'nowhere',
  projectFile: 'nowhere',
  previewUrl: 'nowhere',
  previewText: 'nowhere',
  exportToken: 'nowhere',
};

/** The names that a copy of a card leaves out, at whatever depth. */
export function membersLeftOut(copy: 'for any machine' | 'for this machine'): ReadonlySet<string> {
  const reaches = Object.entries({ ...cardMembers, ...draftMembers }).map(([name, { reach }]) => [name, reach]);
  const goes = (reach: string) => reach === 'anywhere' || (reach === 'here' && copy === 'for this machine');
  return new Set([...reaches, ...Object.entries(itemReach)].flatMap(([name, reach]) => (goes(reach!) ? [] : [name!])));
}

function optionalMembers(members: Readonly<Record<string, CardMember>>) {
  return record(Object.fromEntries(Object.entries(members).map(([name, { test }]) => [name, optional(test)])));
}

function isReadableGeneration(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { model, resolution, parameters: settings } = value;
  return (
    (model === undefined || typeof model === 'string') &&
    [resolution, ...Object.values(settings ?? {})].every((setting) => typeof setting !== 'object')
  );
}
