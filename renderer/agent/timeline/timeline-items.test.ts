/*
 * Builds small conversations at fixed times and checks which entries timelineItems makes of them,
 * in what order and how they are folded. The builders derive ids and times from one number of
 * seconds, and shape reduces the entries to those ids, so an expected list shows order and folding
 * at once. Whether pendingSince is given matters throughout: without it no run is pending, so
 * running tools count as cut off and a failure needs later progress to become an attempt.
 */
import { expect, test } from 'vitest';
import type { AgentActivity, AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { TimelineMessage } from '../../../shared/contracts/workspace.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { rememberedWords } from './remembered-words.js';
import { isSameItem, type TimelineInput, type TimelineItem, timelineItems } from './timeline-items.js';

const at = (second: number) => new Date(Date.UTC(2030, 0, 1) + second * 1_000).toISOString();

/**
 * The id follows from the second, so two messages of the same second share an id unless change
 * sets another. The change is spread last and wins over the defaults.
 */
const message = (second: number, content: string, change: Partial<TimelineMessage> = {}): TimelineMessage => ({
  id: `m${second}`,
  role: 'assistant',
  kind: 'message',
  content,
  createdAt: at(second),
  ...change,
});
/**
 * By default an activity ends at the moment it begins. Tests about overlapping work must set
 * updatedAt themselves.
 */
const activity = (second: number, change: Partial<AgentActivity> = {}): AgentActivity => ({
  id: `a${second}`,
  kind: 'tool',
  status: 'completed',
  createdAt: at(second),
  updatedAt: at(second),
  ...change,
});

const items = (input: Partial<TimelineInput>) => timelineItems({ messages: [], activities: [], ...input });

/** `m` a message, `a` an activity, a list for steps that are folded; `!` failed for good, `~` only an attempt. */
function shape(all: TimelineItem[]): unknown[] {
  return all.map((item) => {
    if (item.type === 'message') return item.message.id;
    if (item.type === 'process') return item.items.map(({ activity: { id } }) => id);
    // The mark is added only to steps outside a fold; a recovered tool inside one shows as its
    // bare id.
    const mark = item.activity.status === 'failed' ? (item.recovered ? '~' : '!') : '';
    return item.activity.id + mark;
  });
}

// The welcome ends in a space and is still hidden, since it is trimmed before the lookup.
test('a conversation of nothing but notices is empty', () => {
  const messages = [
    message(1, '这是当前画布中的一个新对话。可直接引用画布内容或描述你的目标。 '),
    message(2, '已停止当前任务；已完成的步骤和交付物会保留。'),
    message(3, 'Run it?', { kind: 'approval' }),
    message(4, '已恢复 pi session 0A1B2C3D-4。', { kind: 'event' }),
    message(5, '当前画布的 PI Sessions：\n1. First', { kind: 'event' }),
  ];
  expect(items({ messages })).toEqual([]);
  // Similar words alone do not hide a message: the first of these is of kind message, not event,
  // and the second is an event that reports a command.
  const shown = [message(6, '已恢复 PI Session 0a1b2c3d。'), message(7, 'PI Session 命令：help', { kind: 'event' })];
  expect(shape(items({ messages: shown }))).toEqual(['m6', 'm7']);
});

// A step with remembered words ends the fold before it, so a2 separates a1 from a3 and a4. Viewing
// a skill or searching the memory yields no such words, and those steps fold as usual.
test('what the agent remembers stands between its steps, in words', () => {
  const remember = (toolName: string, input: object) => ({ toolName, input: JSON.stringify(input, null, 2) });
  const activities = [
    activity(1),
    activity(2, remember('memory_add', { target: 'memory', content: 'The logo is blue' })),
    activity(3, remember('skill_manage', { action: 'view', name: 'poster' })),
    activity(4, remember('memory_search', { query: 'logo' })),
    activity(5, remember('skill_manage', { action: 'create', name: 'poster', content: 'Draw' })),
    activity(6, { toolName: 'memory_replace', input: '{ "content": "cut' }),
    activity(7, remember('memory_add', { words: 'Asked for' })),
  ];
  expect(shape(items({ activities }))).toEqual([['a1'], 'a2', ['a3', 'a4'], 'a5', 'a6', 'a7']);
  expect(activities.map(rememberedWords)).toEqual([
    ...[undefined, 'The logo is blue', undefined, undefined, 'poster\nDraw', '{ "content": "cut', 'Asked for'],
  ]);
});

// The sum stands at the last delivery of the row: 1 + 2 + 1 gives 4 cards under m5, behind both
// tools. The words of m6 end the row, so m7 counts by itself.
test('deliveries that follow one another are one line with their sum', () => {
  const saved = (second: number, count: number) =>
    message(second, persistedConversationCopy('en-US', 'ambrel.savedToVevavi', { count }), { kind: 'event' });
  const messages = [saved(1, 1), saved(3, 2), saved(5, 1), message(6, 'The film'), saved(7, 1)];
  const all = items({ messages, activities: [activity(2), activity(4)] });
  expect(shape(all)).toEqual([['a2', 'a4'], 'm5', 'm6', 'm7']);
  expect(all[1]).toMatchObject({ message: { content: 'Put 4 new cards on the canvas.' } });

  // Copied files are not added up as cards are: three English notices, one of them worded
  // differently and naming 3, leave a single line that says 1. The Chinese notices make a line of
  // their own.
  const copied = (second: number, locale: AppLocale) =>
    message(second, persistedConversationCopy(locale, 'asset.localCopied', { count: 1 }), { kind: 'event' });
  const before = message(2, 'Copied 3 local assets into the current Vevavi directory.', { kind: 'event' });
  const brought = [saved(1, 1), before, copied(2, 'en-US'), copied(3, 'en-US'), copied(4, 'zh-CN'), copied(5, 'zh-CN')];
  expect(items({ messages: brought }).map((item) => 'message' in item && item.message.content)).toEqual([
    'Put 1 new card on the canvas.',
    'Copied 1 file into the folder of this canvas.',
    '已将 1 个文件复制到当前画布的文件夹。',
  ]);
});

// The tool a2 began at 2, before the words of m4, and was still at work when m6 arrived at 6, so
// m6 moves up before m4. By 9 it had ended, and a8 began only after m4, so m9 stays and is not
// summed with m6.
test('what was ordered before a message of the user stands before that, and is no result of it', () => {
  const saved = (second: number) =>
    message(second, persistedConversationCopy('en-US', 'ambrel.savedToVevavi', { count: 1 }), { kind: 'event' });
  const messages = [message(1, 'A fox', { role: 'user' }), message(4, 'An owl', { role: 'user' }), saved(6), saved(9)];
  const activities = [activity(2, { updatedAt: at(7) }), activity(8, { updatedAt: at(9) })];
  expect(shape(items({ messages, activities }))).toEqual(['m1', ['a2'], 'm6', 'm4', ['a8'], 'm9']);
  expect(items({ messages, activities }).at(-1)).toMatchObject({
    message: { content: 'Put 1 new card on the canvas.' },
  });
  // A tool that began at 5 was ordered after m4, so neither delivery moves up.
  expect(shape(items({ messages, activities: [activity(5, { updatedAt: at(7) })] })).at(-1)).toBe('m9');
});

// Texts are compared trimmed. An activity that repeats the answer and has no thinking is dropped
// altogether.
test('an answer is shown once, after what was thought of it', () => {
  const messages = [message(5, 'The glaze stays.')];
  const said = { kind: 'assistant', content: ' The glaze stays. ' } as const;
  expect(shape(items({ messages, activities: [activity(4, said)] }))).toEqual(['m5']);
  // Both have the same time and messages enter the sort first, so only the tie-break of inTime
  // puts the thinking above its answer.
  const [thinking, answer] = items({ messages, activities: [activity(5, { ...said, thinking: 'Hm' })] });
  expect(thinking).toMatchObject({ type: 'activity', suppressAssistantContent: true });
  expect(answer?.id).toBe('message:m5');
});

// The step says 3 but its run began at 501, and the later of the two counts. At equal times the
// stable sort leaves the message before the step.
test('what was done after the clock was set back stands behind the message that asked for it', () => {
  const messages = [message(500, 'Before'), message(501, 'Paint it', { role: 'user' }), message(502, 'Painted')];
  const runs = [{ id: 'run', createdAt: at(501) } as AgentRun];
  const steps = [activity(3, { runId: 'run', status: 'denied' })];
  expect(shape(items({ messages, activities: steps, runs }))).toEqual(['m500', 'm501', 'a3', 'm502']);
  // The adjusted begin also decides whether a tool was cut off: 501 is not before pendingSince,
  // while the recorded 4 would be, and the tool would be shown as failed.
  const running = [activity(4, { runId: 'run', status: 'running' })];
  expect(items({ messages, activities: running, runs, pendingSince: at(501) })[2]).toMatchObject({
    activity: { status: 'running' },
  });
});

// The image step a8 leaves no entry at all, since it belongs to the bar of a card. The wordless
// turn a9 folds together with the tool a10 that follows it.
test('finished steps in a row are folded; what runs, failed or was refused stands by itself', () => {
  const activities = [
    activity(1),
    activity(2),
    activity(3, { kind: 'assistant', thinking: 'Next', content: 'Now the box.' }),
    activity(4, { status: 'running' }),
    activity(5),
    activity(6, { status: 'denied' }),
    activity(7, { toolName: 'request_user_interaction' }),
    activity(8, { id: 'tool:direct-image-1' }),
    activity(9, { kind: 'assistant', powerConsumption: 1 }),
    activity(10),
  ];
  const input = { activities, pendingSince: at(0) };
  expect(shape(items(input))).toEqual([['a1', 'a2', 'a3'], 'a4', ['a5'], 'a6', 'a7', ['a9', 'a10']]);
  // The id of a fold comes from its first step, so it survives a third one. The entries still
  // differ, because isSameItem compares the number of steps before the steps themselves.
  const before = items({ activities: activities.slice(0, 2) })[0]!;
  const after = items({ activities: activities.slice(0, 3) })[0]!;
  // Whoever has opened the fold keeps it open.
  expect([before.id === after.id, isSameItem(before, after), isSameItem(after, before)]).toEqual([true, false, false]);
});

// A running tool stays so only if it began no earlier than the pending run. Otherwise it is ended
// as failed, and the later words of a2 make that an attempt, which folds.
test('no tool is at work where no run is', () => {
  const activities = [activity(1, { status: 'running' }), activity(2, { kind: 'assistant', content: 'Well' })];
  expect(shape(items({ activities, pendingSince: at(0) }))).toEqual(['a1', 'a2']);
  expect(shape(items({ activities }))).toEqual([['a1'], 'a2']);
  expect(shape(items({ activities, pendingSince: at(2) }))).toEqual([['a1'], 'a2']);
  // With nothing after it, the ended tool is no attempt and stands as a failure.
  expect(items({ activities: activities.slice(0, 1) })).toMatchObject([{ activity: { status: 'failed' } }]);
});

// A fold without any tool is taken apart again, and only its activities with thinking remain. The
// wordless a1 therefore vanishes in both cases.
test('thinking and wordless turns alone are no steps', () => {
  const wordless = activity(1, { kind: 'assistant', powerConsumption: 1 });
  const question = activity(3, { toolName: 'request_user_interaction', status: 'running' });
  const pendingSince = at(0);
  expect(shape(items({ activities: [wordless, question], pendingSince }))).toEqual(['a3']);
  const thinking = activity(2, { kind: 'assistant', thinking: 'Hm' });
  expect(shape(items({ activities: [wordless, thinking, question], pendingSince }))).toEqual(['a2', 'a3']);
});

// The newest words stay outside the fold only while a run is pending. A further step, or the end
// of the run, lets them fold with the rest.
test('what the agent has just said stays in sight until it goes on', () => {
  const activities = [activity(1), activity(2, { kind: 'assistant', thinking: 'Hm', content: 'Let me look.' })];
  expect(shape(items({ activities, pendingSince: at(0) }))).toEqual([['a1'], 'a2']);
  expect(shape(items({ activities: [...activities, activity(3)], pendingSince: at(0) }))).toEqual([['a1', 'a2', 'a3']]);
  expect(shape(items({ activities }))).toEqual([['a1', 'a2']]);
});

// Without a pending run the last progress is a3, so a1 and a2 are attempts and a4 is final. With
// one, every failure is an attempt, but the newest stays in sight.
test('a failure is an attempt when later work went past it', () => {
  const failed = (second: number) => activity(second, { status: 'failed' });
  const activities = [failed(1), failed(2), activity(3), failed(4)];
  expect(shape(items({ activities }))).toEqual([['a1', 'a2', 'a3'], 'a4!']);
  expect(shape(items({ activities: activities.slice(0, 2), pendingSince: at(0) }))).toEqual([['a1'], 'a2~']);
  expect(shape(items({ activities: [failed(4)], pendingSince: at(0) }))).toEqual(['a4~']);
});

// A failure counts as recorded if one that is not of a tool lies at most 5000 ms away: 5 s gives
// one entry, 5.001 s gives two. A failed tool never stands in for the command, even at the same
// moment.
test.each([
  [5, 'assistant', 1],
  [5.001, 'assistant', 2],
  [0, 'tool', 2],
] as const)('a refused command %s s after a failed %s makes %s entries', (seconds, kind, count) => {
  const transientActivity = activity(10 + seconds, { kind: 'system', status: 'failed' });
  const activities = [activity(10, { kind, status: 'failed' })];
  expect(items({ activities, transientActivity })).toHaveLength(count);
});
