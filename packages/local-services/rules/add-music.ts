import { isRecord } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

/** How people call the categories of the music package, of which the tool tells only the English names. */
const moods: Readonly<Record<string, RegExp>> = {
  bright: /明快|轻快|欢快|快乐|明る|楽し|cheerful|happy|upbeat|fröhlich|heiter|joyeu|gaie?\b|alegre/i,
  calm: /平静|安静|宁静|舒缓|放松|静か|穏やか|quiet|relax|ruhig|entspann|calme|tranquil/i,
  tender: /温柔|温暖|温馨|浪漫|抒情|優し|やさし|gentle|romantic|zärtlich|sanft|tendre|tiern/i,
  playful: /俏皮|活泼|可爱|かわい|funny|verspielt|lustig|espiègle|jugu?et/i,
  tense: /紧张|悬疑|緊張|suspense|spannend|tendue?\b|tens[ao]\b/i,
  driving: /动感|激昂|热血|节奏感|激し|energetic|treibend|entraînant|enérgic/i,
};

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
  const isMeant = (category: unknown) => isNamed(category) || moods[String(category)]?.test(words);
  const track = tracks.find(({ title, category }) => isNamed(title) || isMeant(category)) ?? tracks[0];
  if (!track) return [{ text: say.noAnswer }];
  if (used) return [{ text: say.placed(String(track.title)) }];
  const target = canvas.target && { targetNodeId: canvas.target.nodeId };
  return callTool(task, tools.useMusic, { trackId: track.id, ...target }) ?? [{ text: say.noAnswer }];
}
