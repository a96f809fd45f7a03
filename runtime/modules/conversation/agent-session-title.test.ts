/*
 * Checks how a title is taken from an agent's answer, how it is cleaned and cut, and what stands
 * in for it before the agent has proposed one. The cases are tables of input and expected text, so
 * a new rule is mostly a new row. The last test guards the running time instead of a result.
 */
import { describe, expect, it } from 'vitest';
import {
  agentResponseWithoutSessionTitle,
  normalizeAgentGeneratedSessionTitle,
  parseAgentSessionTitleResponse,
  provisionalSessionTitle,
} from './agent-session-title.js';

describe('the title in an answer of the agent', () => {
  it.each([
    ['a comment after the answer', 'Done.\n<!--AMBREL_SESSION_TITLE:Cat on Mars-->', 'Done.', 'Cat on Mars'],
    ['another spelling', 'Done.<!-- ambrel_session_title :\n Cat\n on Mars -->', 'Done.', 'Cat on Mars'],
    ['two comments', '<!--AMBREL_SESSION_TITLE:One-->a<!--AMBREL_SESSION_TITLE:Two-->b', 'ab', 'Two'],
    ['no comment', ' Done. ', 'Done.', undefined],
    ['a title of nothing but marks', 'Done.<!--AMBREL_SESSION_TITLE:**?!**-->', 'Done.', undefined],
    ['another comment', 'Done. <!-- TODO -->', 'Done. <!-- TODO -->', undefined],
  ])('is split off: %s', (_case, text, answer, title) => {
    // toEqual treats a missing property like an undefined one, so the rows without a title also
    // match an answer that has no title key at all.
    expect(parseAgentSessionTitleResponse(text)).toEqual({ answer, title });
    expect(agentResponseWithoutSessionTitle(text)).toBe(answer);
  });

  // Each ending is a point where the streamed text may stop before the closing marks. The blanks
  // in front of the comment have to go as well.
  it.each(['', ':', ': Cat o', ' '])('is hidden while it is still being written: "%s"', (end) => {
    expect(agentResponseWithoutSessionTitle(`Done.\n \t<!-- AMBREL_SESSION_TITLE${end}`)).toBe('Done.');
  });
});

// A Chinese character counts as two columns, so 24 of them fill the 48. The rare one in the third
// row takes two UTF-16 units but counts as one character: 39 + 1 = 40, and the second no longer
// fits.
it.each([
  ['at most 40 characters', 'x'.repeat(60), 'x'.repeat(40)],
  ['at most 48 columns', '猫'.repeat(30), '猫'.repeat(24)],
  ['no half character', `${'x'.repeat(39)}𠮷𠮷`, `${'x'.repeat(39)}𠮷`],
  ['no markup around it', '**《Cat》\u0007<on>  Mars**。', 'Cat》 on Mars'],
  ['marks inside', '"What is a cat? A pet"', 'What is a cat? A pet'],
])('a title has %s', (_case, proposal, title) => {
  expect(normalizeAgentGeneratedSessionTitle(proposal)).toBe(title);
});

describe('the title until then', () => {
  // Only a full stop does not end a sentence here, so the long prompts run into the limit of 40
  // characters. In the one about tea, the 40th is the T of "The"; this torn word is dropped, and
  // then the full stop before it.
  it.each([
    ['the first sentence', '/skill:poster  Draw a cat! Then a dog.', 'Draw a cat'],
    ['the first line with text', '\n \nDraw a cat\nand a dog', 'Draw a cat'],
    ['names without their sign', 'Ask @anna about [^12]cats @ noon', 'Ask anna about cats @ noon'],
    ['Chinese without gaps', '画 一只 猫；cat 狗', '画一只猫'],
    [
      'a cut, where a full stop ends nothing',
      'Draw a very small cat. Then a very large dog.',
      'Draw a very small cat. Then a very large',
    ],
    [
      'whole words',
      'Make me a 20-second spot for this tea. The brief is here.',
      'Make me a 20-second spot for this tea',
    ],
    ['the fallback for a command alone', '/skill:poster', 'Untitled'],
    ['the fallback for marks alone', '…', 'Untitled'],
    ['names of cards with their blanks', '@A·boat·of·paper\u2063 is the hero', 'A boat of paper is the hero'],
  ])('is %s', (_case, prompt, title) => {
    expect(provisionalSessionTitle(prompt, 'Untitled')).toBe(title);
  });

  // The marks are followed by a letter, so the pattern for trailing marks fails on them. If it
  // tried again from each of the 200,000, the time would grow with the square of their number.
  it('comes quickly from a prompt of nothing but marks', () => {
    const start = performance.now();
    provisionalSessionTitle(`a${'-'.repeat(200_000)}b`);
    expect(performance.now() - start).toBeLessThan(1000);
  });
});
