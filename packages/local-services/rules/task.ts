import { type ChatRequest, type ChatTurn, type OfferedTool, parseRecord, type ToolCall } from '../chat/chat-request.js';
import { type CanvasRequest, isHostNote, readUserWords } from './application-blocks.js';
import type { Goal } from './goal.js';
import type { Language } from './languages/language.js';
import { languageOf } from './languages/language-of.js';
import { readSkillWish } from './skill-wish.js';
import { isKnownTool } from './tool-results.js';

/** What has happened in the task so far: the user spoke, or a tool was called and answered. */
export type TaskEvent =
  | {
      said: string;
      /** Of the skill that the user has chosen for it. */
      goal?: Goal;
    }
  | {
      call: ToolCall;
      /** What the tool answered; `undefined` when it failed. */
      result: Record<string, unknown> | undefined;
      text: string;
    };

/** Everything from the user's latest question on. The rules keep no memory: they read here how far they are. */
export interface Task {
  events: TaskEvent[];
  language: Language;
  tools: readonly OfferedTool[];
  canvas: CanvasRequest;
  wantsTitle: boolean;
  /** How often the user has spoken in the whole conversation. */
  userTurns: number;
}

export function readTask({ turns, tools }: ChatRequest): Task {
  const events: TaskEvent[] = [];
  const calls = new Map<string, ToolCall>();
  /** Newest task first, and within it in order: a task keeps the language in which it began. */
  const said: string[] = [];
  let taskWords = 0;
  let canvas: CanvasRequest = { selection: [] };
  let wantsTitle = false;
  let answered = false;
  for (const turn of turns) {
    if (turn.role === 'assistant') {
      for (const call of turn.calls) calls.set(call.id, call);
      answered = turn.calls.length === 0;
    } else if (turn.role === 'tool') {
      const call = calls.get(turn.callId);
      if (call) events.push({ call, result: resultOf(call, turn), text: turn.text });
    } else if (!isHostNote(turn.text)) {
      const spoken = readUserWords(turn.text);
      if (answered && !spoken.continues && spoken.words) {
        events.length = 0;
        taskWords = 0;
        canvas = { selection: [] };
        wantsTitle = false;
      }
      answered = false;
      canvas = { ...canvas, ...spoken.canvas };
      wantsTitle ||= spoken.wantsTitle;
      if (!spoken.words) {
        // The application resumes after a crash: what was cut off is tried again, unless it may have been paid for.
        if (spoken.continues) while (hasFailed(events.at(-1)) && !mayBePaid(events.at(-1))) events.pop();
        continue;
      }
      const wish = readSkillWish(spoken.words);
      events.push(wish);
      said.splice(taskWords, 0, wish.said);
      taskWords += 1;
    }
  }
  const language = languageOf(said);
  const isNew = (event: TaskEvent) => !('said' in event && language.wishes.goOn.test(event.said));
  return { events: events.filter(isNew), language, tools, canvas, wantsTitle, userTurns: said.length };
}

/** Where nobody says whether a call has failed, its answer does: the tools that the rules use answer with a record. */
function resultOf(
  { name }: ToolCall,
  { text, isError }: Extract<ChatTurn, { role: 'tool' }>,
): Record<string, unknown> | undefined {
  if (isError) return undefined;
  return parseRecord(text) ?? (isError === undefined && isKnownTool(name) ? undefined : {});
}

function mayBePaid(event: TaskEvent | undefined): boolean {
  return event !== undefined && 'call' in event && /resubmission is prohibited|result is uncertain/.test(event.text);
}

function hasFailed(event: TaskEvent | undefined): boolean {
  return event !== undefined && 'call' in event && event.result === undefined;
}
