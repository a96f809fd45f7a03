import type { ChatRequest } from '../chat/chat-request.js';
import type { ChatPart } from '../service-script.js';
import { addCards, writeText } from './add-cards.js';
import { addMusic } from './add-music.js';
import { arrangeCanvas } from './arrange-cards.js';
import { firstWords } from './card-text.js';
import { planFilm } from './film-plan.js';
import { currentGoal, type Goal, topicIn } from './goal.js';
import { ideaBoard } from './idea-board.js';
import type { Language } from './languages/language.js';
import { makeMedia } from './make-media.js';
import { makePage } from './make-page.js';
import { keepPicture, tellPrompt } from './picture-menu.js';
import { sumUp } from './sum-up.js';
import { skillTitle, takeInSkill } from './take-in-skill.js';
import { readTask, type Task } from './task.js';
import { isKnownTool } from './tool-results.js';

const pursue: Record<Goal, (task: Task) => ChatPart[]> = {
  board: ideaBoard,
  film: planFilm,
  cards: addCards,
  text: writeText,
  picture: (task) => makeMedia(task, 'picture'),
  edit: (task) => makeMedia(task, 'edit'),
  clip: (task) => makeMedia(task, 'clip'),
  page: makePage,
  music: addMusic,
  keep: keepPicture,
  prompt: tellPrompt,
  arrange: arrangeCanvas,
  summary: sumUp,
};

/** Answers as a model would: with words, or with the next tool call towards what the user wants. */
export function answerByRules(request: ChatRequest): ChatPart[] {
  const task = readTask(request);
  const answer = nextStep(task, request);
  const [last] = answer.slice(-1);
  if (!task.wantsTitle || !last || !('text' in last)) return answer;
  return [{ text: `${last.text}\n<!--AMBREL_SESSION_TITLE:${skillTitle(task) ?? titleOf(task)}-->` }];
}

function nextStep(task: Task, request: ChatRequest): ChatPart[] {
  const { events, language } = task;
  const latest = events.at(-1);
  if (latest && 'call' in latest && !latest.result) {
    const declined = /declined/i.test(latest.text);
    return [{ text: declined ? language.say.declined : language.say.failed(latest.text) }];
  }
  const skill = takeInSkill(task, request);
  if (skill) return skill;
  const { goal, task: current } = currentGoal(task);
  // Else only a script calls such a tool, and the rules know nothing that would follow from it.
  const isKnown = !latest || 'said' in latest || isKnownTool(latest.call.name) || goal === 'page';
  if (!isKnown) return [{ text: language.say.done }];
  const words = events.flatMap((event) => ('said' in event ? [event.said] : [])).at(-1) ?? '';
  if (language.wishes.stop.test(words)) return [{ text: language.say.stopped }];
  if (task.canvas.target?.wantsText) return writeText(task);
  if (goal) return pursue[goal](current);
  const reply = smallTalk(words, language);
  if (!reply && task.canvas.target?.wantsPicture) return makeMedia(task, 'edit');
  return [{ text: reply ?? language.say.chat[task.userTurns % 3] ?? '' }];
}

function smallTalk(words: string, { wishes, say }: Language): string | undefined {
  const subjects = ['wellbeing', 'abilities', 'thanks', 'greeting'] as const;
  const subject = subjects.find((name) => wishes[name].test(words));
  if (subject) return say[subject];
  return /[?？]\s*$/.test(words) ? say.noAnswer : undefined;
}

function titleOf({ events, language }: Task): string {
  const words = events.flatMap((event) => ('said' in event ? [event.said] : []))[0] ?? '';
  const topic = topicIn(words, language);
  return firstWords(topic ? topic.charAt(0).toUpperCase() + topic.slice(1) : words).replace(/[<>]/g, '');
}
