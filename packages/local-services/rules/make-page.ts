import { records } from '../chat/chat-request.js';
import { textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import type { CardInput } from './application-blocks.js';
import { placedCard, readCanvas } from './arrange-cards.js';
import { firstWords } from './card-text.js';
import { refersBack } from './clear-wishes.js';
import { contentIn } from './goal.js';
import { type Frame, gap, inReadingOrder, overlap } from './lay-out-cards.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';
import { blankIn, capitalized, topicIn, withTopic } from './topic.js';

/** A command may have 12,000 characters, and signs that it has to quote become longer. */
const pieces = /.{1,8000}/gsu;
const fileEnding = /\.\w{3,4}$/;
/** What Markdown writes before a line or around words. */
const marks = /^(?:#+|[-*]) |\*+/gm;
/** The first line of a text that is a heading. */
const heading = /^# (.{1,80})(?:\n|$)/;
/** What films and sounds may take together of the 48 MB of a page, in which they are written out. */
const mostPlayedBytes = 30 * 1024 ** 2;

interface Medium {
  kind: 'image' | 'video' | 'audio';
  path: string;
  caption: string;
  notes: string[];
  place: Frame;
}

interface PageContent {
  /** The first text with a heading. */
  lead: string;
  media: Medium[];
  notes: string[];
  /** The titles of what a page cannot show. */
  unfit: string[];
}

/** Shows the selected cards, or all of them, on a page of their own, and puts that on the canvas. */
export function makePage(task: Task): ChatPart[] {
  const { canvas, language } = task;
  const { say } = language;
  const selected = canvas.selection.map(({ nodeId }) => nodeId);
  const otherwise = [{ text: say.noAnswer }];
  const { nodes, nextPage: cursor } = readCanvas(task);
  if (cursor !== undefined) {
    const wanted = { includeItems: true, cursor, limit: 100, ...(selected.length > 0 && { nodeIds: selected }) };
    return callTool(task, tools.inspect, wanted) ?? otherwise;
  }
  const cards = contentOf(nodes, canvas.selection);
  const title = titleOf(task, cards);
  const isEmpty = !cards.lead && cards.media.length + cards.notes.length === 0;
  const content = isEmpty ? { ...cards, notes: greetingsOf(title, language) } : cards;
  // What others get is a copy, which publishing makes.
  const name = firstWords(title).replace(/[^\p{L}\p{N} -]/gu, '');
  const file = `pages/${name.trim() || 'page'}.html`;
  if (resultsOf(task, tools.publish).length > 0) {
    const left = cards.unfit.length > 0 ? [say.notOnPage(cards.unfit)] : [];
    return [{ text: [say.placed(title), ...left].join(blankIn(language)) }];
  }
  const { length: written } = resultsOf(task, 'bash');
  const piece = pageOf(title, content, language.code).match(pieces)?.[written];
  if (piece) {
    const command = `mkdir -p pages && printf %s ${quoted(piece)} ${written ? '>>' : '>'} ${quoted(file)}`;
    return callTool(task, 'bash', { command }) ?? otherwise;
  }
  return callTool(task, tools.publish, { projectRelativePath: file, title }) ?? otherwise;
}

function contentOf(nodes: readonly Record<string, unknown>[], selection: readonly CardInput[]): PageContent {
  const content: PageContent = { lead: '', media: [], notes: [], unfit: [] };
  const cards = inReadingOrder(nodes.map((node) => ({ ...placedCard(node), node })));
  let playedBytes = 0;
  for (const { node, ...place } of cards) {
    const title = textMember(node, 'title') ?? '';
    for (const { kind, projectFile, size } of records(node.items)) {
      const path = textMember(projectFile, 'projectRelativePath');
      const isPlayed = kind === 'video' || kind === 'audio';
      const bytes = isPlayed ? Number(size ?? 0) : 0;
      if (path && (isPlayed || kind === 'image') && playedBytes + bytes <= mostPlayedBytes) {
        playedBytes += bytes;
        content.media.push({ kind, path, caption: title.replace(fileEnding, ''), notes: [], place });
      } else content.unfit.push(title);
    }
  }
  for (const { node, y, ...place } of cards) {
    // Of a selected card the whole text is known, with its lines.
    const selected = selection.find(({ nodeId }) => nodeId === node.id)?.description;
    const text = selected || (textMember(node, 'description') ?? textMember(node, 'title'));
    if (!text || records(node.items).length > 0) continue;
    const above = content.media.find((medium) => overlap({ ...place, y: y - gap }, medium.place));
    if (!content.lead && heading.test(text)) content.lead = text;
    else (above ?? content).notes.push(text);
  }
  return content;
}

/** What the user calls the page, or else what stands on it. */
function titleOf({ events, language, canvas, about }: Task, { lead, media, notes }: PageContent): string {
  const [only, ...others] = canvas.selection;
  const card = others.length === 0 ? only?.title.replace(fileEnding, '') : undefined;
  const [words = ''] = wordsIn(events);
  // "A page called “Spring tea”"
  const named = contentIn(words) ?? topicIn(words, language, 'page')?.split(/[,，、]/)[0];
  // "A page about this lighthouse" is called like its card.
  const topic = named && card && refersBack.test(named) ? card : named;
  // What was spoken of before may be none of the selected cards.
  const told = topic || card || (only ? undefined : about);
  const [, headline] = heading.exec(lead) ?? [];
  if (!told && headline) return headlineOf(headline);
  const [beginning] = notes.map((note) => note.replace(marks, ''));
  return capitalized(firstWords(told || beginning || media[0]?.caption || language.say.newPage));
}

const headlineOf = (line: string): string => capitalized(line.replace(marks, ''));

/** Something to read on the page of an empty canvas. */
const greetingsOf = (title: string, { writings }: Task['language']): string[] =>
  withTopic(writings.at(-1)?.[1] ?? '', title).split('\n\n');

const styles = `body { margin: 0; padding: 6vw; background: #12182b; color: #f6efe2; font: 18px/1.5 Georgia, serif; }
h1 { margin: 0 0 1em; font-size: 48px; line-height: 1.1; }
p { max-width: 40em; white-space: pre-line; }
em { font-style: normal; opacity: 0.75; }
.media { display: grid; grid-template-columns: repeat(auto-fit, minmax(240px, 1fr)); gap: 32px; margin: 48px 0; }
figure { margin: 0; }
img, video, audio { display: block; width: 100%; border-radius: 6px; }
figcaption { margin-top: 8px; font-size: 15px; opacity: 0.75; }`;

const pageOf = (title: string, { lead, media, notes }: PageContent, language: string): string => `<!doctype html>
<html lang="${language}">
<head><meta charset="utf-8"><title>${escaped(title)}</title><style>${styles}</style></head>
<body>
<h1>${escaped(title)}</h1>
${paragraphs(lead ? [lead] : [], title)}
<div class="media">
${media.map(figureOf).join('\n')}
</div>
${paragraphs(notes, title)}
</body>
</html>`;

const figureOf = ({ kind, path, caption, notes }: Medium): string => {
  const address = escaped(`../${path.split('/').map(encodeURIComponent).join('/')}`);
  const medium =
    kind === 'image'
      ? `<img alt="${escaped(caption)}" src="${address}">`
      : `<${kind} controls src="${address}"></${kind}>`;
  return `<figure>${medium}<figcaption>${escaped(caption)}</figcaption>${paragraphs(notes, caption)}</figure>`;
};

const paragraphs = (notes: string[], title: string) =>
  notes.map((note) => `<p>${formatted(note, title)}</p>`).join('\n');

/** Rows of tables as lines, as on cards: "who · what". */
const asLines = (text: string): string => {
  const lineOf = (cells: string) =>
    cells
      .split('|')
      .map((cell) => cell.trim())
      .join(' · ');
  return text
    .replace(/^\|(.+)\| *\n\|[ :|-]+$/gm, (_, cells: string) => `**${lineOf(cells)}**`)
    .replace(/^\|(.+)\| *$/gm, (_, cells: string) => lineOf(cells));
};

/** The Markdown that cards mostly have: headings, strong words, quotations, lists and tables. The title stands on the page already. */
function formatted(note: string, title: string): string {
  const [line = '', first = ''] = /^(.+)\n+/.exec(note) ?? [];
  const text = headlineOf(first) === title ? note.slice(line.length) : note;
  return escaped(asLines(text).trim().replace(/^> /gm, ''))
    .replace(/^#+ (.+)$/gm, '<strong>$1</strong>')
    .replace(/\*\*(.+?)\*\*/g, '<strong>$1</strong>')
    .replace(/\*(\S.*?)\*/g, '<em>$1</em>')
    .replace(/^[-*] /gm, '• ');
}

const quoted = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`;
const escaped = (text: string): string => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
