import { extname } from 'node:path';
import { type DefaultTreeAdapterTypes, parse } from 'parse5';
import { mediumWithoutNotes } from '../../platform/blank-media-notes.js';
import { copyPictureForOthers } from '../../platform/copy-for-others.js';
import { formatOfBytes } from '../../shared/files/media-formats.js';
import { charsetAndPolicy, viewport } from './secure-html-document.js';

type Element = DefaultTreeAdapterTypes.Element;

/** A file that the page shows, as the project has it. */
export interface PageFile {
  name: string;
  bytes: Uint8Array;
}

/** Addresses in the text of a page, and how that reads with others in their place. */
interface Place {
  start: number;
  end: number;
  addresses: string[];
  write(dataOf: (address: string) => string): string;
}

/** No browser on a phone shows a larger one. */
const mostPageBytes = 48 * 1024 ** 2;

/**
 * The page as others can open it: its pictures, films and fonts are within it, small enough for a phone and without what
 * cameras have noted in them, and it loads and runs nothing. `readFile` gives the file at an address in the page, or throws
 * why it cannot. What cannot be kept is refused in words by which the author of the page can mend it.
 */
export async function makePageSelfContained(
  html: string,
  readFile: (address: string) => Promise<PageFile>,
): Promise<string> {
  // Pictures may have a hundred times the length of the page.
  const { text, contents } = takeOutData(html);
  const document = parse(text, { sourceCodeLocationInfo: true, scriptingEnabled: false });
  const elements = elementsOf(document);
  const faults = new Set(elements.flatMap(faultsOf));
  const places = [...elements.flatMap(placesOf), ...commentsOf(document)].sort((one, other) => one.start - other.start);

  const data = new Map<string, string>();
  for (const address of new Set(places.flatMap(({ addresses }) => addresses))) {
    try {
      data.set(address, await embed(await readFile(address)));
    } catch (error) {
      faults.add(`${address.slice(0, 200)}: ${(error as Error).message}`);
    }
  }
  for (const [index, content] of contents.entries()) {
    try {
      contents[index] = await copyOfData(content);
    } catch (error) {
      faults.add((error as Error).message);
    }
  }
  if (faults.size > 0) throw refusal([...faults]);

  const edits = places.map((place) => ({ ...place, text: place.write((address) => data.get(address)!) }));
  const page = putBackData(withHead(applied(text, edits), elements.some(isViewport)), contents);
  const size = Buffer.byteLength(page);
  if (size > mostPageBytes) {
    throw refusal([`It has ${Math.ceil(size / 1024 ** 2)} MB, and may have 48: make its films and sounds smaller`]);
  }
  return page;
}

function refusal(faults: readonly string[]): Error {
  const reason = 'The page was not published, because others would not see it as it is meant';
  const list = faults.slice(0, 20).map((fault) => `\n- ${fault}`);
  return new Error(`${reason}. Mend this, and publish it again:${list.join('')}`);
}

function parentsOf(document: DefaultTreeAdapterTypes.Document): DefaultTreeAdapterTypes.ParentNode[] {
  const parents: DefaultTreeAdapterTypes.ParentNode[] = [document];
  for (const parent of parents) {
    if ('content' in parent) parents.push(parent.content);
    for (const node of parent.childNodes) if ('childNodes' in node) parents.push(node);
  }
  return parents;
}

const elementsOf = (document: DefaultTreeAdapterTypes.Document): Element[] =>
  parentsOf(document).filter((parent): parent is Element => 'tagName' in parent);

/** Nobody sees them, and they may say anything of the work. */
function commentsOf(document: DefaultTreeAdapterTypes.Document): Place[] {
  return parentsOf(document).flatMap(({ childNodes }) =>
    childNodes.flatMap((node) => {
      const { startOffset: start, endOffset: end } = node.sourceCodeLocation ?? {};
      const isComment = node.nodeName === '#comment' && start !== undefined && end !== undefined;
      return isComment ? [{ start, end, addresses: [], write: () => '' }] : [];
    }),
  );
}

const unfitElements: Readonly<Record<string, string>> = {
  script: 'pages run no scripts. Write what it does into the page, or show it with HTML and CSS',
  iframe: 'pages show no others within them. Write its content into the page',
  frame: 'pages show no others within them. Write its content into the page',
  object: 'use <img>, <video> or <audio>',
  embed: 'use <img>, <video> or <audio>',
  form: 'nobody would get what is written there. Name an address for mail instead',
  base: 'name each file by its own path',
  link: 'write styles into <style>, where url() may name fonts of the project, and leave out the rest',
};

function faultsOf({ tagName, attrs }: Element): string[] {
  const faults = attrs.flatMap(({ name, value }) => {
    if (name.startsWith('on')) return `${name} in <${tagName}>: pages run no scripts`;
    if (name === 'href' && /^\s*file:/i.test(value)) return `${value.slice(0, 200)}: others do not have this file`;
    const isScript = name === 'href' && /^\s*(?:java|vb)script:/i.test(value);
    if (isScript) return `${value.slice(0, 40)}: pages run no scripts`;
    const leadsAway = tagName === 'meta' && name === 'http-equiv' && /refresh/i.test(value);
    return leadsAway ? '<meta http-equiv="refresh">: pages stay where they are. Use a link' : [];
  });
  return tagName in unfitElements ? [`<${tagName}>: ${unfitElements[tagName]}`, ...faults] : faults;
}

const isViewport = ({ tagName, attrs }: Element): boolean =>
  tagName === 'meta' && attrs.some(({ name, value }) => name === 'name' && value.toLowerCase() === 'viewport');

/** Where an element names what it loads. */
function placesOf(element: Element): Place[] {
  const { tagName, attrs, sourceCodeLocation, childNodes } = element;
  if (tagName in unfitElements) return [];
  const places = attrs.flatMap(({ name, prefix, value }) => {
    const fullName = prefix ? `${prefix}:${name}` : name;
    const location = sourceCodeLocation?.attrs?.[fullName];
    const content = location && contentOfAttribute(tagName, name, value);
    if (!content?.addresses.length) return [];
    const write: Place['write'] = (dataOf) => `${fullName}="${escaped(content.write(dataOf))}"`;
    return { start: location!.startOffset, end: location!.endOffset, addresses: content.addresses, write };
  });
  const [styles] = tagName === 'style' ? childNodes : [];
  if (!styles || !('value' in styles) || !styles.sourceCodeLocation) return places;
  const { startOffset: start, endOffset: end } = styles.sourceCodeLocation;
  return [...places, { start, end, ...contentOfStyles(styles.value) }];
}

type Content = Pick<Place, 'addresses' | 'write'>;

function contentOfAttribute(tagName: string, name: string, value: string): Content | undefined {
  if (name === 'style') return contentOfStyles(value);
  const isLoaded =
    ['src', 'poster', 'background'].includes(name) || (name === 'href' && !['a', 'area'].includes(tagName));
  const address = name === 'srcset' ? largestOf(value) : isLoaded ? value.trim() : '';
  return isFile(address) ? { addresses: [address], write: (dataOf) => dataOf(address) } : undefined;
}

/** Chooses among the pictures that an element names for different screens. One copy serves them all. */
function largestOf(srcset: string): string {
  const pictures = srcset.split(/,\s+|(?<=\s[\d.]+[wx]),/).map((picture) => picture.trim().split(/\s+/));
  const size = ([, width]: readonly string[]) => Number.parseFloat(width ?? '1');
  const [largest] = pictures.sort((one, other) => size(other) - size(one));
  return largest![0]!.replace(/,$/, '');
}

/** Pictures for different screens may stand there by their names alone, each with its type. */
const styleAddress =
  /type\([^)]*\)|url\(\s*(?:"([^"]*)"|'([^']*)'|([^\s"')]+))\s*\)|(?:@import\s+|(?<=image-set\([^;{}]*))(?:"([^"]*)"|'([^']*)')/gi;

function contentOfStyles(styles: string): Content {
  const addressOf = (found: readonly (string | undefined)[]) =>
    found.slice(1, 6).find((part) => part !== undefined) ?? '';
  return {
    addresses: [...styles.matchAll(styleAddress)].map(addressOf).filter(isFile),
    write: (dataOf) =>
      styles.replace(styleAddress, (...found) => {
        const address = addressOf(found);
        return isFile(address) ? `url("${dataOf(address)}")` : found[0];
      }),
  };
}

/** What stands in the page itself needs no file. */
const isFile = (address: string): boolean => address !== '' && !/^(?:#|data:|about:)/i.test(address);

const escaped = (value: string): string => value.replaceAll('&', '&amp;').replaceAll('"', '&quot;');

function applied(text: string, edits: readonly { start: number; end: number; text: string }[]): string {
  let end = 0;
  const parts = edits.map((edit) => {
    const part = text.slice(end, edit.start) + edit.text;
    end = edit.end;
    return part;
  });
  return parts.join('') + text.slice(end);
}

/** The page with what browsers must know before anything else. It may be there already, since pages are published again. */
function withHead(text: string, hasViewport: boolean): string {
  const { childNodes } = parse(text, { sourceCodeLocationInfo: true, scriptingEnabled: false });
  const doctype = childNodes.find(({ nodeName }) => nodeName === '#documentType');
  const root = childNodes.find((node): node is Element => node.nodeName === 'html');
  const head = root?.childNodes.find((node): node is Element => node.nodeName === 'head');
  const before =
    head?.sourceCodeLocation?.startTag ?? root?.sourceCodeLocation?.startTag ?? doctype?.sourceCodeLocation;
  const offset = before?.endOffset ?? 0;
  const isKnown = text.startsWith(charsetAndPolicy, offset);
  const added = (isKnown ? '' : charsetAndPolicy) + (hasViewport ? '' : viewport);
  return (doctype ? '' : '<!doctype html>') + text.slice(0, offset) + added + text.slice(offset);
}

const dataStart = /data:[\w./+-]*(?:;[\w=.-]+)*;base64,/gi;

/** Leaves a short word in the place of each file that is written out in the page. */
function takeOutData(html: string): { text: string; contents: string[] } {
  const contents: string[] = [];
  let text = '';
  let end = 0;
  for (const { index } of html.matchAll(dataStart)) {
    if (index < end) continue;
    text += `${html.slice(end, index)}data:content-${contents.length};`;
    const quote = /["']/.exec(html[index - 1] ?? '')?.[0];
    const ending = quote ? new RegExp(quote, 'g') : /[\s<>()"'&]/g;
    ending.lastIndex = index;
    end = ending.exec(html)?.index ?? html.length;
    contents.push(html.slice(index, end));
  }
  return { text: text + html.slice(end), contents };
}

/** What is written out in a page is copied like every file that it names. */
export async function copyWrittenOutFiles(html: string): Promise<string> {
  const { text, contents } = takeOutData(html);
  return putBackData(text, await Promise.all(contents.map(copyOfData)));
}

const putBackData = (text: string, contents: readonly string[]): string =>
  text.replace(/data:content-(\d+);/g, (word, index: string) => contents[Number(index)] ?? word);

async function copyOfData(data: string): Promise<string> {
  const bytes = Buffer.from(data.slice(data.indexOf(',') + 1), 'base64');
  if (/^data:image\/svg/i.test(data)) return embed({ name: 'A drawing in the page.svg', bytes });
  const isMedium = (['image', 'video', 'audio'] as const).some((kind) => formatOfBytes(kind, bytes));
  return isMedium ? embed({ name: 'A picture in the page', bytes }) : data;
}

const otherTypes: Readonly<Record<string, string>> = {
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
};

async function embed({ name, bytes }: PageFile): Promise<string> {
  const picture = await copyPictureForOthers(bytes, { name, purpose: 'web' });
  if (picture) return addressOf(picture.contentType, picture.bytes);
  const medium = formatOfBytes('video', bytes) ?? formatOfBytes('audio', bytes);
  if (medium) return addressOf(medium.contentType, mediumWithoutNotes(bytes));
  const otherType = otherTypes[extname(name).toLowerCase()];
  if (otherType) {
    return addressOf(otherType, name.toLowerCase().endsWith('.svg') ? await drawingWithoutNotes(bytes) : bytes);
  }
  throw new Error('this is no picture, film, sound or font that browsers show');
}

/** Drawing programs write into the file who has drawn it, and where on their machine it lies. It may hold photos, too. */
async function drawingWithoutNotes(bytes: Uint8Array): Promise<Uint8Array> {
  const drawing = Buffer.from(bytes).toString('latin1');
  const notes = /<!--.*?-->|<metadata[\s>].*?<\/metadata>|\s(?:inkscape|sodipodi):[\w-]+=(?:"[^"]*"|'[^']*')/gs;
  return Buffer.from(await copyWrittenOutFiles(drawing.replace(notes, '')), 'latin1');
}

const addressOf = (contentType: string, bytes: Uint8Array): string =>
  `data:${contentType};base64,${Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')}`;
