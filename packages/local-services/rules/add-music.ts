import { isRecord } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

/** Looks what music there is, and takes a track whose title or kind the user has named, or else the first. */
export function addMusic(task: Task): ChatPart[] {
  const { language, canvas, events } = task;
  const { say } = language;
  const [used] = resultsOf(task, tools.useMusic);
  const [found] = resultsOf(task, tools.findMusic);
  if (!found) return callTool(task, tools.findMusic, {}) ?? [{ text: say.noAnswer }];
  const tracks = Array.isArray(found.result.tracks) ? found.result.tracks.filter(isRecord) : [];
  const words = events.map((event) => ('said' in event ? event.said : '')).join(' ');
  const isNamed = (name: unknown) => typeof name === 'string' && words.toLowerCase().includes(name.toLowerCase());
  const track = tracks.find(({ title, category }) => isNamed(title) || isNamed(category)) ?? tracks[0];
  if (!track) return [{ text: say.noAnswer }];
  if (used) return [{ text: say.placed(String(track.title)) }];
  const target = canvas.target && { targetNodeId: canvas.target.nodeId };
  return callTool(task, tools.useMusic, { trackId: track.id, ...target }) ?? [{ text: say.noAnswer }];
}
