/*
 * Pins down, as tables of input and exact output, what three redactions replace and what they
 * leave. They differ in their markers and in how eagerly they take a path, so a changed pattern
 * shows up here as a changed neighbour, such as a swallowed comma or bracket.
 */
import { describe, expect, it } from 'vitest';
import { normalizeAgentToolBatchError } from './normalize-agent-tool-batch-error.js';
import { redactRuntimeLocators, sanitizePersistedText } from './tool-json.js';

describe('the text of a failed tool', () => {
  // A path needs three segments: `/host/a/b` has them, counted from the second slash of the
  // address, and `/tmp/file` has not. After a drive letter two folders are needed before the last
  // name, and that name runs to the next white space, so the comma goes too.
  it.each([
    ['Authorization: bearer abc123, then more', 'Authorization: Bearer [redacted], then more'],
    ['Bearer abc123; again', 'Bearer [redacted]; again'],
    ['Bearer sk-abc123 refused', '[redacted] refused'],
    ['api_key = abc123; mytoken=xyz', '[redacted]; my[redacted]'],
    ['see the task-list', 'see the ta[redacted]'],
    ['{"user":"anna","password":"x y","access_token":"abc"}', '{"user":"anna","[redacted],"[redacted]'],
    [String.raw`"body":"{\"password\":\"x y\",\"id\":1}"`, String.raw`"body":"{\"[redacted],\"id\":1}"`],
    ["{'secret': 'a \"b\" c', 'id': 1}", "{'[redacted], 'id': 1}"],
    ['GET https://host?sig=abc&size=1', 'GET https://host?sig=[redacted]&size=1'],
    ['GET https://host?token=abc&size=1 failed', 'GET https://host?[redacted] failed'],
    ['GET https://host/a/b failed', 'GET https:/[local-path] failed'],
    ['no /usr/local/bin here, but /tmp/file', 'no [local-path] here, but /tmp/file'],
    [String.raw`no C:\Users\anna\cat.png, but C:\Users\cat.png`, String.raw`no [local-path] but C:\Users\cat.png`],
    ['', 'Tool execution failed'],
  ])('%j becomes %j', (message, expected) => {
    expect(normalizeAgentToolBatchError(message)).toBe(expected);
  });

  it('is cut after the redaction', () => {
    expect(normalizeAgentToolBatchError('x'.repeat(5_000))).toHaveLength(1_000);
    // 991 spaces and the ten characters of `[redacted]` make 1,001, so only the bracket is lost.
    // Cut first, the text would end in `password=`, which no rule matches without a value.
    expect(normalizeAgentToolBatchError(`${' '.repeat(991)}password=${'x'.repeat(100)}`)).toMatch(/ \[redacted$/);
  });
});

describe('a text to be stored', () => {
  // After `bearer`, eight characters are the least, and a digit, padding or a length of 24 must
  // mark them as a token: `abcdefg1` has its digit, `approaches` nothing of the kind.
  it.each([
    ['Bearer abcdefgh== end', '[redacted-bearer] end'],
    ['Bearer abcdefg', 'Bearer abcdefg'],
    ['Bearer abcdefg1', '[redacted-bearer]'],
    ['The ring bearer approaches.', 'The ring bearer approaches.'],
    [String.raw`log("Total:\nfoo", "\\n\\n")`, String.raw`log("Total:\nfoo", "\\n\\n")`],
    ['https://host/x?X-Amz-Signature=abc&size=1#top', 'https://host/x?X-Amz-Signature=[redacted]&size=1#top'],
    ['src/home/index.ts', 'src/home/index.ts'],
    ['"/Users/anna/cat.png" and /home/anna', '"[redacted-path]" and [redacted-path]'],
    [String.raw`C:\cat.png or \\server\share\cat.png`, '[redacted-path] or [redacted-path]'],
    ['/tmp/cat.png and 50/50', '/tmp/cat.png and 50/50'],
  ])('%j becomes %j, which may be stored', (text, expected) => {
    expect(sanitizePersistedText(text)).toBe(expected);
    // A second pass must change nothing, because a stored text is recognised by that.
    expect(sanitizePersistedText(expected)).toBe(expected);
  });
});

describe('a name for others to see', () => {
  // The stricter rules run after those for stored text, hence `[redacted-path]` for the drive.
  it.each([
    ['see HTTPS://host/cat.png, file:///tmp/cat', 'see [redacted-url] [redacted-url]'],
    ['from: /tmp/cat.png (/etc)', 'from: [local-path] ([local-path]'],
    [String.raw`path=D:\cats`, 'path=[redacted-path]'],
    ['password : x1 and API-KEY=y', '[redacted] and [redacted]'],
    ['Spring / Summer and/or 3/4', 'Spring / Summer and/or 3/4'],
  ])('%j becomes %j', (text, expected) => {
    expect(redactRuntimeLocators(text)).toBe(expected);
  });
});
