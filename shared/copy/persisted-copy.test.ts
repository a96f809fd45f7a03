/*
 * Compares the English and Chinese tables with each other, then fills in real templates through
 * the lookup functions. The first group reads the raw tables, so a missing translation fails
 * without anybody asking for that text. The second compares finished sentences, so a change of
 * wording in a table can fail it too.
 */
import { describe, expect, it } from 'vitest';
import { conversationCopyEnUs } from './conversation-copy-en-us.js';
import { conversationCopyZhCn } from './conversation-copy-zh-cn.js';
import { defaultPersistedConversationCopy, persistedConversationCopy } from './persisted-conversation-copy.js';
import { persistedWorkspaceCopy } from './persisted-workspace-copy.js';
import { workspaceCopyEnUs } from './workspace-copy-en-us.js';
import { workspaceCopyZhCn } from './workspace-copy-zh-cn.js';

/**
 * Sorted, because the order of words differs between the languages. Just the plain form is
 * collected: `{{count:Node|Nodes}}` doesn't match and is not compared.
 */
const placeholders = (text: string) => (text.match(/{{\w+}}/g) ?? []).sort();

describe.each<[string, Record<string, string>, Record<string, string>]>([
  ['conversation', conversationCopyEnUs, conversationCopyZhCn],
  ['workspace', workspaceCopyEnUs, workspaceCopyZhCn],
])('%s copy', (_, english, chinese) => {
  it('has the same keys and placeholders in both languages', () => {
    // The order of the keys counts as well, so both tables must list them in the same sequence.
    expect(Object.keys(chinese)).toEqual(Object.keys(english));
    for (const [key, text] of Object.entries(english)) {
      // The key stands on both sides so that a failure names its text.
      expect([key, placeholders(chinese[key]!)]).toEqual([key, placeholders(text)]);
    }
  });
});

describe('filling in', () => {
  it('puts every value in its place', () => {
    expect(persistedConversationCopy('zh-CN', 'agent.activity.autoRetryStarted', { attempt: 2, maxAttempts: 3 })).toBe(
      '模型请求中断，正在重试…（2/3）',
    );
    expect(persistedWorkspaceCopy('en-US', 'artifact.expandImageDescription', { width: 2048, height: 1024 })).toBe(
      'Expanded to 2048 × 1024',
    );
  });

  it('takes values literally and leaves what has none', () => {
    // `$&` and `$'` would be patterns in a replacement string; the replacer function in
    // interpolateMessage inserts them as they are. `title` has no placeholder and is ignored.
    expect(persistedConversationCopy('en-US', 'session.model.current', { model: "$& $'", title: 'x' })).toBe(
      "Current model: $& $'",
    );
    expect(persistedConversationCopy('en-US', 'session.model.current')).toBe('Current model: {{model}}');
  });

  it('says one thing in the singular', () => {
    const reason = (count: number) => persistedWorkspaceCopy('en-US', 'vevavi.reason.trashNodes', { count });
    expect([1, 2].map(reason)).toEqual(['Moved 1 card to the trash', 'Moved 2 cards to the trash']);
  });

  it('puts the note about an interrupted command on a line of its own', () => {
    expect(persistedConversationCopy('en-US', 'migration.shellInterrupted')).toMatch(/^\n\[Ambrel\] /);
    expect(persistedConversationCopy('zh-CN', 'migration.shellInterrupted')).toMatch(/^\n\[Ambrel\] /);
  });

  it('writes Chinese when no locale is bound', () => {
    expect(defaultPersistedConversationCopy('approval.waiting')).toBe('等待用户确认');
  });
});
