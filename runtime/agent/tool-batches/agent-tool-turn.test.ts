/*
 * Checks how the tool calls of one model response are read, ordered, reduced and put back, and how
 * failures are worded. Responses are plain arrays of parts, built by two small helpers, so no
 * model or tool runs. Most cases first turn the parts into calls with readRawToolCalls and hand
 * those on, since the sequencing and rewriting functions work on calls that have an ordinal. The
 * last group compares two views of the same failure: the one the model gets and the one that is
 * stored.
 */
import { describe, expect, it } from 'vitest';
import { DomainError } from '../../kernel/domain-error.js';
import {
  modelVisibleToolFailure,
  orderedVevaviToolBatchCallIds,
  readRawToolCalls,
  rejectUnsafeParallelVevaviToolCalls,
  rewriteToolTurn,
  sequenceVevaviToolBatch,
  serializeToolTurn,
  toolBatchFailure,
  UnsafeParallelVevaviToolBatchError,
  unsafeParallelVevaviToolCallIds,
  visibleToolTurn,
} from './agent-tool-turn.js';

const text = (text: string) => ({ type: 'text', text });
/**
 * The id defaults to the tool name, so calling one tool twice gives a duplicate id unless an id is
 * passed.
 */
const call = (toolName: string, toolCallId = toolName, input: unknown = {}) => ({
  type: 'tool-call',
  toolCallId,
  toolName,
  input,
});

describe('reading the calls of a response', () => {
  it('counts the calls alone, and takes inputs as objects and as JSON texts', () => {
    // Ordinals count calls, not positions: the call at index 1 gets ordinal 0 and the one at index
    // 3 gets 1. The null part is skipped without an error.
    const content = [text('Hm'), call('a', '1', { b: 1, a: undefined }), null, call('b', '2', '{"b":1,"a":2}')];
    expect(readRawToolCalls(content)).toEqual([
      { ordinal: 0, toolCallId: '1', toolName: 'a', rawInput: { b: 1 } },
      { ordinal: 1, toolCallId: '2', toolName: 'b', rawInput: { a: 2, b: 1 } },
    ]);
    expect(readRawToolCalls('Hm')).toEqual([]);
  });

  const unkept = 'Tool batch contains a Tool Call that cannot be persisted';
  // The limits are met closely: an id may have 240 characters and this one has 241. The huge input
  // is 256 * 1024 characters plus its two quotes, so it is over the limit by two, and its length
  // is checked before it is parsed.
  it.each<[string, object, string]>([
    ['an id that is too long', call('a', 'x'.repeat(241)), unkept],
    ['no name', call(''), unkept],
    ['a call that the provider has made', { ...call('a'), providerExecuted: true }, unkept],
    ['a damaged input', call('a', 'a', '{"a":'), 'Tool input is not valid JSON'],
    ['a list as input', call('a', 'a', []), 'Tool input JSON is invalid or too large'],
    ['a huge input', call('a', 'a', `"${'x'.repeat(256 * 1024)}"`), 'Tool input JSON is invalid or too large'],
  ])('fails as a whole for %s', (_case, part, message) => {
    // The valid call stands first and is still not returned, because one bad call makes the whole
    // read throw.
    expect(() => readRawToolCalls([call('good'), part])).toThrow(new Error(message));
  });
});

describe('a turn of several calls', () => {
  it('runs as a batch when it looks at the canvas and arranges it, looking first', () => {
    // The model names the layout first. The result is in running order and its ordinals are
    // numbered anew, so look moves from 1 to 0.
    const content = [call('vevavi_auto_layout', 'layout'), call('vevavi_inspect', 'look')];
    expect(sequenceVevaviToolBatch(readRawToolCalls(content))).toMatchObject([
      { ordinal: 0, toolCallId: 'look' },
      { ordinal: 1, toolCallId: 'layout' },
    ]);
    expect(orderedVevaviToolBatchCallIds(content)).toEqual(['look', 'layout']);
    expect(unsafeParallelVevaviToolCallIds(content)).toEqual([]);
  });

  // Two looks lack a layout, so one tool is found for two calls. Three calls fail on their number
  // alone. With bash, again one of the two calls is found.
  it.each([
    [['vevavi_inspect', 'vevavi_inspect']],
    [['vevavi_inspect', 'vevavi_auto_layout', 'vevavi_inspect']],
    [['vevavi_inspect', 'bash']],
  ])('is refused side by side: %j', (tools) => {
    // Ids come from the position, as the default would repeat for the tools named twice.
    const ids = tools.map((_tool, index) => `${index}`);
    const content = tools.map((tool, index) => call(tool, ids[index]));
    expect(orderedVevaviToolBatchCallIds(content)).toEqual([]);
    expect(() => rejectUnsafeParallelVevaviToolCalls(content)).toThrow(new UnsafeParallelVevaviToolBatchError(ids));
  });

  it('is cut to the call that looks, or else to the first', () => {
    const left = (...tools: string[]) => serializeToolTurn(readRawToolCalls(tools.map((tool) => call(tool))));
    // The second call wins: asset_version_inspect has rank 20, while image_inspect is not in the
    // table and gets 100.
    expect(left('image_inspect', 'asset_version_inspect')).toMatchObject([{ toolCallId: 'asset_version_inspect' }]);
    expect(left('asset_version_inspect', 'vevavi_inspect')).toMatchObject([{ toolCallId: 'vevavi_inspect' }]);
    // Both have rank 100, so the lower ordinal decides.
    expect(left('edit', 'bash')).toMatchObject([{ toolCallId: 'edit' }]);
    // Duplicate ids are refused before any ranking, since an id could then no longer tell which
    // call is meant. The error lists the ids with their repetition.
    expect(() => left('bash', 'edit', 'bash')).toThrow(
      expect.objectContaining({ toolCallIds: ['bash', 'edit', 'bash'] }),
    );
  });

  it('keeps everything else in its place when its calls are chosen anew', () => {
    const [a, b, c] = [call('a'), call('b'), call('c')];
    const content = [text('1'), a, text('2'), b, text('3'), c, text('4')];
    const calls = readRawToolCalls(content);
    // The chosen call c takes the first call's place, where a stood; the places of b and c then
    // have nothing left and disappear.
    expect(rewriteToolTurn(content, [calls[2]!])).toEqual([text('1'), c, text('2'), text('3'), text('4')]);
    expect(rewriteToolTurn([a, text('1'), b], [calls[1]!, calls[0]!])).toEqual([b, text('1'), a]);
    expect(() => rewriteToolTurn([a], [calls[1]!])).toThrow('Tool turn rewrite is missing the model Tool Call');
  });
});

it('shows a turn that has both words and calls', () => {
  // Texts are joined by a line break and trimmed at the outer ends only, so the break between the
  // two parts survives.
  expect(visibleToolTurn([text(' Let me'), call('bash', 'one'), text('see. ')])).toEqual({
    text: 'Let me\nsee.',
    toolCalls: [{ toolCallId: 'one', toolName: 'bash' }],
  });
  // A blank text trims to nothing, so the turn counts as one without words.
  expect(visibleToolTurn([text(' '), call('bash')])).toBeUndefined();
  expect(visibleToolTurn([text('Done')])).toBeUndefined();
});

describe('a failed call', () => {
  const path = '/home/me/pictures/cat.png';
  const refusal = new DomainError('busy', `Busy with ${path}`, { nodeId: 'cat' });

  it.each<[string, unknown, string]>([
    [
      'a refusal, with its code',
      refusal,
      '{"runtimeError":{"code":"busy","values":{"nodeId":"cat"}},"diagnostic":"Busy with [local-path]"}',
    ],
    [
      'what a tool has to say',
      Object.assign(new Error('Task failed'), { outcomeText: `No ${path}` }),
      'No [local-path]',
    ],
  ])('tells the model %s', (_case, error, message) => {
    // String gives the bare message, with no "Error:" prefix, because the class overrides
    // toString.
    expect(String(toolBatchFailure(error))).toBe(message);
    expect(modelVisibleToolFailure(error)).toMatchObject({ message, cause: error });
  });

  it('keeps any other failure as it is for the model, and stores it without secrets', () => {
    const error = new Error(`Cannot read ${path}`);
    // The very same object comes back, so its path is still in the message; only the stored form
    // below replaces it.
    expect(modelVisibleToolFailure(error)).toBe(error);
    expect(String(toolBatchFailure(error))).toBe('Cannot read [local-path]');
    // A thrown value that is no object is turned into text as it is.
    expect(String(toolBatchFailure('stopped'))).toBe('stopped');
  });
});
