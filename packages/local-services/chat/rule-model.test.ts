/*
 * Checks the rule model through its own methods: how it judges or describes a picture, condenses a
 * conversation and names itself in the catalog. The questions go through `ask`, which builds a
 * request with a single user turn and reads the text that comes back.
 */
import sharp, { type Sharp } from 'sharp';
import { expect, it } from 'vitest';
import { illustrator } from '../media/picture-maker.js';
import { joinPieces } from './answer-pieces.js';
import type { ChatRequest } from './chat-request.js';
import { ruleModel } from './rule-model.js';

/**
 * Returns the first joined block, or an empty string when that is not text. `changes` is spread
 * last, so it can replace any field of the request.
 */
async function ask(text: string, changes: Partial<ChatRequest> = {}, pictures: string[] = []): Promise<string> {
  const turns: ChatRequest['turns'] = [{ role: 'user', text, pictures }];
  const request = { model: 'any', stream: false, system: '', turns, tools: [], ...changes };
  const pieces = await ruleModel(illustrator).answer(request, new AbortController().signal);
  const [block] = joinPieces([...(pieces as Iterable<never>)]);
  return block?.kind === 'text' ? block.text : '';
}

it('judges a picture by whether there is one, and says no more than it knows', async () => {
  // One colour all over, against a picture below that is blue on its left half only.
  const blank = sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } });
  const drawn = sharp(Buffer.from('<svg width="30" height="20"><rect width="15" height="20" fill="blue"/></svg>'));
  const verdictOn = async (picture: Sharp) => {
    const url = `data:image/png;base64,${(await picture.png().toBuffer()).toString('base64')}`;
    // An empty schema is enough to get a verdict as JSON, because the model only looks at whether
    // there is one.
    return JSON.parse(await ask('Check it', { answerSchema: {} }, [url]));
  };
  expect(await verdictOn(drawn)).toMatchObject({ verdict: 'pass', score: 1, issues: [] });
  expect(await verdictOn(blank)).toMatchObject({ verdict: 'fail', score: 0 });
  expect(await ask('What is it?', {}, ['data:image/png;base64,AAAA'])).toContain('no readable picture');
});

it('condenses a conversation to what the user said', async () => {
  const before = '<summary>\n## Goal\n- Tea\n</summary>';
  const conversation =
    '<conversation>\n[user]\nAdd a card\nplease\n\n[assistant]\nDone\n\n[user]\nThanks\n</conversation>';
  // The earlier summary keeps its heading and its point. Each user turn adds its first line, so
  // "please" is dropped, and so is the assistant's "Done".
  expect(await ask(`${before}\n\n${conversation}\n\nWrite the summary.`)).toBe(
    '## Goal\n- Tea\n- Add a card\n- Thanks',
  );
});

it('has a name in the language of whoever asks', async () => {
  const nameIn = async (language: string) => (await ruleModel(illustrator).catalog(language)).data[0]?.display_name;
  expect([await nameIn('zh-CN'), await nameIn('en-US')]).toEqual(['简单规则', 'Simple rules']);
});
