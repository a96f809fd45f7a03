import {
  type ChatRequest,
  type ChatTurn,
  type OfferedTool,
  parseRecord,
  records,
  type ToolCall,
} from '../chat/chat-request.js';
import type { PictureMaker } from '../media/picture-maker.js';
import {
  type CanvasRequest,
  type Circumstances,
  isHostNote,
  readUserWords,
  withoutBlocks,
} from './application-blocks.js';
import { madeCards } from './card-text.js';
import { chosenIdea } from './chosen-idea.js';
import { isPaid } from './clear-wishes.js';
import { shotNumberIn } from './film-shots.js';
import { contentIn, type Goal, goalIn, goalOfPart, isWork, wishOfPage } from './goal.js';
import type { Language } from './languages/english.js';
import { english } from './languages/english.js';
import { company } from './languages/film-company.js';
import { foreignLanguage, languageOf } from './languages/language-of.js';
import { chosenOffer, replyTo } from './small-talk.js';
import { isKnownTool, resultsOf, tools } from './tool-results.js';
import { subjectIn, topicIn } from './topic.js';

/** What has happened in the task so far: the user spoke, or a tool was called and answered. */
export type TaskEvent =
  | {
      said: string;
      /** The goal that the user's skill gives the task, or what the last answer had offered. */
      goal?: Goal;
      /** Said of a plan that waits for the user's choice, because it costs points. */
      isAboutPlan?: boolean;
      /** What holds only for these words: those of a menu or dialog, which came in the middle of other work. */
      setting?: Partial<Pick<Task, 'canvas' | keyof Circumstances>>;
    }
  | {
      call: ToolCall;
      /** What the tool answered; `undefined` when it failed. */
      result: Record<string, unknown> | undefined;
      text: string;
    };

/** Everything that belongs to the user's latest wish. The rules keep no memory: they read here how far they are. */
export interface Task extends Circumstances {
  events: TaskEvent[];
  language: Language;
  /** The user speaks a language that the rules do not know. */
  isForeign: boolean;
  tools: readonly OfferedTool[];
  /** Who makes the pictures that are ordered. */
  pictures: PictureMaker;
  canvas: CanvasRequest;
  /** What the words may reply to. */
  answer: string;
  /** What was spoken of before: "it". */
  about?: string;
  /** Everything that tools have done in the conversation, the latest last. */
  history: readonly TaskEvent[];
}

/** What the user has said, up to an answer in words or a stop, and what was done for it. */
interface Exchange {
  events: TaskEvent[];
  canvas: CanvasRequest;
  circumstances: Circumstances;
  /** The answer before it. */
  answer: string;
}

export function readTask({ turns, tools, system }: ChatRequest, pictures: PictureMaker): Task {
  const exchanges = readExchanges(turns);
  // Newest first, and within one in order: it keeps the language in which it began.
  const said = exchanges.toReversed().flatMap(({ events }) => wordsIn(events));
  const found = languageOf(said, /<interface_language>([\w-]+)</.exec(system)?.[1]);
  const isForeign = found === foreignLanguage;
  const language = isForeign ? english : found;

  const tasks: Exchange[] = [];
  let open = '';
  for (const exchange of exchanges) {
    const [words = ''] = wordsIn(exchange.events);
    // What menus and dialogs send replies to nothing, so that the user still can.
    if (wishOfPage(words)) {
      open ||= exchange.answer;
      tasks.push({ ...exchange, answer: '' });
      continue;
    }
    if (open && !language.wishes.goOn.test(words) && !isAside(words, language)) {
      exchange.answer = open;
      while (wishOfPage(wordsIn(tasks.at(-1)?.events ?? [])[0] ?? '')) tasks.pop();
    }
    open = '';
    const asked = wordsIn(tasks.at(-1)?.events ?? []).at(-1);
    const wished = asked && goalIn(asked, language);
    if (wished && agreesToPart(exchange, words, language)) {
      tasks.pop();
      exchange.events[0] = { said: asked, goal: wished };
    } else if (asked && tellsSubject(exchange, words, language)) {
      tasks.pop();
      exchange.events[0] = { said: `${asked.replace(/[\s.!?。！？]+$/, '')}${language.colon}${words}` };
    }
    if (language.wishes.goOn.test(words) || steers(exchange, words, tasks.at(-1), language)) {
      // What was said in between has had its answer.
      while (tasks.length > 1 && isSmallTalk(tasks.at(-1), language)) tasks.pop();
      const before = tasks.pop();
      if (before) {
        dropFailures(before.events);
        before.events = before.events.filter(isNoUnusedConsent);
      }
      tasks.push(before ? joined(before, exchange) : exchange);
    } else tasks.push(exchange);
  }
  const task = tasks.pop() ?? emptyExchange();
  const { canvas, circumstances, answer } = task;
  // "Go on" wants nothing new, and asides have had their answer. A refused plan stays so when another one is agreed to.
  const isOver = ({ said, isAboutPlan }: Extract<TaskEvent, { said: string }>, index: number) =>
    language.wishes.goOn.test(said) ||
    (index > 0 &&
      index < task.events.length - 1 &&
      isAside(said, language) &&
      !(isAboutPlan && replyTo(said, language) === language.say.declined));
  const events = task.events.filter((event, index) => !('said' in event && isOver(event, index)));
  const goal = chosenOffer(answer, wordsIn(events.slice(0, 1))[0] ?? '', language);
  const isUnsure = answer.startsWith(language.say.unsure(''));
  const subject = subjectOf(tasks, (order) => goal !== undefined || (!order && !isUnsure), language);
  if (goal && subject) events[0] = { said: subject, goal };
  const [first] = events;
  const again = first && 'said' in first && !first.goal ? goalOfShot(tasks, first.said, language) : undefined;
  if (first && again) events[0] = { ...first, goal: again };
  const history = exchanges.flatMap((exchange) => exchange.events);
  // "It" is the card that the user has selected, and a new one only stays selected.
  const [selected, ...others] = canvas.selection;
  const isChosen =
    selected && others.length === 0 && !madeCards({ events: history }).some(({ nodeId }) => nodeId === selected.nodeId);
  const about = isChosen ? selected.description || undefined : subject;
  return { ...circumstances, events, language, isForeign, tools, pictures, canvas, answer, about, history };
}

function readExchanges(turns: readonly ChatTurn[]): Exchange[] {
  const exchanges: Exchange[] = [];
  const calls = new Map<string, ToolCall>();
  let answer: string | undefined;
  for (const turn of turns) {
    const latest = exchanges.at(-1);
    if (turn.role === 'assistant') {
      for (const call of turn.calls) calls.set(call.id, call);
      answer = turn.calls.length === 0 ? turn.text : undefined;
    } else if (turn.role === 'tool') {
      const call = calls.get(turn.callId);
      if (call) latest?.events.push(...readResult(call, turn));
    } else if (!isHostNote(turn.text)) {
      const spoken = readUserWords(turn.text);
      if (latest && answer === undefined && spoken.isUpdate && wishOfPage(spoken.words)) {
        const setting = { ...spoken.circumstances, ...(spoken.canvas && { canvas: spoken.canvas }) };
        latest.events.push({ said: spoken.words, setting });
        continue;
      }
      const isNew = !latest || (spoken.words && !spoken.continues);
      const exchange = isNew ? emptyExchange(answer) : latest;
      if (isNew) exchanges.push(exchange);
      answer = undefined;
      exchange.canvas = { ...exchange.canvas, ...spoken.canvas };
      Object.assign(exchange.circumstances, spoken.circumstances);
      // The application resumes after a crash: what was cut off is tried again.
      if (spoken.words) exchange.events.push(readSkillWish(spoken.words));
      else if (spoken.continues) dropFailures(exchange.events);
    }
  }
  return exchanges;
}

/** Whoever answers a form in words speaks. Where points are at stake, only its buttons are a choice, so it is shown again. */
function readResult(call: ToolCall, turn: Extract<ChatTurn, { role: 'tool' }>): TaskEvent[] {
  const event = { call, result: resultOf(call, turn), text: turn.text };
  const { message, executionMode } = event.result ?? {};
  if (call.name !== tools.ask || typeof message !== 'string' || executionMode) return [event];
  const isPaid = records(call.arguments.steps).some(({ cost }) => cost === 'paid');
  return isPaid ? [{ said: message, isAboutPlan: true }] : [event, { said: message }];
}

const emptyExchange = (answer = ''): Exchange => ({
  events: [],
  canvas: { selection: [] },
  circumstances: {},
  answer,
});

const joined = (before: Exchange, { events, canvas, circumstances }: Exchange): Exchange => ({
  ...before,
  events: [...before.events, ...events],
  canvas: canvas.selection.length > 0 || canvas.target ? canvas : before.canvas,
  circumstances: { ...before.circumstances, ...circumstances },
});

/** What these were about in the end. Words of which nothing came count only where the last answer has offered something for them. */
function subjectOf(tasks: readonly Exchange[], isOffered: (order?: Goal) => boolean, language: Language) {
  let subject: string | undefined;
  const wishes = tasks.filter((task) => !isSmallTalk(task, language));
  const events = tasks.flatMap((task) => task.events);
  for (const task of wishes) {
    const [words = ''] = wordsIn(task.events);
    const goal = goalIn(words, language);
    const idea = goal ? undefined : chosenIdea(words, task.answer, events, language);
    subject = idea ?? subject;
    if (idea || (goal && (!isWork(goal) || goal === 'music'))) continue;
    const isDone = goal && task.events.some((event) => 'call' in event);
    const content = goal === 'cards' || goal === 'text' ? contentIn(words) : undefined;
    if (isDone || (task === wishes.at(-1) && isOffered(goal)))
      subject = content ?? (goal === 'page' ? topicIn : subjectIn)(words, language, goal) ?? subject;
  }
  return subject;
}

/** What may stand beside the number of a shot where nothing else is said of it. */
const besideShot =
  /^(?:\P{L}|and|now|then|the|same|also|for|of|too|please|do|make|next|und|auch|et|aussi|y|también|再|也|还|[要请来的给为做画吧也]|一张|[同一]样|接着|然后|も)*$/iu;

/** "The same for shot 3", or just "shot 3", wants what was last made of another one. */
function goalOfShot(tasks: readonly Exchange[], words: string, language: Language): Goal | undefined {
  const isOfShot = (said: string) => shotNumberIn(said, language) !== undefined;
  const isShotAlone = (said: string) =>
    isOfShot(said) && !isPaid(goalIn(said, language)) && besideShot.test(said.replace(language.film.shot, ''));
  if (!isShotAlone(words)) return undefined;
  const before = tasks.map((task) => wordsIn(task.events)[0] ?? '').findLast((said) => !isShotAlone(said)) ?? '';
  const goal = goalIn(before, language);
  return isOfShot(before) && isPaid(goal) ? goal : undefined;
}

/**
 * Tells whether the words add to a board that is being made: "Also think of the weather". After a stop nothing goes on by itself: a
 * question that is closed leaves no result.
 */
function steers({ answer }: Exchange, words: string, before: Exchange | undefined, language: Language): boolean {
  const latest = before?.events.at(-1);
  const isAtWork = answer === '' && latest !== undefined && 'call' in latest && latest.result !== undefined;
  const isBoard = isAtWork && goalIn(wordsIn(before?.events ?? [])[0] ?? '', language) === 'board';
  return isBoard && !isAside(words, language) && !goalIn(words, language);
}

const yes =
  /^\W*(?:(?:yes|yeah|yep|ok(?:ay)?|sure|fine|great|good|perfect|please|go ahead|(?:do|draw|make) (?:it|that|so))\b\W*)+$|^(?:(?:好[的滴]?|行|可以|嗯|对|是的?|要|ok|yes|很好|太好了|没问题|那?就?[画做]|画出来)[吧啊呀哦]*[，。！!～~]*)+$/i;

/** Tells whether the words are a yes to what can be drawn of an order. */
const agreesToPart = ({ answer }: Exchange, words: string, { say: { drawKnown, offers } }: Language): boolean =>
  yes.test(words) && [drawKnown([]).slice(0, -1), offers.picture].some((offer) => answer.includes(offer));

/** Tells whether the words answer what the film is to be about. */
const tellsSubject = ({ answer }: Exchange, words: string, language: Language): boolean =>
  answer.startsWith(language.say.aboutWhat) &&
  !isAside(words, language) &&
  !goalOfPart(words.replace(company, ''), language);

/** Words that are no part of any work. */
const isAside = (words: string, language: Language): boolean =>
  language.wishes.stop.test(words) || replyTo(words, language) !== undefined;

const isSmallTalk = (exchange: Exchange | undefined, language: Language): boolean =>
  exchange !== undefined && wordsIn(exchange.events).every((words) => isAside(words, language));

export const wordsIn = (events: readonly TaskEvent[]): string[] =>
  events.flatMap((event) => ('said' in event ? [event.said] : []));

/** Where nobody says whether a call has failed, its answer does: the tools that the rules use answer with a record. */
function resultOf(
  { name }: ToolCall,
  { text, isError }: Extract<ChatTurn, { role: 'tool' }>,
): Record<string, unknown> | undefined {
  if (isError) return undefined;
  // What the user has done meanwhile may stand below it.
  return (
    parseRecord(text) ??
    parseRecord(withoutBlocks(text)) ??
    (isError === undefined && isKnownTool(name) ? undefined : {})
  );
}

/** Forgets calls at the end that have failed, so that they are made again, unless they may have been paid for. */
function dropFailures(events: TaskEvent[]): void {
  const mayBePaid = /resubmission is prohibited|result is uncertain/;
  const hasFailed = (event: TaskEvent) => 'call' in event && !event.result && !mayBePaid.test(event.text);
  const failed = events.splice(events.findLastIndex((event) => !hasFailed(event)) + 1);
  // What the user did not want to pay for has left the canvas, with the card that was made for it.
  const refused = failed.flatMap((event) =>
    'call' in event && /declined/i.test(event.text) ? event.call.arguments.targetNodeId : [],
  );
  const isGone = (event: TaskEvent) => 'call' in event && refused.includes(event.result?.nodeId);
  events.splice(0, events.length, ...events.filter((event) => !isGone(event)));
}

/** The yes to something paid holds for the message after which it was given. Where nothing has come of it, the user is asked again. */
function isNoUnusedConsent(event: TaskEvent, index: number, events: readonly TaskEvent[]): boolean {
  if (!('call' in event) || event.call.name !== tools.ask || event.result?.executionMode !== 'automatic') return true;
  return resultsOf({ events: events.slice(index) }, tools.generate).length > 0;
}

/** What the official skills are for. With others the words alone decide. */
const goalsOfSkills: Readonly<Record<string, Goal>> = {
  'generate-image': 'picture',
  'edit-image': 'change',
  'ai-product': 'change',
  'generate-video': 'clip',
  storyboard: 'film',
  'organize-vevavi': 'arrange',
};

/** "/skill:generate-image A fox" wants a picture, of a fox. */
function readSkillWish(words: string): { said: string; goal?: Goal } {
  const [token, name = ''] = /\/skill:([\w-]+)\s*/.exec(words) ?? [];
  const goal = Object.hasOwn(goalsOfSkills, name) ? goalsOfSkills[name] : undefined;
  if (!token || !goal) return { said: words };
  return { said: words.replace(token, '').trim(), goal };
}
