import type { ChatPart } from '../service-script.js';
import { parseRecord } from './chat-request.js';

/** An answer as it grows. The arguments of a call follow it as pieces of JSON text. */
export type AnswerPiece =
  { text: string } | { thinking: string } | { call: { id: string; name: string } } | { argumentText: string };

/** A space goes with the word after it; writing without spaces comes sign by sign. */
const words = /\s*[^\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]+|\s*\S|\s+$/gu;
const argumentPieces = /.{1,40}/gsu;

export function* piecesOf(parts: readonly ChatPart[]): Generator<AnswerPiece> {
  for (const part of parts) {
    if ('text' in part) for (const text of part.text.match(words) ?? []) yield { text };
    else if ('thinking' in part) for (const thinking of part.thinking.match(words) ?? []) yield { thinking };
    else {
      const { id = `call_${crypto.randomUUID()}`, name } = part.toolCall;
      yield { call: { id, name } };
      const json = JSON.stringify(part.toolCall.arguments ?? {});
      for (const argumentText of json.match(argumentPieces) ?? []) yield { argumentText };
    }
  }
}

export type AnswerBlock =
  | { kind: 'text'; text: string }
  | { kind: 'thinking'; text: string }
  | { kind: 'call'; id: string; name: string; argumentText: string };

/** The finished blocks of an answer that does not have to come piece by piece. */
export function joinPieces(pieces: readonly AnswerPiece[]): AnswerBlock[] {
  const blocks: AnswerBlock[] = [];
  for (const piece of pieces) {
    const last = blocks.at(-1);
    if ('call' in piece) blocks.push({ kind: 'call', ...piece.call, argumentText: '' });
    else if ('argumentText' in piece) {
      if (last?.kind === 'call') last.argumentText += piece.argumentText;
    } else {
      const [kind, text] = 'text' in piece ? (['text', piece.text] as const) : (['thinking', piece.thinking] as const);
      if (last?.kind === kind) last.text += text;
      else blocks.push({ kind, text });
    }
  }
  return blocks;
}

export const callArguments = (argumentText: string): Record<string, unknown> => parseRecord(argumentText) ?? {};
