import type { ChatPart } from '../service-script.js';
import { type CardText, madeCards } from './card-text.js';
import { goalIn, secondsIn, shotsIn } from './goal.js';
import type { Language } from './languages/english.js';
import { linesOf } from './lay-out-cards.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';
import { bare, blankIn, capitalized, ends, saidOf, topicOf } from './topic.js';

type Shot = [title: string, seen: string, made: string, seconds: number];

const shotsInRow = 4;
/** The first shot that shows the hero whole. */
const firstSight = 2;
/** The shots that are written, those first without which there would be no story. */
const byWeight = [firstSight, 11, 0, 4, 9, 5, 7, 1, 3, 8, 10, 6];
const usualShots = 8;
/** How many seconds each of them lasts. */
const usualLengths = [4, 3, 4, 3, 4, 3, 4, 4, 3, 4, 3, 4];
/** How long a film of so few shots can be. */
const shortest = 16;
const longest = 120;
/** The width of three shots: with the look beside it, the script fills a row like theirs. */
const scriptWidth = 788;

/** Shots, look and script of a short film: all cards at once, where they stay, then the lines between them. */
export function planFilm(task: Task): ChatPart[] {
  const { language } = task;
  const { film } = language;
  const topic = topicOf(task, 'film') ?? language.say.anyTopic;
  const shots = shotsOf(topic, task);
  const wanted = cardsOf(topic, shots, language);
  const made = madeCards(task);
  const missing = wanted.filter(({ title }) => !made.some((card) => card.title === title));
  const creation = callsOf(missing.map((card) => callTool(task, tools.createCard, { ...card })));
  if (creation.length > 0) return creation;
  if (made.length === 0) return [{ text: wanted.map(({ title, text }) => `**${title}**\n\n${text}`).join('\n\n') }];

  const ids = wanted.flatMap(({ title }) => made.find((card) => card.title === title)?.nodeId ?? []);
  const rows = linesOf(ids.slice(0, shots.length), shotsInRow);
  const relations = rows.flatMap((row) => row.slice(1).map((target, index) => ({ source: row[index], target })));
  const isConnected = relations.length === 0 || resultsOf(task, tools.connect).length > 0;
  const connection = isConnected ? undefined : callTool(task, tools.connect, { relations });
  if (connection) return connection;
  return [{ text: film.done(shots.length, sum(shots.map(([, , , seconds]) => seconds))) }];
}

interface FilmCard extends CardText {
  row: number;
  width?: number;
}

function cardsOf(topic: string, shots: readonly Shot[], language: Language): FilmCard[] {
  const { film } = language;
  const unit = blankIn(language) ? 's' : '秒';
  const script = shots.map(([, seen], index) => `${index + 1}. ${seen}`).join('\n');
  const lastRow = Math.ceil(shots.length / shotsInRow) + 1;
  return [
    ...shots.map(([title, seen, made, seconds], index) => ({
      title: `${index + 1} · ${title}`,
      text: `${seen}\n\n*${made} · ${seconds} ${unit}*`,
      row: Math.ceil((index + 1) / shotsInRow),
    })),
    { title: film.look, text: film.lookText(capitalized(topic)), row: lastRow },
    { title: film.script, text: script, row: lastRow, width: scriptWidth },
  ];
}

/** The film has as many as the user wants. What a story tells is seen from the first sight on, and its end in the last shots. */
function shotsOf(topic: string, task: Task): Shot[] {
  const { language } = task;
  const { film } = language;
  const story = storyOf(topic, task);
  // What was said last counts.
  const said = wordsIn(task.events).toReversed().join('\n');
  const [beginning, hero = topic.split(/[，,]/)[0] ?? topic] =
    story.map((sentence) => film.hero.exec(sentence)).find((found) => found) ?? [];
  // It stood at the beginning of a sentence, and now stands within one.
  const isPhrase = beginning || /^(?:An?|Eine?|Une?|Una?) /.test(hero);
  const written = film.shots(isPhrase ? hero.charAt(0).toLowerCase() + hero.slice(1) : hero);
  const chosen = byWeight.slice(0, shotsIn(said) ?? usualShots).sort((one, other) => one - other);
  const parts = beginning ? story.flatMap((sentence) => partsOf(sentence, language)) : [];
  // Where there are more than shots, the first share one.
  const shared = Math.max(1, parts.length - chosen.length + 1);
  const told = beginning ? [parts.slice(0, shared).join(blankIn(language)), ...parts.slice(shared)] : [];
  const begin = Math.min(chosen.indexOf(firstSight), chosen.length - told.length);
  const lengths = lengthsOf(chosen, secondsIn(said));
  return chosen.map((shot, index): Shot => {
    const [, title = '', seen = '', made = ''] = /^(.+?) \| (.+) \| (.+)$/s.exec(written[shot]!) ?? [];
    // The end of the story comes at the end of the film.
    const part = index === begin ? told[0] : told.slice(1)[index - chosen.length + told.length - 1];
    return [title, part ?? capitalized(seen), made, lengths[index]!];
  });
}

/** The sentences that tell the story: from the topic on or, where the order for the film comes last, all before it. */
function storyOf(topic: string, { events, language }: Task): string[] {
  const { wishes, grammar } = language;
  const isOrder = (words: string) =>
    wishes.film.test(words) || wishes.clip.test(words) || (grammar.asking.test(words) && goalIn(words, language));
  const said = wordsIn(events).map((words) => saidOf(words, language, 'film').split(ends).map(bare).filter(Boolean));
  const sentences = said.findLast((all) => all.some((sentence) => sentence.includes(topic))) ?? [topic];
  const begin = sentences.findIndex((sentence) => sentence.includes(topic));
  const told = sentences.slice(sentences.slice(begin + 1).some(isOrder) ? 0 : begin);
  return told.flatMap((sentence) => (sentence.includes(topic) ? topic : isOrder(sentence) ? [] : sentence));
}

/** What the sentence tells, one thing after the other, each as a sentence of its own. */
function partsOf(sentence: string, language: Language): string[] {
  const { hero, next } = language.film;
  const blank = blankIn(language);
  const [beginning] = hero.exec(sentence) ?? [];
  const [first = '', ...later] = beginning ? sentence.split(next) : [sentence];
  const parts = [first, ...later.map((part) => beginning + blank + part)];
  return parts.map((part) => capitalized(part) + (blank ? '.' : '。'));
}

const sum = (lengths: readonly number[]): number => lengths.reduce((one, other) => one + other, 0);

/** Together they last as long as the film, if so few shots can. */
function lengthsOf(shots: readonly number[], seconds = 0): number[] {
  const lengths = shots.map((shot) => usualLengths[shot]!);
  if (seconds < shortest || seconds > longest) return lengths;
  const ends = lengths.map((_, index) => Math.round((sum(lengths.slice(0, index + 1)) * seconds) / sum(lengths)));
  return ends.map((end, index) => end - (ends[index - 1] ?? 0));
}

const callsOf = (calls: readonly (ChatPart[] | undefined)[]): ChatPart[] => calls.flatMap((call) => call ?? []);
