import { isRecord } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import type { CardInput } from './application-blocks.js';
import { type CardText, firstWords, madeCards } from './card-text.js';
import { isOrdered } from './clear-wishes.js';
import { readShot, replaceShot } from './film-shots.js';
import { goalIn, plainly, secondsIn, wishOfPage } from './goal.js';
import { numberOf, numeral, ordinalOf } from './numbers.js';
import { type Task, type TaskEvent, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';
import { blankIn, capitalized, subjectIn, topicIn } from './topic.js';

interface Medium {
  kind: 'image' | 'video';
  /** The name of its model, and of its command. */
  model: string;
  shapes: readonly string[];
  /** The most pictures of the selection that it goes by. */
  mostPictures: number;
}

const media = {
  picture: { kind: 'image', model: 'z-image', shapes: ['1:1', '4:3', '3:4', '16:9', '9:16'], mostPictures: 0 },
  edit: { kind: 'image', model: 'qwen-image-edit', shapes: [], mostPictures: 5 },
  set: {
    kind: 'image',
    model: 'gpt-image',
    shapes: ['1:1', '2:3', '3:2', '4:3', '3:4', '16:9', '9:16', '21:9'],
    mostPictures: 5,
  },
  clip: { kind: 'video', model: 'grok-imagine-video', shapes: ['16:9', '9:16', '1:1'], mostPictures: 1 },
} as const satisfies Record<string, Medium>;

/** What the user has set in a dialog stands below the words: shape, size, quality, background and number. */
const settingsOfDialog = /\n(?:Settings: |设置：)(.+?) (?:result\(s\)|个结果)[.。]$/;

const stepId = 'picture';
/** The lengths that the model makes, in seconds. */
const [shortClip, longClip] = [6, 10];
const mostCopies = 16;
const shapeOfFilms = '16:9';
/** Posters stand upright, unless the user says otherwise. */
const upright = /poster|plakat|affiche|cartel|海报|ポスター|竖[版幅屏]|縦長/i;
const shapeOfPosters = '3:4';

/** What is to be made, once the user's words and selection have been read. */
interface Order extends Medium {
  title: string;
  prompt: string;
  shape: string | undefined;
  sources: CardInput[];
  copies: number;
  seconds: number;
  size?: string;
  quality?: string;
  /** What the user wants to know before paying. */
  note?: string;
}

/**
 * Prepares a card for a picture or clip and, if the user wants that, has it generated. That costs power points, so whoever
 * has not said how is asked with a form.
 */
export function makeMedia(task: Task, goal: keyof typeof media): ChatPart[] {
  const { language, canvas } = task;
  const { say } = language;
  const wish = wishOf(task, goal);
  const shot = goal === 'edit' ? undefined : readShot(task, wish);
  if (Array.isArray(shot)) return shot;
  const order = readOrder(task, goal, wish, shot);
  if (!order) return [{ text: say.unsure() }];
  const { kind, model, title, prompt, sources } = order;
  const isSpoken = !wishOfPage(wish) && task.events.every((event) => 'said' in event);
  const [source] = kind === 'image' ? sources : [];
  if (isSpoken && source && !task.pictures.canChange(source.description, prompt, language.code))
    return [{ text: say.keepsPicture }];
  const [answer] = resultsOf(task, tools.ask);
  const mayAsk = !task.isAutomatic || Boolean(order.note);
  if (!answer && !task.wantsDrafts && mayAsk) return ask(task, order) ?? [{ text: say.noAnswer }];

  const target = canvas.target?.nodeId ?? madeCards(task)[0]?.nodeId;
  const sourceNodeIds = [...(shot ? [shot] : []), ...sources].map(({ nodeId }) => nodeId);
  const confirmed = answer && { interactionStepId: stepId };
  const draft = { title, prompt, requestedKind: kind, ...confirmed, sourceNodeIds };
  const isMissing = task.wantsDrafts && madeCards(task).length < order.copies && !canvas.target;
  if (!target || isMissing) return callTool(task, tools.createCard, draft) ?? [{ text: say.noAnswer }];
  if (task.wantsDrafts && order.copies > 1) return [{ text: say.cardsDone(order.copies) }];
  const ready = [{ text: say.mediaReady }];
  if (task.wantsDrafts || (answer && answer.result.executionMode !== 'automatic')) return ready;
  if (resultsOf(task, tools.generate).length > 0) return [{ text: say.mediaDone[kind] }];
  const assetVersionIds = sources.flatMap(({ pictures }) => pictures).slice(0, order.mostPictures);
  const inputs = assetVersionIds.flatMap((_, index) => ['--image', `{{asset:${index}}}`]);
  const options = chosenOptions(answer ? answer.result.values : usualValues(order, task));
  const args = [model, '--prompt', prompt, ...inputs, ...options];
  const call = { mode: 'execute', args, description: prompt, assetVersionIds, targetNodeId: target, sourceNodeIds };
  return callTool(task, tools.generate, call) ?? ready;
}

const askedNow = /asks for something else now: ("(?:[^"\\]|\\.)*")/;
const confirmedNow = /Order it with --([\w-]+) (.+?), or change the card/;

/**
 * Asks once more, with what the card asks for since the user has changed it: nothing was ordered, and the next question is
 * about that. Nothing where the refusal does not say so, or the same was refused before.
 */
export function orderAsChanged(task: Task, { call, text }: Extract<TaskEvent, { call: object }>) {
  const { args } = call.arguments;
  if (call.name !== tools.generate || !Array.isArray(args)) return undefined;
  const [, words] = askedNow.exec(text) ?? [];
  const [, option = 'prompt', value = words && String(JSON.parse(words))] = confirmedNow.exec(text) ?? [];
  if (!value?.trim()) return undefined;
  const place = args.indexOf(`--${option}`);
  const changed = place < 0 ? [...args, `--${option}`, value] : args.with(place + 1, value);
  const wasRefused = task.events.some(
    (event) => 'call' in event && JSON.stringify(event.call.arguments.args) === JSON.stringify(changed),
  );
  const description = changed[args.indexOf('--prompt') + 1];
  return wasRefused ? undefined : callTool(task, tools.generate, { ...call.arguments, args: changed, description });
}

/** "Make the background blue" needs a picture: a selected one, or else the one that was just made. */
export function changePicture(task: Task): ChatPart[] {
  const { canvas, language } = task;
  const replaced = replaceShot(task);
  if (replaced) return replaced;
  if (isAboutPage(task)) return [{ text: language.say.keepsPage }];
  if (isAboutText(task)) return [{ text: language.say.keepsText }];
  const hasPicture = canvas.target?.wantsPicture || sourcesOf(task, 'edit').length > 0;
  return hasPicture ? makeMedia(task, 'edit') : [{ text: language.say.selectPicture }];
}

/** Tells whether a page is selected or, with nothing selected, was the last thing that was made. */
function isAboutPage({ canvas: { selection, target }, history }: Task): boolean {
  if (selection.length > 0 || target) return selection.some(({ isPage }) => isPage);
  const made = history.flatMap((event) => ('call' in event ? event.call.name : []));
  return made.findLast((name) => name === tools.publish || name === tools.generate) === tools.publish;
}

/** Tells whether a text is to be rewritten, and not the words in the picture that is selected or was made last. */
function isAboutText(task: Task): boolean {
  const { canvas, history, language } = task;
  const { wishes, writings } = language;
  const wish = wishOf(task, 'edit');
  if (!wishes.rewrite.test(plainly(wish)) || wishes.picture.test(wish) || canvas.target?.wantsPicture) return false;
  // Whether a picture can be changed so is known in two languages only.
  if (!/en|zh/.test(language.code) || writings.some(([kind]) => kind.test(wish))) return true;
  if (canvas.selection.length > 0) return canvas.selection.every(({ pictures }) => pictures.length === 0);
  return resultsOf({ events: history }, tools.createCard).at(-1)?.arguments.requestedKind === undefined;
}

/**
 * The selected pictures, or else the last one that was made in this conversation. Where the words count them, one of
 * these.
 */
function sourcesOf(task: Task, goal: keyof typeof media): CardInput[] {
  const selected = task.canvas.selection.filter(({ pictures }) => pictures.length > 0);
  const made = () => picturesMade(task, (model) => model !== media.clip.model);
  const wish = wishOf(task, goal);
  const number = wishOfPage(wish) ? undefined : pictureNumberIn(wish, task.language);
  if (number) return (selected.length > 1 ? selected : made()).slice(number - 1, number);
  return (selected.length > 0 ? selected : made().slice(-1)).slice(0, media[goal].mostPictures);
}

/** Which one they mean: "the third picture", "第三张". */
function pictureNumberIn(words: string, { wishes }: Task['language']): number | undefined {
  const [, chinese, japanese] =
    /第([\d一二三四五六七八九十]+)[张幅]|([\d一二三四五六七八九十]+)(?:枚目|番目)/.exec(words) ?? [];
  const pairs = [...words.matchAll(/(\p{L}+) (?=(\p{L}+))/gu)];
  const ordinal = pairs.find(([, word, thing = '']) => ordinalOf(word) && wishes.picture.test(thing))?.[1];
  return numberOf(chinese ?? japanese) ?? ordinalOf(ordinal);
}

function wishOf({ events, language }: Task, goal: keyof typeof media): string {
  const words = wordsIn(events);
  return (
    words.findLast((said) => goalIn(said, language) === goal && isOrdered({ goal, said }, language)) ?? words[0] ?? ''
  );
}

function readOrder(task: Task, goal: keyof typeof media, wish: string, shot?: CardText): Order | undefined {
  const { language, events, canvas } = task;
  const changes = events.flatMap((event) => ('said' in event && event.isAboutPlan ? event.said : []));
  // A clip of something new goes by no earlier picture.
  const isNew = goal === 'clip' && (shot || topicIn(wish, language, goal)) && canvas.selection.length === 0;
  const sources = isNew ? [] : sourcesOf(task, goal);
  const [settings, set] = settingsOfDialog.exec(wish) ?? [];
  const [ratio, size, quality, background = 'auto', count] = set?.split(', ') ?? [];
  const said = shot?.text ?? promptOf(task, goal, wish.replace(settings ?? '', ''), sources);
  if (!said) return undefined;
  // "In blue, please" changes the plan, "Give me a minute" doesn't.
  const later = changes
    .slice(changes.indexOf(wish) + 1)
    .filter((words) => !goalIn(words, language) && task.pictures.canChange(said, words, language.code));
  const prompt = [said, ...later].join(blankIn(language) ? ', ' : '，');
  const { say } = language;
  const isDrawn = sources.length === 0;
  const unknown = isDrawn ? task.pictures.unknownIn(prompt, language.code) : undefined;
  const isBeyond = set && sources[0] && !task.pictures.canChange(sources[0].description, prompt, language.code);
  const notes = [
    unknown && say.noShape(unknown),
    isBeyond && say.keepsPicture,
    background !== 'auto' && say.cannotSet(background),
  ];
  return {
    // Without a picture there is nothing to edit.
    ...(set ? media.set : goal === 'edit' && isDrawn ? media.picture : media[goal]),
    size,
    quality,
    note: notes.filter(Boolean).join('\n\n'),
    title: shot?.title ?? capitalized(firstWords(prompt)),
    prompt,
    shape: ratio ?? (shot ? shapeOfFilms : shapeIn(wish, media[goal].shapes)),
    sources,
    copies: Math.min(numberOf(count) ?? copiesIn(wish.replace(language.film.shot, ''), language) ?? 1, mostCopies),
    seconds: (secondsIn(wish) ?? shortClip) > (shortClip + longClip) / 2 ? longClip : shortClip,
  };
}

/** "Three different logos", "两张图", but not "a logo with three stars". */
function copiesIn(wish: string, { wishes }: Task['language']): number | undefined {
  const works = wishes.picture.source;
  const counted = new RegExp(`(${numeral})(?:\\s*[张幅枚]|\\s(?:\\S+\\s)?(?:${works}))`, 'i');
  return numberOf(counted.exec(wish)?.[1]);
}

/** The shape that the words name, or that such a thing has. */
function shapeIn(wish: string, shapes: readonly string[]): string | undefined {
  const wanted = /\d+:\d+/.exec(wish)?.[0] ?? (upright.test(wish) ? shapeOfPosters : undefined);
  return shapes.find((shape) => shape === wanted);
}

function promptOf({ language, about }: Task, goal: keyof typeof media, wish: string, [source]: CardInput[]) {
  if (goal === 'picture') return subjectIn(wish, language, goal) ?? about;
  // What is said to the skill for clips is all content.
  const namesClip = goal === 'clip' && goalIn(wish, language) === goal;
  return (namesClip ? (topicIn(wish, language, goal) ?? (source?.description || about)) : undefined) ?? wish;
}

/** The application may have added fields of its own, so every one counts. */
const chosenOptions = (values: unknown): string[] =>
  Object.entries(isRecord(values) ? values : {}).flatMap(([key, value]) => {
    const option = key.slice(stepId.length + 1);
    return option === 'model' ? [] : [`--${option}`, String(value)];
  });

/** What the form would begin with, for whoever wants none. */
const usualValues = (order: Order, task: Task) =>
  Object.fromEntries(fieldsOf(order, task).map(({ id, value }) => [`${stepId}.${id}`, value]));

function fieldsOf({ kind, model, shapes, shape, copies, seconds, size, quality }: Order, { language: { say } }: Task) {
  // The application has names of its own for all but the model.
  const choice = (id: string, values: readonly string[], value = values[0], label = id) => ({
    id,
    type: 'select',
    label,
    value,
    options: values.map((option) => ({ value: option, label: option })),
  });
  const lengths = [shortClip, longClip].map((length) => `${length}s`);
  const numbers = Array.from({ length: mostCopies }, (_, index) => String(index + 1));
  return [
    choice('model', [model], model, say.model),
    ...(shapes.length > 0 ? [choice('aspect-ratio', shapes, shape)] : []),
    ...(kind === 'video' ? [choice('duration', lengths, `${seconds}s`)] : []),
    ...(size ? [choice('image-size', ['1K', '2K', '4K'], size)] : []),
    ...(quality ? [choice('quality', ['low', 'medium', 'high'], quality)] : []),
    ...(copies > 1 ? [choice('batch', numbers, String(copies))] : []),
  ];
}

function ask(task: Task, order: Order): ChatPart[] | undefined {
  const { kind, title, prompt, sources, note } = order;
  const references = sources.map(({ nodeId, title }) => ({ nodeId, label: title }));
  const step = {
    id: stepId,
    title,
    ...(note && { description: note }),
    prompt,
    references,
    tool: tools.generate,
    cost: 'paid',
    fields: fieldsOf(order, task),
  };
  return callTool(task, tools.ask, { title: task.language.say.newMedia[kind], steps: [step] });
}

/** The pictures that were generated in this conversation, each as the card on which it lies, with all words that made it. */
function picturesMade({ history }: Pick<Task, 'history'>, isPicture: (model: unknown) => boolean): CardInput[] {
  const made: CardInput[] = [];
  for (const { arguments: call, result } of resultsOf({ events: history }, tools.generate)) {
    const { args, sourceNodeIds } = call;
    const { nodeId, artifactVersionIds } = result;
    if (!Array.isArray(args) || !isPicture(args[0]) || !Array.isArray(artifactVersionIds)) continue;
    const prompt = String(args[args.indexOf('--prompt') + 1]);
    const source = made.findLast((card) => Array.isArray(sourceNodeIds) && sourceNodeIds.includes(card.nodeId));
    const description = [...(source ? [source.description] : []), prompt].join('\n');
    const pictures = artifactVersionIds.map(String).slice(0, 1);
    made.push({ nodeId: String(nodeId), title: firstWords(prompt), description, pictures });
  }
  return made;
}
