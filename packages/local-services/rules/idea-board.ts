import { isRecord, textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import { arrangeCards } from './arrange-cards.js';
import { type CardText, firstWords, madeCards } from './card-text.js';
import { numberIn } from './numbers.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';
import { topicIn } from './topic.js';

const fewestIdeas = 3;
const usualIdeas = 5;
/** One more thing, in the middle of the task. */
const also =
  /\b(?:add|also|plus|too|auch|noch|außerdem|dazu|ajoute|aussi|encore|agrega|también|además)\b|añad|加|还有|另外|也|足して|それと/i;

/** Asks once, then makes card after card, so that what the user says in between still counts. */
export function ideaBoard(task: Task): ChatPart[] {
  const brief = readBrief(task);
  const { ideas, say } = task.language;
  const wanted = ideas(brief.topic).slice(0, brief.count).map(asCard);
  const done = [{ text: say.boardDone(wanted.length) }];
  const question = resultsOf(task, tools.ask).length === 0 && askForBrief(task, brief);
  if (question) return question;

  const made = madeCards(task);
  const isMade = ({ title }: CardText) => made.some((card) => card.title === title);
  const next = [...wanted, ...brief.extras].find((card) => !isMade(card));
  if (next) return callTool(task, tools.createCard, { ...next }) ?? listCards(brief.topic, wanted, task);

  // The heading comes last, when the topic can no longer change.
  const known = new Set([...ideas('').map(([title]) => title), ...brief.extras.map(({ title }) => title)]);
  const heading = made.find(({ title }) => !known.has(title));
  if (!heading)
    return callTool(task, tools.createCard, { title: say.ideasAbout(brief.topic), text: brief.topic }) ?? done;
  const ids = made.map(({ nodeId }) => nodeId);
  return connectTo(task, heading.nodeId, ids) ?? arrangeCards(task, ids) ?? done;
}

interface Brief {
  topic: string;
  count: number;
  /** Further cards that the user asked for in between. */
  extras: CardText[];
}

/** What the user wants by now: later words and answers win over earlier ones. */
function readBrief({ events, language, canvas, about }: Task): Brief {
  const spokenOf = canvas.selection[0]?.title || about || language.say.anyTopic;
  const brief: Brief = { topic: spokenOf, count: usualIdeas, extras: [] };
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

function connectTo(task: Task, heading: string, ids: readonly string[]): ChatPart[] | undefined {
  const connected = new Set(
    resultsOf(task, tools.connect).flatMap(({ arguments: { relations } }) =>
      Array.isArray(relations) ? relations.map((relation) => textMember(relation, 'target')) : [],
    ),
  );
  const open = ids.filter((id) => id !== heading && !connected.has(id));
  const relations = open.map((target) => ({ source: heading, target }));
  return relations.length > 0 ? callTool(task, tools.connect, { relations }) : undefined;
}

/** Lists the ideas in a conversation without a canvas. */
function listCards(topic: string, cards: readonly CardText[], { language }: Task): ChatPart[] {
  const lines = cards.map(({ title, text }) => `- **${title}**${language.colon}${text}`);
  return [{ text: [`${language.say.ideasAbout(topic)}\n`, ...lines].join('\n') }];
}

const asCard = ([title, text]: readonly [string, string]): CardText => ({ title, text });
