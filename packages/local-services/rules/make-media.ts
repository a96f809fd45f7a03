import { isRecord } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import type { CardInput } from './application-blocks.js';
import { firstWords, madeCards } from './card-text.js';
import { goalIn, topicIn } from './goal.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

interface Medium {
  kind: 'image' | 'video';
  /** Its command has the same name. */
  model: string;
  shapes: readonly string[];
  /** Of the selection, that it goes by. */
  mostPictures: number;
}

const media = {
  picture: { kind: 'image', model: 'z-image', shapes: ['1:1', '4:3', '3:4', '16:9', '9:16'], mostPictures: 0 },
  edit: { kind: 'image', model: 'qwen-image-edit', shapes: [], mostPictures: 5 },
  clip: { kind: 'video', model: 'grok-imagine-video', shapes: ['16:9', '9:16', '1:1'], mostPictures: 1 },
} as const satisfies Record<string, Medium>;

const stepId = 'picture';

/** What is to be made, once the user's words and selection have been read. */
interface Order extends Medium {
  prompt: string;
  sources: CardInput[];
}

/**
 * Prepares a card for a picture or clip and, if the user chose so in the form, has it generated. That costs power points, so
 * nothing happens here without the form.
 */
export function makeMedia(task: Task, goal: keyof typeof media): ChatPart[] {
  const { language, canvas } = task;
  const { say } = language;
  const order = readOrder(task, goal);
  const { kind, model, prompt, sources } = order;
  const [answer] = resultsOf(task, tools.ask);
  if (!answer) return ask(task, order) ?? [{ text: say.noAnswer }];

  const target = canvas.target?.nodeId ?? madeCards(task)[0]?.nodeId;
  const sourceNodeIds = sources.map(({ nodeId }) => nodeId);
  const draft = { title: firstWords(prompt), prompt, requestedKind: kind, interactionStepId: stepId, sourceNodeIds };
  if (!target) return callTool(task, tools.createCard, draft) ?? [{ text: say.noAnswer }];
  const ready = [{ text: say.mediaReady }];
  if (answer.result.executionMode !== 'automatic') return ready;
  if (resultsOf(task, tools.generate).length > 0) return [{ text: say.mediaDone[kind] }];
  const assetVersionIds = sources.flatMap(({ pictures }) => pictures).slice(0, order.mostPictures);
  const inputs = assetVersionIds.flatMap((_, index) => ['--image', `{{asset:${index}}}`]);
  const args = [model, '--prompt', prompt, ...inputs, ...chosenOptions(answer.result.values)];
  const call = { mode: 'execute', args, assetVersionIds, targetNodeId: target, sourceNodeIds };
  return callTool(task, tools.generate, call) ?? ready;
}

function readOrder({ events, language, canvas }: Task, goal: keyof typeof media): Order {
  const words = events.flatMap((event) => ('said' in event ? [event.said] : []));
  const wish = words.findLast((said) => goalIn(said, language) === goal) ?? words.at(-1) ?? '';
  const sources = canvas.selection.filter(({ pictures }) => pictures.length > 0).slice(0, media[goal].mostPictures);
  // Without a picture there is nothing to edit.
  const medium = goal === 'edit' && sources.length === 0 ? media.picture : media[goal];
  return { ...medium, prompt: goal === 'picture' ? (topicIn(wish, language) ?? wish) : wish, sources };
}

/** The application may have added fields of its own, so every one counts. */
const chosenOptions = (values: unknown): string[] =>
  Object.entries(isRecord(values) ? values : {}).flatMap(([key, value]) => {
    const option = key.slice(stepId.length + 1);
    return option === 'model' ? [] : [`--${option}`, String(value)];
  });

function ask(task: Task, { kind, model, shapes, prompt, sources }: Order): ChatPart[] | undefined {
  const { say } = task.language;
  const choice = (id: string, label: string, values: readonly string[]) => ({
    id,
    type: 'select',
    label,
    value: values[0],
    options: values.map((value) => ({ value, label: value })),
  });
  const fields = [
    choice('model', say.model, [model]),
    ...(shapes.length > 0 ? [choice('aspect-ratio', say.shape, shapes)] : []),
  ];
  const references = sources.map(({ nodeId, title }) => ({ nodeId, label: title }));
  const step = {
    id: stepId,
    title: firstWords(prompt),
    prompt,
    references,
    tool: tools.generate,
    cost: 'paid',
    fields,
  };
  return callTool(task, tools.ask, { title: say.newMedia[kind], steps: [step] });
}
