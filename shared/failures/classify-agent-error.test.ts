/*
 * Feeds failures of many shapes to classifyAgentError and checks the category, from the surest
 * evidence to the weakest: fields, then codes named within a text, then plain wording. The other
 * tests hold the limits: texts that resemble a rule but must stay 'unknown', values that can't be
 * read, and very long texts that must not take far longer than others of the same length.
 */
import { describe, expect, it } from 'vitest';
import { classifyAgentError } from './classify-agent-error.js';

/**
 * JSON.stringify throws on a cycle, so failureText has to fall back to String, which gives
 * '[object Object]'.
 */
const cyclic: { self?: unknown } = {};
cyclic.self = cyclic;
/**
 * Reading any property throws, including those that JSON.stringify and String look up themselves,
 * so the text of this value ends up empty.
 */
const hostile = new Proxy(
  {},
  {
    get() {
      throw new Error('Not for you');
    },
  },
);

describe('the category of a failure', () => {
  // A valid category beats the status beside it, as the first row shows. In { status: 404,
  // statusCode: 408 } the 404 is readable and therefore the only status asked, though it has no
  // category. In the row with `apiError` the category lies three levels down, one more than the
  // field search reads.
  it.each<[unknown, string]>([
    [{ category: 'quota_exhausted', status: 503 }, 'quota_exhausted'],
    [{ category: 'Quota_Exhausted' }, 'unknown'],
    [Object.assign(new Error('No'), { code: 'ENOENT' }), 'not_found'],
    [{ code: 40011 }, 'quota_exhausted'],
    [Object.assign(new Error("EPERM, open 'Timeout'"), { code: 'EPERM' }), 'permission_denied'],
    [new DOMException('Enough', 'AbortError'), 'cancelled'],
    [{ status: ' 503 ' }, 'provider_unavailable'],
    [{ status: 'failed', statusCode: 429 }, 'rate_limited'],
    [{ status: 404, statusCode: 408 }, 'unknown'],
    ['{"error": {"details": {"code": "etimedout"}}}', 'timeout'],
    [{ error: { details: { apiError: { category: 'quota_exhausted' } } } }, 'unknown'],
    [{ diagnostic: 'Too many requests', error: { category: 'timeout' } }, 'timeout'],
  ])('is what the fields of %j say', (value, category) => {
    expect(classifyAgentError(value)).toBe(category);
  });

  // None of these texts is JSON as a whole, so no fields can answer. The first row shows that a
  // code outranks the word 'timeout', and the last that 'code: none' doesn't end the search before
  // 'errorcode:40007'.
  it.each([
    ['Request failed: {"apiErrorCode": "Unauthorized"} timeout', 'auth_required'],
    ['api_error_code = 40005', 'rate_limited'],
    ['internal_code_40005', 'unknown'],
    ['code: none, errorcode:40007', 'not_found'],
  ])('is what the code within %j says', (text, category) => {
    expect(classifyAgentError(text)).toBe(category);
  });

  // In the order in which the wordings are asked: each text would also match a later one.
  it.each([
    ['504 Gateway Timeout', 'timeout'],
    ['单次执行超过 30000ms', 'timeout'],
    ['The request was cancelled', 'cancelled'],
    ['Aborted with 401', 'auth_required'],
    ['任务已停止', 'cancelled'],
    ['http401: token is expired', 'auth_required'],
    ['登录状态已失效', 'auth_required'],
    ['You ran out of credits (429)', 'quota_exhausted'],
    ['算力点不足', 'quota_exhausted'],
    ['Rate-limit for this context window exceeded', 'rate_limited'],
    ['请求过于频繁', 'rate_limited'],
    ['context_length is 4,096: limit', 'input_too_long'],
    ['上下文太多，过长', 'input_too_long'],
    ['The output was too large', 'output_limit'],
    ['输出已被截断', 'output_limit'],
    ['无法确认是否提交', 'submission_unknown'],
    ['Ambrel 提交结果不确定，需要人工核对', 'submission_unknown'],
    ['Ambrel submission result is uncertain; the system will not resubmit automatically', 'submission_unknown'],
    ['The user declined the operation', 'cancelled'],
    ['File a.png not found, 500', 'not_found'],
    ['找不到该目录', 'not_found'],
    ['DNS lookup; service unavailable', 'network_unavailable'],
    ['网络连接', 'network_unavailable'],
    ['Upstream failure, 403', 'provider_unavailable'],
    ['服务暂时繁忙', 'provider_unavailable'],
    ['403: invalid request', 'permission_denied'],
    ['当前操作受限', 'permission_denied'],
    ["EROFS: read-only file system, open 'a.md'", 'permission_denied'],
    ["EACCES: permission denied, open '/home/a/Cancelled shoot/Room 401.md'", 'permission_denied'],
    ['Cannot write "Room 401"', 'unknown'],
    ['{"message": "HTTP 401"}', 'auth_required'],
    ['Permission denied: /home/a/timeout/401.md', 'permission_denied'],
    ['x is not an input of the target', 'invalid_input'],
    ['缺少必要参数', 'invalid_input'],
  ])('is what the words of %j say', (text, category) => {
    expect(classifyAgentError(text)).toBe(category);
    // An Error is read through its message, so it must give the same answer as the bare text.
    expect(classifyAgentError(new Error(text))).toBe(category);
  });

  // Near misses: 429 and 500 as part of longer numbers, matching words that stand too far apart,
  // and words on separate lines.
  it.each([
    'Draw the number 14290 with 5000 dots',
    'A context window with a view of everything that is far away and full',
    'The file, which you sent me yesterday, was not found',
    'context length\nfull',
  ])('does not follow from %j', (text) => {
    expect(classifyAgentError(text)).toBe('unknown');
  });

  // JSON.stringify throws on 12n and returns undefined for a symbol or a function; String takes
  // over in both cases, and what it yields matches no rule.
  it.each([undefined, null, 12n, Symbol('x'), () => 1, cyclic, Object.create(null), hostile])(
    'is unknown where nothing can be read',
    (value) => {
      expect(classifyAgentError(value)).toBe('unknown');
    },
  );

  it('takes no longer for a text of brackets than for any other', () => {
    // The best of three: another process may hold up any one.
    const timeFor = (text: string) =>
      Math.min(
        ...[1, 2, 3].map(() => {
          const startedAt = performance.now();
          expect(classifyAgentError(text)).toBe('unknown');
          return performance.now() - startedAt;
        }),
      );
    // All three texts have a million characters. Round brackets don't open JSON, so this one never
    // gets to the parser and serves as the measure; a ratio holds on slow and fast machines alike.
    const usual = timeFor('('.repeat(1_000_000));
    // The depth check stops at the 1,001st open bracket, long before the end of the text.
    expect(timeFor('['.repeat(1_000_000))).toBeLessThan(6 * usual);
    expect(timeFor('{"a":'.repeat(200_000))).toBeLessThan(6 * usual);
  });
});
