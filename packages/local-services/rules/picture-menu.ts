import type { ChatPart } from '../service-script.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

// What the menu of a picture asks for.

/** Puts the picture that is meant into the user's library. */
export function keepPicture(task: Task): ChatPart[] {
  const { say } = task.language;
  if (resultsOf(task, tools.keep).length > 0) return [{ text: say.done }];
  const versionId = task.canvas.selection[0]?.pictures[0];
  return (versionId && callTool(task, tools.keep, { versionId })) || [{ text: say.noAnswer }];
}

/** One that was made here comes with the words that it was made from. */
export function tellPrompt({ canvas, language }: Task): ChatPart[] {
  return [{ text: canvas.selection[0]?.description || language.say.cannotSee }];
}
