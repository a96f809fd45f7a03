import { records } from '../chat/chat-request.js';
import { textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import { firstWords } from './card-text.js';
import { topicIn } from './goal.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

/** No page may embed more. */
const mostPictures = 12;
const mostNotes = 12;

interface PageContent {
  pictures: { versionId: string; caption: string }[];
  notes: string[];
}

/** Shows the selected cards, or all of them, on a page of their own, and puts that on the canvas. */
export function makePage(task: Task): ChatPart[] {
  const { canvas, language } = task;
  const { say } = language;
  const selected = canvas.selection.map(({ nodeId }) => nodeId);
  const otherwise = [{ text: say.noAnswer }];
  const [seen] = resultsOf(task, tools.inspect);
  if (!seen) {
    const wanted = { includeItems: true, limit: 100, ...(selected.length > 0 && { nodeIds: selected }) };
    return callTool(task, tools.inspect, wanted) ?? otherwise;
  }
  const content = contentOf(records(seen.result.nodes));
  const title = titleOf(task, content);
  const [published] = resultsOf(task, tools.publishPage);
  if (!published) return callTool(task, tools.publishPage, { title, html: pageOf(title, content) }) ?? otherwise;
  if (resultsOf(task, tools.place).length > 0) return [{ text: say.placed(title) }];
  return callTool(task, tools.place, { versionId: textMember(published.result.assetRef, 'versionId') }) ?? otherwise;
}

function contentOf(cards: Record<string, unknown>[]): PageContent {
  const pictures = cards.flatMap((card) =>
    records(card.items).flatMap(({ kind, assetRef }) => {
      const versionId = textMember(assetRef, 'versionId');
      const caption = textMember(card, 'description') ?? textMember(card, 'title') ?? '';
      return kind === 'image' && versionId ? [{ versionId, caption }] : [];
    }),
  );
  const notes = cards.flatMap((card) => {
    const text = textMember(card, 'description') ?? textMember(card, 'title');
    return text && records(card.items).length === 0 ? [text] : [];
  });
  return { pictures: pictures.slice(0, mostPictures), notes: notes.slice(0, mostNotes) };
}

function titleOf({ events, language }: Task, { notes }: PageContent): string {
  const words = events.flatMap((event) => ('said' in event ? [event.said] : []))[0] ?? '';
  const title = firstWords(topicIn(words, language) ?? notes[0] ?? language.say.newPage);
  return title.charAt(0).toUpperCase() + title.slice(1);
}

const pageOf = (title: string, { pictures, notes }: PageContent): string => `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<title>${escaped(title)}</title>
<style>
body { margin: 0; padding: 6vw; background: #12182b; color: #f6efe2; font: 18px/1.5 Georgia, serif; }
h1 { margin: 0 0 1em; font-size: 48px; line-height: 1.1; }
p { max-width: 40em; }
.pictures { display: grid; grid-template-columns: repeat(auto-fill, minmax(240px, 1fr)); gap: 32px; margin: 48px 0; }
figure { margin: 0; }
img { display: block; width: 100%; border-radius: 6px; }
figcaption { margin-top: 8px; font-size: 15px; opacity: 0.75; }
</style>
</head>
<body>
<h1>${escaped(title)}</h1>
<div class="pictures">
${pictures.map(figureOf).join('\n')}
</div>
${notes.map((note) => `<p>${escaped(note)}</p>`).join('\n')}
</body>
</html>`;

const figureOf = ({ versionId, caption }: PageContent['pictures'][number]): string =>
  `<figure><img src="{{asset:${versionId}}}" alt="${escaped(caption)}"><figcaption>${escaped(caption)}</figcaption></figure>`;

/** Braces too: in a card's text they name no picture. */
const escaped = (text: string): string => text.replace(/[&<>"'{}]/g, (character) => `&#${character.charCodeAt(0)};`);
