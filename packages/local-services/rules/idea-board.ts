import { isRecord, textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import { type CardText, firstWords, madeCards } from './card-text.js';
import { numberIn } from './numbers.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';
import { objectIn, topicIn } from './topic.js';

const fewestIdeas = 3;
const usualIdeas = 5;
/** One more thing, in the middle of the task. */
const also =
  /\b(?:add|also|plus|too|auch|noch|außerdem|dazu|ajoute|aussi|encore|agrega|también|además)\b|añad|加|还有|另外|也|足して|それと/i;

/** Asks once, then makes all cards at once, so that they come in rows. What the user adds later goes on from there. */
export function ideaBoard(task: Task): ChatPart[] {
  const brief = readBrief(task);
  const { ideas, say } = task.language;
  const wanted = ideas(brief.topic).slice(0, brief.count).map(asCard);
  const question = resultsOf(task, tools.ask).length === 0 && askForBrief(task, brief);
  if (question) return question;

  const made = madeCards(task);
  const heading = made.length === 0 ? [{ title: say.ideasAbout(brief.topic), text: brief.topic }] : [];
  const missing = [...wanted, ...brief.extras].filter(({ title }) => !made.some((card) => card.title === title));
  const creation = [...heading, ...missing].flatMap((card) => callTool(task, tools.createCard, { ...card }) ?? []);
  if (creation.length > 0) return creation;
  return made.length > 0 ? [{ text: say.boardDone(wanted.length) }] : listCards(brief.topic, wanted, task);
}

interface Brief {
  topic: string;
  count: number;
  /** Further cards that the user asked for in between. */
  extras: CardText[];
}

/** What the user wants by now: later words and answers win over earlier ones. */
function readBrief({ events, language, canvas, about }: Task): Brief {
  const [wish = ''] = wordsIn(events);
  const named = objectIn(wish, language, 'board');
  // "The bakery film" tells something even where none was spoken of.
  const unknown = named?.includes(' ') ? named : language.say.anyTopic;
  const brief: Brief = { topic: canvas.selection[0]?.title || about || unknown, count: usualIdeas, extras: [] };
  const hear = (words: string, isWish: boolean) => {
    const topic = topicIn(words, language, 'board');
    const count = numberIn(topic ? words.replace(topic, '') : words);
    if (count) brief.count = Math.max(fewestIdeas, count);
    if (!isWish && also.test(words)) {
      brief.extras.push({ title: firstWords(topic ?? words), text: words });
    } else if (topic) brief.topic = topic;
  };
  for (const [index, event] of events.entries()) {
    if ('said' in event) hear(event.said, index === 0);
    else if (event.call.name === tools.ask && event.result) {
      const { values } = event.result;
      brief.topic = textMember(values, 'board.topic')?.trim() || brief.topic;
      if (isRecord(values)) brief.count = Number(values['board.count']) || brief.count;
    }
  }
  return brief;
}

function askForBrief(task: Task, { topic, count }: Brief): ChatPart[] | undefined {
  const { say, ideas } = task.language;
  const most = ideas('').length;
  const numbers = Array.from({ length: most - fewestIdeas + 1 }, (_, index) => String(fewestIdeas + index));
  const fields = [
    { id: 'topic', type: 'text', label: say.topic, value: topic },
    {
      id: 'count',
      type: 'segmented',
      label: say.howMany,
      value: String(Math.min(count, most)),
      options: numbers.map((value) => ({ value, label: value })),
    },
  ];
  const title = say.ideasAbout(topic);
  return callTool(task, tools.ask, { title, steps: [{ id: 'board', title, cost: 'free', fields }] });
}

/** Lists the ideas in a conversation without a canvas. */
function listCards(topic: string, cards: readonly CardText[], { language }: Task): ChatPart[] {
  const lines = cards.map(({ title, text }) => `- **${title}**${language.colon}${text}`);
  return [{ text: [`${language.say.ideasAbout(topic)}\n`, ...lines].join('\n') }];
}

const asCard = ([title, text]: readonly [string, string]): CardText => ({ title, text });
