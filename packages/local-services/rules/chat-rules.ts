import type { ChatRequest } from '../chat/chat-request.js';
import { illustrator, type PictureMaker } from '../media/picture-maker.js';
import type { ChatPart } from '../service-script.js';
import { addCards } from './add-cards.js';
import { addMusic } from './add-music.js';
import { withoutBlocks } from './application-blocks.js';
import { arrangeCanvas } from './arrange-cards.js';
import { firstWords, madeCards } from './card-text.js';
import { doubtAbout, isOrdered } from './clear-wishes.js';
import { planFilm } from './film-plan.js';
import { currentWishes, type Goal, goalIn, isWork, type Wish, wishesIn, wishOfPage } from './goal.js';
import { ideaBoard } from './idea-board.js';
import { changePicture, makeMedia, orderAsChanged } from './make-media.js';
import { makePage } from './make-page.js';
import { keepPicture, tellPrompt } from './picture-menu.js';
import { offerFor, replyTo } from './small-talk.js';
import { sumUp } from './sum-up.js';
import { skillTitle, takeInSkill } from './take-in-skill.js';
import { placeMaterials, takeStock } from './take-stock.js';
import { readTask, type Task, type TaskEvent, wordsIn } from './task.js';
import { isKnownTool, tools } from './tool-results.js';
import { blankIn, capitalized, isFilm, subjectIn, topicIn, topicOf } from './topic.js';
import { writeText } from './write-text.js';

const pursue: Record<Goal, (task: Task) => ChatPart[]> = {
  board: ideaBoard,
  film: planFilm,
  cards: addCards,
  text: writeText,
  picture: (task) => makeMedia(task, 'picture'),
  edit: (task) => makeMedia(task, 'edit'),
  change: changePicture,
  clip: (task) => makeMedia(task, 'clip'),
  page: makePage,
  music: addMusic,
  subtitles: ({ language }) => [{ text: language.say.noSubtitles }],
  keep: keepPicture,
  prompt: tellPrompt,
  arrange: arrangeCanvas,
  summary: sumUp,
};

const spokenLanguages =
  'I follow a few simple rules, and they know English, Chinese, Japanese, German, French and Spanish. Please tell me in one of these what you would like.';

/** Answers as a model would: with words, or with the next tool call towards what the user wants. */
export function answerByRules(request: ChatRequest, pictures: PictureMaker = illustrator): ChatPart[] {
  const task = readTask(request, pictures);
  const answer = nextStep(task, request);
  const isOver = !answer.some((part) => 'toolCall' in part);
  if (!task.wantsTitle || !isOver) return answer;
  return [...answer, { text: `\n<!--AMBREL_SESSION_TITLE:${skillTitle(task) ?? titleOf(task)}-->` }];
}

function nextStep(task: Task, request: ChatRequest): ChatPart[] {
  const { events, language } = task;
  const between = events.findLastIndex((event, index) => index > 0 && 'said' in event && wishOfPage(event.said));
  if (between > 0) return stepBetween(task, between, request);
  const added = events.findLastIndex((event, index) => index > 0 && isOneMoreOrder(event, language));
  if (added > 0 && !language.wishes.stop.test(wordsIn(events).at(-1) ?? '')) return stepBefore(task, added, request);
  const { say, grammar } = language;
  const latest = events.at(-1);
  if (latest && 'call' in latest && !latest.result) {
    return orderAsChanged(task, latest) ?? [{ text: failureOf(latest.text, language) }];
  }
  const skill = takeInSkill(task, request);
  if (skill) return skill;
  const { wishes, task: current } = currentWishes(task);
  // Else only a script calls such a tool, and the rules know nothing that would follow from it.
  const isKnown =
    !latest || 'said' in latest || isKnownTool(latest.call.name) || wishes.some(({ goal }) => goal === 'page');
  if (!isKnown) return [{ text: say.done }];
  if (task.isForeign) return [{ text: spokenLanguages }];
  const words = wordsIn(events).at(-1) ?? '';
  if (language.wishes.stop.test(words)) return [{ text: say.stopped }];
  const placed = placeMaterials(task, words);
  if (placed) return placed;
  const stock = takeStock(task, words);
  if (stock) return [{ text: stock }];
  const reply = replyTo(words, language);
  if (!reply && task.canvas.target?.wantsText) return writeText(task);
  if (wishes.length > 0) {
    if (reply === say.declined) return [{ text: reply }];
    const isOrder = wishes.every((wish) => isOrdered(wish, language));
    const isNew = isOrder && latest && 'said' in latest;
    const question = (isNew && questionOfFilm(wishes, current)) || doubtAbout(wishes, current);
    const isAsked = grammar.question.test(words) && !grammar.asking.test(words);
    if (question) return [{ text: isAsked ? say.noAnswer : question }];
    const next = inTurn(wishes, current);
    const isSamePlan = latest && 'said' in latest && latest.isAboutPlan && wishes[0]?.said !== latest.said;
    if (isSamePlan) return [{ text: say.choose }, ...next];
    // Said in the middle of the work, which goes on.
    return reply && latest && 'said' in latest ? [{ text: reply }, ...next.filter((part) => 'toolCall' in part)] : next;
  }
  if (!reply && task.canvas.target?.wantsPicture) return makeMedia(task, 'edit');
  const { selection } = task.canvas;
  const [latestCall] = task.history.flatMap((event) => ('call' in event ? event.call : [])).slice(-1);
  const isDraftLast = latestCall?.name === tools.createCard && latestCall.arguments.requestedKind !== undefined;
  // "Generate them" is for the user to do: each draft has a button for that, and its words may have been changed.
  const isReady =
    selection.length > 0 ? selection.every(({ isDraft }) => isDraft) : isDraftLast && generating.test(words);
  if (reply !== say.noAnswer && (reply || isReady)) return [{ text: reply ?? say.mediaReady }];
  const offer = offerFor(words, task);
  if (reply) return [{ text: [reply, offer].join(blankIn(language)) }];
  return [{ text: task.pictures.unknownIn(words, language.code) ? say.unsure(offer) : offer }];
}

/** Does what a menu or dialog has sent in the middle of the work, and then goes on with that. */
function stepBetween(task: Task, start: number, request: ChatRequest): ChatPart[] {
  const { events } = task;
  const { setting } = events[start] as Extract<TaskEvent, { said: string }>;
  for (let end = start + 1; ; end += 1) {
    const answer = nextStep({ ...task, events: events.slice(start, end), answer: '', ...setting }, request);
    const isLatest = end === events.length;
    if (answer.some((part) => 'toolCall' in part)) {
      if (isLatest) return answer;
      continue;
    }
    const next = nextStep({ ...task, events: events.toSpliced(start, end - start) }, request);
    return isLatest ? [...answer, { text: '\n\n' }, ...next] : next;
  }
}

/** "No, a cat", "Draw a cat instead" */
const replaces =
  /^\P{L}*(?:no|nope|wait|sorry|actually|rather|nein|doch|lieber|non|plutôt|mejor|不|算了|还是|いや|やっぱり)(?!\p{L}(?<!\p{Script=Han}))|\b(?:instead|rather|stattdessen|lieber|plutôt|à la place|en (?:su )?lugar)\b|[换改]成|[换改]画|代わりに/iu;

/** Tells whether the words order something else while a plan waits for its answer, and do not change the plan. */
function isOneMoreOrder(event: TaskEvent, language: Task['language']): boolean {
  if (!('said' in event) || !event.isAboutPlan || replaces.test(event.said)) return false;
  const wishes = wishesIn(event.said, language);
  const isNew = (wish: Wish) =>
    isWork(wish.goal) && isOrdered(wish, language) && subjectIn(wish.said, language, wish.goal) !== undefined;
  return wishes.length > 0 && wishes.every(isNew);
}

/** Ends what was planned before the order that came to its plan, and then carries out that order. */
function stepBefore(task: Task, place: number, request: ChatRequest): ChatPart[] {
  const { events, language } = task;
  const { said } = events[place] as Extract<TaskEvent, { said: string }>;
  const others = events.toSpliced(place, 1);
  for (let end = place; ; end += 1) {
    const answer = nextStep({ ...task, events: others.slice(0, end) }, request);
    const isLatest = end === others.length;
    if (answer.some((part) => 'toolCall' in part)) {
      if (!isLatest) continue;
      const { thisFirst, choose } = language.say;
      return place === end ? [{ text: [thisFirst, choose].join(blankIn(language)) }, ...answer] : answer;
    }
    const next = nextStep({ ...task, events: [{ said }, ...others.slice(end)] }, request);
    return isLatest ? [...answer, { text: '\n\n' }, ...next] : next;
  }
}

const generating = /\bg[eé]n[eé]r|\berzeug|生成/i;

/** The answer where nobody has said what a film is about, or where its storyboard is there, and the user may have changed it. */
function questionOfFilm([wish]: readonly Wish[], task: Task): string | undefined {
  const { canvas, history, language } = task;
  const { say, film, wishes } = language;
  if (!wish || !isFilm(wish.goal) || topicIn(wish.said, language, wish.goal)) return undefined;
  const topic = topicOf(task, wish.goal);
  const look = film.lookText(capitalized(topic ?? ''));
  const isThere = wish.goal === 'film' && madeCards({ events: history }).some(({ text }) => text === look);
  // "Make it three shots" wants no other film, but "Make a storyboard" does.
  if (isThere) return wishes.film.test(wish.said) ? say.aboutWhat : say.keepsText;
  // A clip can be of the selected picture, in which a storyboard would find nothing to tell.
  const isOfPicture = wish.goal === 'clip' && (canvas.selection.length > 0 || canvas.target);
  return topic || isOfPicture ? undefined : say.aboutWhat;
}

/** What surrounds the words of the service that makes pictures and films. */
const technical = /^Ambrel API request failed \([^)]*\): | \(ambrel_\w+\)$/g;
/** What the service says of a picture or film that it could not make, among words for models. */
const ofMedium = /: failed \((.+?)\)[;.]/;
/** What a tool tells the model alone: with ids and records, or of "the user". */
const forModels = /[\da-f]{8}-[\da-f]{4}-|[[\]{}]|\b(?:the user|you|your|call)\b/i;

function failureOf(answer: string, { say, code }: Task['language']): string {
  const reason = withoutBlocks(answer).trim();
  if (/declined/i.test(reason)) return say.declined;
  if (reason.includes('INSUFFICIENT_QUOTA')) return say.noPoints;
  if (reason.includes('RATE_LIMITED')) return say.tooBusy;
  if (reason.includes('#ambrel-settings-music-package')) return say.noMusic;
  // Tools give their reasons in English, and the step above the answer has them in the user's language. Services use that.
  const told = ofMedium.exec(reason)?.[1] ?? reason.replace(technical, '');
  // Below its answer, the tool tells what the user has changed meanwhile.
  if (forModels.test(told)) return reason === answer.trim() ? say.failed() : say.changed;
  const isReadable = code === 'en' || (code === 'zh' && /\p{Script=Han}/u.test(told));
  return say.failed(isReadable ? told : undefined);
}

/** Goes on with the first wish that is still open. Which calls belong to one shows where the rules find it done. */
function inTurn([wish, ...later]: readonly Wish[], task: Task): ChatPart[] {
  if (!wish) return [];
  if (later.length === 0) return pursue[wish.goal](task);
  const { language, about } = task;
  const events = [{ said: wish.said, goal: wish.goal }, ...task.events.slice(1)];
  const [next] = later as [Wish];
  for (let end = 1; end <= events.length; end += 1) {
    const answer = pursue[wish.goal]({ ...task, events: events.slice(0, end) });
    if (answer.some((part) => 'toolCall' in part)) continue;
    const rest = inTurn(later, {
      ...task,
      about: subjectIn(wish.said, language, wish.goal) ?? about,
      events: [{ said: next.said, goal: next.goal }, ...events.slice(end)],
    });
    const gap = rest.some((part) => 'text' in part) ? [{ text: '\n\n' }] : [];
    return end === events.length ? [...answer, ...gap, ...rest] : rest;
  }
  return pursue[wish.goal]({ ...task, events });
}

function titleOf({ events, language, about }: Task): string {
  const [words = ''] = wordsIn(events);
  // Small talk is no reason to call a conversation otherwise.
  const goal = goalIn(words, language);
  const topic = replyTo(words, language) ? about : topicIn(words, language, goal);
  return firstWords(topic ? capitalized(topic) : words).replace(/[<>]/g, '');
}
