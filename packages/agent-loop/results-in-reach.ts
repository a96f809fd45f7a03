import { bothEnds } from './both-ends.js';
import { estimateMessageTokens } from './context-size.js';
import type { ImageContent, TextContent } from './messages.js';
import type { ModelView } from './model-view.js';
import type { TranscriptMessage } from './transcript.js';

const leftOut =
  '[Left out: the results of these calls are too long together. Ask for it again, with fewer calls at once]';

/**
 * The view with the results of each answer cut to what the model can read at once: they stay with their calls, so no
 * summary could make room for them. The same results are cut in the same way each time, as services keep what they have
 * read.
 */
export function withResultsInReach(view: ModelView, maxTokens: number): ModelView {
  const messages: TranscriptMessage[] = [];
  let results: TranscriptMessage[] = [];
  for (const entry of view.messages) {
    if (entry.message.role === 'toolResult') results.push(entry);
    else {
      messages.push(...shorten(results, maxTokens), entry);
      results = [];
    }
  }
  return { ...view, messages: [...messages, ...shorten(results, maxTokens)] };
}

/** The first ones stay whole, as far as there is room. Of the others the beginning and the end are left. */
function shorten(results: readonly TranscriptMessage[], maxTokens: number): readonly TranscriptMessage[] {
  const whole = results.map((entry) => ({ entry, tokens: estimateMessageTokens(entry.message) }));
  let room = maxTokens - whole.reduce((sum, { tokens }) => sum + tokens, 0);
  if (room >= 0) return results;
  const short = results.map((entry) => {
    const cut = withEndsOnly(entry, maxTokens / results.length);
    return { entry: cut, tokens: estimateMessageTokens(cut.message) };
  });
  room = maxTokens - short.reduce((sum, { tokens }) => sum + tokens, 0);
  return whole.map(({ entry, tokens }, index) => {
    const missing = tokens - short[index]!.tokens;
    if (missing > room) return short[index]!.entry;
    room -= missing;
    return entry;
  });
}

function withEndsOnly(entry: TranscriptMessage, maxLetters: number): TranscriptMessage {
  const cut = (part: TextContent | ImageContent): TextContent =>
    part.type === 'text'
      ? { ...part, text: bothEnds(part.text, maxLetters, leftOut) }
      : { type: 'text', text: leftOut };
  const { message } = entry;
  return message.role === 'toolResult'
    ? { ...entry, message: { ...message, content: message.content.map(cut) } }
    : entry;
}
