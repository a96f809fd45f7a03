import { records } from '../chat/chat-request.js';
import { textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import type { CardInput } from './application-blocks.js';
import { placedCard, readCanvas } from './arrange-cards.js';
import { firstWords } from './card-text.js';
import { refersBack } from './clear-wishes.js';
import { contentIn } from './goal.js';
import { gap, overlap } from './lay-out-cards.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';
import { capitalized, topicIn, withTopic } from './topic.js';

/** A command may have 12,000 characters, and signs that it has to quote become longer. */
const pieces = /.{1,8000}/gsu;
const fileEnding = /\.\w{3,4}$/;
/** What Markdown writes before a line or around words. */
const marks = /^(?:#+|[-*]) |\*+/gm;

type PageContent = ReturnType<typeof contentOf>;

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
  const isEmpty = cards.pictures.length + cards.notes.length === 0;
  const content = isEmpty ? { ...cards, notes: greetingsOf(title, language) } : cards;
  // What others get is a copy, which publishing makes.
  const file = `pages/${title.replace(/[^\p{L}\p{N} -]/gu, '').trim() || 'page'}.html`;
  if (resultsOf(task, tools.publish).length > 0) return [{ text: say.placed(title) }];
  const { length: written } = resultsOf(task, 'bash');
  const piece = pageOf(title, content, language.code).match(pieces)?.[written];
  if (piece) {
    const command = `mkdir -p pages && printf %s ${quoted(piece)} ${written ? '>>' : '>'} ${quoted(file)}`;
    return callTool(task, 'bash', { command }) ?? otherwise;
  }
  return callTool(task, tools.publish, { projectRelativePath: file, title }) ?? otherwise;
}

function contentOf(cards: Record<string, unknown>[], selection: readonly CardInput[]) {
  const pictures = cards.flatMap((card) =>
    records(card.items).flatMap(({ kind, projectFile }) => {
      const path = textMember(projectFile, 'projectRelativePath');
      const caption = (textMember(card, 'title') ?? '').replace(fileEnding, '');
      return kind === 'image' && path ? [{ path, caption, notes: [] as string[], place: placedCard(card) }] : [];
    }),
  );
  const notes = cards.flatMap((card) => {
    // Of a selected card the whole text is known, with its lines.
    const selected = selection.find(({ nodeId }) => nodeId === card.id)?.description;
    const text = selected || (textMember(card, 'description') ?? textMember(card, 'title'));
    if (!text || records(card.items).length > 0) return [];
    const { y, ...place } = placedCard(card);
    const above = pictures.find((picture) => overlap({ ...place, y: y - gap }, picture.place));
    above?.notes.push(text);
    return above ? [] : [text];
  });
  return { pictures, notes };
}

function titleOf({ events, language, canvas, about }: Task, { notes }: PageContent): string {
  const [only, ...others] = canvas.selection;
  const card = others.length === 0 ? only?.title.replace(fileEnding, '') : undefined;
  const [words = ''] = wordsIn(events);
  // "A page called “Spring tea”"
  const named = contentIn(words) ?? topicIn(words, language, 'page')?.split(/[,，、]/)[0];
  // "A page about this lighthouse" is called like its card.
  const topic = named && card && refersBack.test(named) ? card : named;
  const [beginning] = notes.map((note) => note.replace(marks, ''));
  return capitalized(firstWords(topic || card || about || beginning || language.say.newPage));
}

/** Something to read on the page of an empty canvas. */
const greetingsOf = (title: string, { writings }: Task['language']): string[] =>
  withTopic(writings.at(-1)?.[1] ?? '', title).split('\n\n');

const styles = `body { margin: 0; padding: 6vw; background: #12182b; color: #f6efe2; font: 18px/1.5 Georgia, serif; }
h1 { margin: 0 0 1em; font-size: 48px; line-height: 1.1; }
p { max-width: 40em; white-space: pre-line; }
em { font-style: normal; opacity: 0.75; }
.pictures { display: grid; grid-template-columns: repeat(auto-fit, minmax(240px, 1fr)); gap: 32px; margin: 48px 0; }
figure { margin: 0; }
img { display: block; width: 100%; border-radius: 6px; }
figcaption { margin-top: 8px; font-size: 15px; opacity: 0.75; }`;

const pageOf = (title: string, { pictures, notes }: PageContent, language: string): string => `<!doctype html>
<html lang="${language}">
<head><meta charset="utf-8"><title>${escaped(title)}</title><style>${styles}</style></head>
<body>
<h1>${escaped(title)}</h1>
<div class="pictures">
${pictures.map(figureOf).join('\n')}
</div>
${paragraphs(notes, title)}
</body>
</html>`;

const figureOf = ({ path, caption, notes }: PageContent['pictures'][number]): string => {
  const address = path.split('/').map(encodeURIComponent).join('/');
  const image = `<img alt="${escaped(caption)}" src="../${escaped(address)}">`;
  return `<figure>${image}<figcaption>${escaped(caption)}</figcaption>${paragraphs(notes, caption)}</figure>`;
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
const formatted = (note: string, title: string): string =>
  escaped(
    asLines(note.startsWith(`# ${title}\n`) ? note.slice(title.length + 2) : note)
      .trim()
      .replace(/^> /gm, ''),
  )
    .replace(/^#+ (.+)$/gm, '<strong>$1</strong>')
    .replace(/\*\*(.+?)\*\*/g, '<strong>$1</strong>')
    .replace(/\*(\S.*?)\*/g, '<em>$1</em>')
    .replace(/^[-*] /gm, '• ');

const quoted = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`;
const escaped = (text: string): string => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
