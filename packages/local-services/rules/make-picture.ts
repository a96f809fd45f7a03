/*
 * Carries a request for a picture one step further with each call, reading from the results in the
 * task how far it has come. A form comes first, then a card, and then generation, if the form was
 * answered with the mode 'automatic'. Each step returns its tool call at once, so the order of the
 * checks is the order of the steps.
 */
import { isRecord } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import { firstWords, madeCards } from './card-text.js';
import { goalIn, topicIn } from './goal.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

const model = 'z-image';
const shapes = ['1:1', '4:3', '3:4', '16:9', '9:16'];
const stepId = 'picture';

/**
 * Prepares a card for the picture and, if the user chose so in the form, has it generated. That costs power points, so nothing
 * happens here without the form.
 */
export function makePicture(task: Task): ChatPart[] {
  const { language, canvas, events } = task;
  const { say } = language;
  const words = events.flatMap((event) => ('said' in event ? [event.said] : []));
  // The latest request for a picture counts, so a later remark doesn't replace it. Without one,
  // the last words do.
  const wish = words.findLast((said) => goalIn(said, language) === 'picture') ?? words.at(-1) ?? '';
  const prompt = topicIn(wish, language) ?? wish;
  const [answer] = resultsOf(task, tools.ask);
  if (!answer) return ask(task, prompt) ?? [{ text: say.noAnswer }];

  // A card made by an earlier call is found here, which keeps the next call from creating a second
  // one.
  const target = canvas.target?.nodeId ?? madeCards(task)[0]?.nodeId;
  const draft = { title: firstWords(prompt), prompt, requestedKind: 'image', interactionStepId: stepId };
  if (!target) return callTool(task, tools.createCard, draft) ?? [{ text: say.noAnswer }];
  const ready = [{ text: say.pictureReady }];
  if (answer.result.executionMode !== 'automatic') return ready;
  // Without this check, a call after generation would order and charge for the same picture again.
  if (resultsOf(task, tools.generate).length > 0) return [{ text: say.pictureDone }];
  const args = [model, '--prompt', prompt, ...chosenOptions(answer.result.values)];
  return callTool(task, tools.generate, { mode: 'execute', args, targetNodeId: target }) ?? ready;
}

/** The application may have added fields of its own, so every one counts. */
const chosenOptions = (values: unknown): string[] =>
  Object.entries(isRecord(values) ? values : {}).flatMap(([key, value]) => {
    // Cuts the step's id and the sign after it: "picture.aspect-ratio" loses 8 characters and
    // becomes "--aspect-ratio". The model is left out because it already leads the arguments.
    const option = key.slice(stepId.length + 1);
    return option === 'model' ? [] : [`--${option}`, String(value)];
  });

function ask(task: Task, prompt: string): ChatPart[] | undefined {
  const { say } = task.language;
  // The first value is the preselected one, so the order of the shapes makes '1:1' the default.
  const choice = (id: string, label: string, values: string[]) => ({
    id,
    type: 'select',
    label,
    value: values[0],
    options: values.map((value) => ({ value, label: value })),
  });
  const fields = [choice('model', say.model, [model]), choice('aspect-ratio', say.shape, shapes)];
  const step = { id: stepId, title: firstWords(prompt), prompt, tool: tools.generate, cost: 'paid', fields };
  return callTool(task, tools.ask, { title: say.newPicture, steps: [step] });
}
