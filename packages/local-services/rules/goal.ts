import type { Language } from './languages/language.js';
import type { Task } from './task.js';

/** What a task is to reach on the canvas. */
export type Goal = NamedGoal | 'edit' | 'clip' | 'keep' | 'prompt';

/** Those that the user's words can tell. */
type NamedGoal = 'page' | 'summary' | 'arrange' | 'music' | 'picture' | 'cards' | 'board' | 'film' | 'text';

/** In the order in which they are tried: "a card with ideas" is a card. */
const goals: readonly NamedGoal[] = [
  'page',
  'summary',
  'arrange',
  'music',
  'picture',
  'cards',
  'board',
  'film',
  'text',
];

/** What stands behind a colon or between quotation marks is for the cards, word by word. */
const afterColon = /[:：](?!\/\/)\s*(?<content>\S.*)$/s;
const quoted = /["“„«「『](?<content>.+?)["”“»」』]/s;

export const contentIn = (words: string): string | undefined =>
  (quoted.exec(words) ?? afterColon.exec(words))?.groups?.content?.trim();

/** How the menu and the dialogs of pictures word what the user wants. They do so in English, whatever the user speaks. */
const wishesOfPages: readonly (readonly [wish: RegExp, goal: Goal])[] = [
  [/^Create a genuine new camera view|^Apply this edit only within the black mask area/, 'edit'],
  [/\nSettings: .+ result\(s\)\.$/, 'edit'],
  [/^Save the selected image to the personal asset library/, 'keep'],
  [/^Analyze the selected image and write an English generation prompt/, 'prompt'],
];

/** "Add a card: sort the mail" is no wish to sort, so what surrounds the content counts first. */
export function goalIn(words: string, { wishes }: Language): Goal | undefined {
  const [, wished] = wishesOfPages.find(([wish]) => wish.test(words)) ?? [];
  if (wished) return wished;
  const instruction = words.replace(quoted, '').replace(afterColon, '');
  const find = (text: string) => goals.find((goal) => wishes[goal].test(text));
  return find(instruction) ?? find(words);
}

/** Said in the middle of something else, these ask for one more thing or another wording. */
const addsOnly: ReadonlySet<Goal> = new Set(['cards', 'text']);

/** The goal, and the task from where it was set: another wish in between replaces it. */
export function currentGoal(task: Task): { goal: Goal | undefined; task: Task } {
  let goal: Goal | undefined;
  let start = 0;
  for (const [index, event] of task.events.entries()) {
    const next = 'said' in event ? (event.goal ?? goalIn(event.said, task.language)) : undefined;
    if (!next || next === goal || (goal && addsOnly.has(next))) continue;
    goal = next;
    start = index;
  }
  return { goal, task: { ...task, events: task.events.slice(start) } };
}

/** What the words are about, without the punctuation around it. */
export function topicIn(words: string, { topics }: Language): string | undefined {
  for (const topic of topics) {
    const found = topic
      .exec(words)
      ?.groups?.topic?.split('\n')[0]
      ?.replace(/^[\s"“„«「]+|[\s.!?。！？"”“»」]+$/g, '');
    if (found) return found;
  }
  return undefined;
}
