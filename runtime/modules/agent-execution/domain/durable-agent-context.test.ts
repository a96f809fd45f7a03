/*
 * Exercises the reading, scanning, comparing and normalizing of stored agent contexts, plus the
 * hash of an outcome and the check of tool identities. Small builders make message parts with
 * sound defaults, and a case overrides just the member it is about. The scans then pass through
 * the real scanner, and the comparison cases take two such scans, the stored one first. Refusals
 * are recognized by their message, so the wording of the problems is part of what is pinned here.
 */
import { describe, expect, it } from 'vitest';
import {
  agentToolBatchJsonHash,
  assertDurableTaskCheckpointIdentity,
  type DurableAgentMessage,
  findRewrittenToolMessage,
  normalizeDurableTaskToolOutcome,
  parseDurableAgentContext,
  scanCheckpointToolMessages,
} from './durable-agent-context.js';

/**
 * The spread comes last, so an explicit `input: undefined` replaces the default `{}` and reaches
 * the scanner as a missing input.
 */
const call = (toolCallId: string, members: object = {}) => ({
  type: 'tool-call',
  toolCallId,
  toolName: 'look',
  input: {},
  ...members,
});
const result = (toolCallId: string, members: object = {}) => ({
  type: 'tool-result',
  toolCallId,
  toolName: 'look',
  output: { type: 'json', value: 1 },
  ...members,
});
const assistant = (...content: unknown[]) => ({ role: 'assistant', content });
const tool = (...content: unknown[]) => ({ role: 'tool', content });
/**
 * The cast lets malformed parts through the type check, as parsed JSON would bring them.
 */
const scan = (...messages: object[]) => scanCheckpointToolMessages(messages as DurableAgentMessage[]);

describe('a stored context', () => {
  // The cases follow the order of the checks. A role of `toString` finds nothing because the roles
  // are looked up in a Map, which knows no inherited names. Missing content and `null` content
  // give different problems, as presence is tested before form. A system message takes only text
  // and a tool message only a list, so `[]` and an empty string fail there, though a user message
  // may have either.
  it.each([
    [null, 'context is missing'],
    ['{', 'context JSON is corrupted'],
    ['[]', 'context format is invalid'],
    ['{}', 'messages are missing'],
    ['{"messages":[[]]}', 'message format is invalid'],
    ['{"messages":[{"role":"toString","content":""}]}', 'message role is invalid'],
    ['{"messages":[{"role":"user"}]}', 'message content is missing'],
    ['{"messages":[{"role":"system","content":[]}]}', 'message content format is invalid'],
    ['{"messages":[{"role":"tool","content":""}]}', 'message content format is invalid'],
    ['{"messages":[{"role":"user","content":null}]}', 'message content format is invalid'],
  ])('is refused when it is %s', (text, problem) => {
    expect(() => parseDurableAgentContext(text)).toThrow(`Durable Task Scheduler checkpoint ${problem}`);
  });

  // Only messages are checked, not their parts, so even `null` in an assistant's list passes, and
  // `version` must survive because the parsed object itself is returned.
  it('is read as it is, with members that nobody knows', () => {
    const context = {
      messages: [
        { role: 'system', content: '' },
        { role: 'user', content: 'text' },
        { role: 'user', content: [] },
        assistant(null, { type: 'unknown' }),
      ],
      version: 7,
    };
    expect(parseDurableAgentContext(JSON.stringify(context))).toStrictEqual(context);
  });
});

describe('the tool calls of a context', () => {
  it('are found with their results, wherever these stand', () => {
    // The result of `a` stands before its call, which works because results are matched only after
    // all messages are read. The bare string is skipped as it is no record, and `c` shows that an
    // assistant message may hold a result too. An input of `null` counts as given; only
    // `undefined` is refused.
    const { calls, results, unresolved } = scan(
      tool(result('a'), 'no part', { type: 'text', text: '' }),
      assistant(call('a', { input: { z: 1, a: undefined, b: -0 } }), call('b', { input: null })),
      { role: 'user', content: 'text' },
      assistant(call('c'), result('c')),
    );
    expect([...calls.keys()]).toEqual(['a', 'b', 'c']);
    // Canonical text sorts the members, drops the undefined one and writes -0 as 0.
    expect(calls.get('a')!.canonicalInput).toBe('{"b":0,"z":1}');
    expect([...results.keys()]).toEqual(['a', 'c']);
    expect(unresolved.map(({ toolCallId }) => toolCallId)).toEqual(['b']);
  });

  // Each list breaks one rule of the scanner. In the orphan case `a` has no result either, but an
  // open call is no error: it would merely be listed as unresolved.
  it.each<[string, object[]]>([
    ['does not accept raw tool-error parts', [tool({ type: 'tool-error' })]],
    ['tool-call message role is invalid', [tool(call('a'))]],
    ['tool-call format is invalid', [assistant(call(''))]],
    ['toolCallId is duplicated: a', [assistant(call('a')), assistant(call('a'))]],
    ['tool-call input is invalid: a', [assistant(call('a', { input: undefined }))]],
    ['tool-result message role is invalid', [{ role: 'user', content: [result('a')] }]],
    ['tool-result format is invalid', [tool(result('a', { output: [] }))]],
    ['tool-result is duplicated: a', [assistant(call('a')), tool(result('a'), result('a'))]],
    ['contains an orphaned tool-result: b', [assistant(call('a')), tool(result('b'))]],
    ['Tool name does not match: a', [assistant(call('a')), tool(result('a', { toolName: 'move' }))]],
  ])('are refused: %s', (problem, messages) => {
    // An Error as the expectation compares the whole message, where a string would be content with
    // a part of it.
    expect(() => scan(...messages)).toThrow(new Error(`Durable Task Scheduler checkpoint ${problem}`));
  });
});

describe('a context that takes the place of another', () => {
  const stored = scan(assistant(call('a', { input: { x: 1, y: 2 } }), call('b')), tool(result('a')));

  it('may add messages and write members in another order', () => {
    // The plain JSON texts of the input of `a` differ here, `{"y":2,"x":1}` against
    // `{"x":1,"y":2}`, so the comparison has to fall back on the canonical texts. The new call `c`
    // and the new result of `b` are not looked at, since only stored entries are walked.
    const next = scan(
      assistant(call('c'), call('b'), call('a', { input: { y: 2, x: 1 } })),
      tool(result('a'), result('b')),
    );
    expect(findRewrittenToolMessage(stored, next)).toBeUndefined();
  });

  // Calls are compared before results and the first difference is returned. Cases about something
  // else must therefore repeat the input `{ x: 1, y: 2 }`, or the call `a` would be reported
  // instead; its default input `{}` is just what the second case uses.
  it.each<[string, object[], object]>([
    [
      'lacks a call',
      [assistant(call('a', { input: { x: 1, y: 2 } })), tool(result('a'))],
      { kind: 'call', toolCallId: 'b' },
    ],
    ['has another input', [assistant(call('a'), call('b')), tool(result('a'))], { kind: 'call', toolCallId: 'a' }],
    [
      'lacks a result',
      [assistant(call('a', { input: { x: 1, y: 2 } }), call('b'))],
      { kind: 'result', toolCallId: 'a' },
    ],
    [
      'has another output',
      [
        assistant(call('a', { input: { x: 1, y: 2 } }), call('b')),
        tool(result('a', { output: { type: 'json', value: 2 } })),
      ],
      { kind: 'result', toolCallId: 'a' },
    ],
  ])('is found out when it %s', (_difference, messages, expected) => {
    expect(findRewrittenToolMessage(stored, scan(...messages))).toEqual(expected);
  });
});

describe('an outcome', () => {
  it('keeps only what belongs to it', () => {
    // The value goes through canonical JSON and back, which removes `a`. Only the strict
    // comparison tells a missing member from an undefined one.
    expect(normalizeDurableTaskToolOutcome({ type: 'json', value: { b: 1, a: undefined }, extra: 1 })).toStrictEqual({
      type: 'json',
      value: { b: 1 },
    });
    expect(normalizeDurableTaskToolOutcome({ type: 'error-text', value: 'no', extra: 1 })).toStrictEqual({
      type: 'error-text',
      value: 'no',
    });
  });

  // An output that is no record is read as one without members, so `null` ends as an unknown type
  // and not as a TypeError.
  it.each([
    [{ type: 'json' }, 'JSON output is invalid'],
    [{ type: 'json', value: Number.NaN }, 'JSON output is invalid'],
    [{ type: 'error-text', value: 1 }, 'error-text output is invalid'],
    [{ type: 'text', value: '' }, 'output type is invalid'],
    [null, 'output type is invalid'],
  ])('%j is refused', (output, problem) => {
    expect(() => normalizeDurableTaskToolOutcome(output)).toThrow(`Durable Task Scheduler checkpoint ${problem}`);
  });

  it('has the hash of its domain and text', () => {
    // printf 'ambrel.agent-tool-batch.outcome.v1\0{"type":"json","value":1}' | sha256sum
    expect(agentToolBatchJsonHash('ambrel.agent-tool-batch.outcome.v1', '{"type":"json","value":1}')).toBe(
      'b18e54684369ef706704b38a86667e541b5a84260ebf428b451d0b144db524d7',
    );
  });
});

// Both sides of each limit are tried: an id may have 256 characters, a tool name 128, one letter
// and up to 127 more. Surrounding blanks make an id invalid. The name with a final line break
// fails because `$` without the `m` flag matches only at the very end in JavaScript.
it.each<[string, string, boolean]>([
  ['call', 'vevavi.inspect', true],
  ['x'.repeat(256), `a${'b'.repeat(127)}`, true],
  ['call ', 'vevavi_inspect', false],
  ['', 'vevavi_inspect', false],
  ['x'.repeat(257), 'vevavi_inspect', false],
  ['call', 'Vevavi_inspect', false],
  ['call', `a${'b'.repeat(128)}`, false],
  ['call', 'vevavi_inspect\n', false],
])('the identity %j of tool %j is valid: %s', (toolCallId, toolName, isValid) => {
  const check = () => assertDurableTaskCheckpointIdentity(toolCallId, toolName);
  if (isValid) expect(check).not.toThrow();
  else expect(check).toThrow('Durable Task Scheduler checkpoint Tool identity is invalid');
});
