/*
 * Follows failures from their raw form to the presented one: a category, a source and, where a
 * code is known, a detail with checked values. The first group looks at presentAgentError as a
 * whole. The second looks at the two ways to a detail, through fields and envelopes or through the
 * wording of older texts. Whole objects are compared in most places, so a value that should have
 * been dropped makes a test fail.
 */
import { describe, expect, it } from 'vitest';
import { presentAgentError } from './present-agent-error.js';
import { runtimeErrorDetailFromLegacyText, runtimeErrorDetailFromStructuredValue } from './runtime-error-detail.js';

/**
 * `count` is left unknown so that a test can also pass it as text, which comes out as a number.
 */
const ambiguous = (count: unknown) => ({ runtimeError: { code: 'browser_target_ambiguous', values: { count } } });

describe('a presented failure', () => {
  it('takes category and detail from a known code', () => {
    expect(presentAgentError(ambiguous('3'), 'tool')).toEqual({
      category: 'target_not_found',
      source: 'tool',
      detail: { code: 'browser_target_ambiguous', values: { count: 3 } },
    });
    // Without a second argument the source is 'assistant'.
    expect(presentAgentError(undefined)).toEqual({ category: 'unknown', source: 'assistant' });
  });

  it('shows the models that an error thrown by a command lists', () => {
    // A code on the error object itself is enough, without an envelope. `models` is cut to 4,000
    // characters and `count` is dropped, though an ambiguous target keeps its count: which values
    // pass depends on the code.
    const error = Object.assign(new Error('No such model'), {
      code: 'conversation_model_not_found',
      details: { models: 'm'.repeat(5_000), count: 4 },
    });
    expect(presentAgentError(error, 'system')).toEqual({
      category: 'invalid_input',
      source: 'system',
      detail: { code: 'conversation_model_not_found', values: { models: 'm'.repeat(4_000) } },
    });
  });

  it('stays the same when it is presented again by somebody else', () => {
    // A presented failure is valid input again. Its category and detail are recovered from its own
    // fields and only the source is replaced, so it can pass through several hands without losing
    // what was known.
    const first = presentAgentError(ambiguous(2), 'tool');
    expect(presentAgentError(first, 'system')).toEqual({ ...first, source: 'system' });
    // With no detail to find, the category field alone has to carry the answer.
    expect(presentAgentError({ category: 'timeout', source: 'tool' }, 'system')).toEqual({
      category: 'timeout',
      source: 'system',
    });
  });
});

describe('the detail code of a value', () => {
  const aborted = { code: 'operation_aborted' };

  // Undefined means that no detail code was found. A count of '3.5' is dropped as it is not whole,
  // but its code stays. The text in `outcomeText` mixes quotes and breaks off, so it can't be
  // parsed as JSON, and the code is still read from it. A code three members down is found; one
  // four members down is not.
  it.each<[unknown, object | undefined]>([
    [ambiguous(0), { code: 'browser_target_ambiguous' }],
    [ambiguous('0'), { code: 'browser_target_ambiguous', values: { count: 0 } }],
    [ambiguous('3.5'), { code: 'browser_target_ambiguous' }],
    [{ code: 'operation_aborted', values: { count: 3 } }, aborted],
    // The envelope speaks for the value, so the search goes on inside.
    [{ runtimeError: { code: 'other' }, code: 'operation_aborted' }, undefined],
    [{ runtimeError: { code: 'other' }, message: '{"code":"operation_aborted"}' }, aborted],
    [{ outcomeText: `Failed: {'runtimeError' : { "code": "operation_aborted", …` }, aborted],
    [{ details: { detail: { error: aborted } } }, aborted],
    [{ details: { detail: { error: { apiError: aborted } } } }, undefined],
    ['[1]', undefined],
  ])('is found in %j', (value, detail) => {
    expect(runtimeErrorDetailFromStructuredValue(value)).toEqual(detail);
  });

  // EACCES counts as read-only storage for mkdir and write but not for open, which can also fail
  // when a file is merely read. The last two rows hold known words in the wrong place: an abort
  // must not follow other words, and 'fetch failed' must not be the tail of 'prefetch failed'.
  it.each([
    ['Browser target matched no elements', 'browser_target_not_found'],
    ['Tool result of 3 MB could not be safely stored', 'tool_result_persistence_rejected'],
    ["A filesystem checkpoint can't join an open SQLite transaction", 'filesystem_checkpoint_transaction_conflict'],
    ['Shell host 权限不能覆盖主目录根、凭据、Keychain 或持久化启动配置', 'shell_host_path_restricted'],
    ['shell host read path was not found', 'shell_host_read_path_not_found'],
    ['ENOSPC: no space left on device, write', 'storage_full'],
    ['SqliteError: database or disk is full', 'storage_full'],
    ["EROFS: read-only file system, open '[local-path]'", 'storage_read_only'],
    ["EACCES: permission denied, mkdir '[local-path]'", 'storage_read_only'],
    ["EACCES: permission denied, write '[local-path]'", 'storage_read_only'],
    ["EACCES: permission denied, open '[local-path]'", undefined],
    ['Project working directory is unavailable', 'project_folder_unavailable'],
    ['image.transform Durable Task failed: Project working directory is unavailable', 'project_folder_unavailable'],
    ['请先下载本地音乐包', 'music_package_missing'],
    ['getaddrinfo ENOTFOUND a.test', 'network_host_resolution_failed'],
    ['TypeError: Failed to fetch', 'network_request_failed'],
    ['Pi transcript tool result identity 已绑定不同结果', 'tool_result_identity_conflict'],
    [' Error: The operation was aborted.\n', 'operation_aborted'],
    ['[Ambrel sandbox]\nCreateAppContainerProfile failed', 'windows_appcontainer_unavailable'],
    ['Ambrel CLI returned no deliverable media', 'ambrel_delivery_missing'],
    ['Vevavi 正在执行任务，结束任务后才能重命名目录', 'workspace_vevavi_rename_active_task'],
    ['First the operation was aborted', undefined],
    ['prefetch failed', undefined],
  ])('is known from the older text %j', (text, code) => {
    // `?.` lets the rows without a known code compare undefined with undefined.
    expect(runtimeErrorDetailFromLegacyText(new Error(text))?.code).toBe(code);
  });

  it('keeps the number of matches of an older text', () => {
    // The number is taken out of the sentence itself, in either language, and arrives as the
    // number 12 rather than as text.
    for (const text of ['browser target 匹配 12 个元素', 'Browser target matched 12 elements']) {
      expect(presentAgentError(text).detail).toEqual({ code: 'browser_target_ambiguous', values: { count: 12 } });
    }
  });
});
