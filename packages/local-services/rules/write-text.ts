import type { ChatPart } from '../service-script.js';
import { firstWords } from './card-text.js';
import { refersBack } from './clear-wishes.js';
import { contentIn, plainly } from './goal.js';
import { numberIn } from './numbers.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';
import { capitalized, subjectIn, topicOf, withTopic } from './topic.js';

/** "Change the text to: We are closed" gives the card a new one, "Change the title to: Closed" does not. */
const wholeText =
  /\btexte? (?:to|with|in|zu|durch|en|par)\b|\btexto (?:a|por)\b|(?:文[字本]|内容)[改换][成为]|(?:文章|テキスト)を/i;

/** Writes into the card whose conversation this is, or onto a new one: the words given, or a few lines about the topic. */
export function writeText(task: Task): ChatPart[] {
  const { language, canvas, events } = task;
  const { say, writings, wishes } = language;
  const [words = ''] = wordsIn(events);
  // "The voice-over" goes on with what was spoken of.
  const own = subjectIn(words, language) ?? '';
  const about = refersBack.test(own) ? task.about : own || task.about;
  const topic = topicOf({ ...task, about }, 'text') ?? say.anyTopic;
  const [kind, draft = language.outline] = writings.find(([known]) => known.test(words)) ?? [];
  // "Three slogans: a tea house" is to be written, "A text: We are closed" is.
  const content = kind ? undefined : contentIn(words);
  const text = content ?? shortened(withTopic(draft, topic), numberIn(words));
  const tool = canvas.target ? tools.fillCard : tools.createCard;
  if (resultsOf(task, tool).length > 0) return [{ text: content ? say.cardsDone(1) : say.textDone }];
  // "Make it shorter" is beyond rules, and an outline is no exchange for what the user has written.
  const isNew = wishes.rewrite.test(plainly(words))
    ? content && wholeText.test(words)
    : content || kind || wishes.text.test(words);
  if (canvas.target?.description && !isNew) return [{ text: say.keepsText }];
  const card = { targetNodeId: canvas.target?.nodeId, title: firstWords(capitalized(topic)), text };
  return callTool(task, tool, card) ?? [{ text }];
}

/** Leaves of a list only as many lines as were asked for. */
const shortened = (text: string, count?: number): string =>
  text.startsWith('- ') ? text.split('\n').slice(0, count).join('\n') : text;
