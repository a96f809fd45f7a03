/*
 * Checks how cards become numbered references, how those are named in texts and handed to the
 * agent, and which runs and activities belong to the conversation. The cards built at the top are
 * shared by several tests, which expect their order and kinds. Runs and activities are placed on a
 * made-up clock, since old activities find their run by time alone.
 */
import { expect, test } from 'vitest';
import { recoveryActivityId } from '../../../shared/replica/agent-activity.js';
import { textLanguage } from '../../app/locale/text-language.js';
import type { Translate } from '../../app/locale/translate.js';
import { translate } from '../../app/locale/translate.js';
import { run } from '../../testing/conversation-states.js';
import { sampleNode } from '../../testing/sample-snapshot.js';
import { activeSkillToken, chipLabel, partsOfTitle, textWithTokens } from './composer-reference.js';
import { namedWithId, withoutIds } from './named-with-id.js';
import { agentNodeTarget, generationSettingsPrompt, nodeWorkContext, withoutGenerationSettings } from './node-work.js';
import { activityRun, conversationActivities, conversationRuns } from './run-classification.js';
import { vevaviNodeReferences, vevaviSelectionReferences } from './vevavi-references.js';

/**
 * Real English copy, which is why a blank title is expected as "Untitled node".
 */
const t: Translate = (key, values) => translate('en-US', key, values);
/**
 * The id also serves as title, item id and address, so that expectations can be read off it: card
 * "b" has the preview "/b".
 */
const card = (id: string, kind: 'artifact' | 'group' = 'artifact') =>
  sampleNode({ id, kind, data: { title: id, items: [{ id, name: id, kind: 'image', previewUrl: `/${id}` }] } });
/**
 * The group stands between the two cards to show that leaving it out keeps the order of the
 * others.
 */
const nodes = [card('a'), card('g', 'group'), card('b')];

// The second "b" falls together with the first in a Set and "gone" finds no node, so neither uses
// up a number.
test('selected cards are numbered in the order of their selection, once and only while they exist', () => {
  const { references } = vevaviSelectionReferences({ nodes }, ['b', 'gone', 'a', 'b'], t);
  expect(references.map(({ composerToken, token, previewUrl }) => [composerToken, token, previewUrl])).toEqual([
    ['[^1]', 'b', '/b'],
    ['[^2]', 'a', '/a'],
  ]);
  expect(vevaviNodeReferences({ nodes }, t).map(({ token }) => token)).toEqual(['a', 'b']);
});

// A long title keeps 18 characters at the start and 8 at the end. In the third case the emoji
// takes up the places 18 and 19 as a surrogate pair. A cut after 18 would halve it, so the start
// ends after 17.
test.each([
  ['shots/day 1/jar_PREVIEW.png', 'jar.png'],
  ['123456789012345678901234567890', '123456789012345678…34567890'],
  [`${'x'.repeat(17)}😀${'y'.repeat(20)}`, `${'x'.repeat(17)}…yyyyyyyy`],
  ['  ', 'Untitled node'],
])('the title "%s" is shown as "%s"', (title, shown) => {
  const [reference] = vevaviNodeReferences({ nodes: [sampleNode({ data: { title } })] }, t);
  expect(reference?.title).toBe(shown);
});

// Without items there is no preview, so the kind comes from the draft. Text yields no previewKind,
// and ReferencePicture then falls back to its file icon.
test('an empty card has the sign of what it is to become', () => {
  const drafts = (['video', 'text'] as const).map((requestedKind) =>
    sampleNode({ data: { title: 'Boat', items: undefined, draft: { requestedKind } } }),
  );
  const references = vevaviNodeReferences({ nodes: drafts }, t);
  expect(references.map(({ previewKind }) => previewKind)).toEqual(['video', undefined]);
});

test('texts name cards and skills by tokens', () => {
  expect(
    textWithTokens('Put @Red·shoe\u2063 by @Red and [^1] /skill:still-life.', ['@Red', '[^1]', '@Red·shoe']),
  ).toEqual(['Put ', '@Red·shoe\u2063', ' by ', '@Red', ' and ', '[^1]', ' ', '/skill:still-life.', '']);
  // "a/skill:x" does not count, because a letter stands directly before the slash. Of the two that
  // remain, the first is taken.
  expect(activeSkillToken('see a/skill:x, then\n/skill:三视图 and /skill:y')).toBe('/skill:三视图');
  // Five Chinese characters or ten Latin ones fit on a chip; one more and the rest is replaced by
  // dots.
  expect([
    chipLabel('五个汉字整'),
    chipLabel('六个汉字就长'),
    chipLabel('ten letter'),
    chipLabel('eleven char'),
  ]).toEqual(['五个汉字整', '六个汉字就...', 'ten letter', 'eleven cha...']);
  // In each case the two parts joined give the title again. A short title goes whole into the
  // second part.
  expect(['一碗热汤，俯视，木桌 裁剪', 'A bowl.jpg', '木桌'].map(partsOfTitle)).toEqual([
    ['一碗热汤，俯视，木', '桌 裁剪'],
    ['A ', 'bowl.jpg'],
    ['', '木桌'],
  ]);
  // One English word does not outweigh the Chinese around it, nor one Chinese character the
  // English. Without letters there is no language.
  expect(['只有一盏 paper 灯', '旁白（GBK）.txt', 'only a 灯', '42 × 7'].map(textLanguage)).toEqual([
    ...['zh', 'zh'],
    ...['en', undefined],
  ]);
});

// The title has brackets of its own. They survive because withoutIds only removes a full id that
// follows the closing quotation mark.
test('an answer tells the agent which card it names, and its user only the name', () => {
  const named = namedWithId({ token: '297ad2c9-64c8-4f3e-9b57-0d2f1a6be3aa', title: 'cup (2).png' });
  expect(named).toContain('297ad2c9');
  expect(withoutIds(`Like ${named}, please`)).toBe('Like “cup (2).png”, please');
});

test('work at one card says what to do with it and from what', () => {
  const draft = sampleNode({ id: 'd', data: { title: 'Draft', draft: {}, items: [] } });
  // Two edges come from "b". It counts once, at its first edge, and so becomes [^1] before "a".
  const edges = [
    { id: '1', source: 'b', target: 'd' },
    { id: '2', source: 'a', target: 'd' },
    { id: '3', source: 'b', target: 'd' },
  ];
  const context = nodeWorkContext({ nodes: [...nodes, draft], edges }, ['d'], t)!;
  // A draft is filled whatever kind is asked for; the kinds are compared only for cards that have
  // content.
  expect(agentNodeTarget(context, { kind: 'text', model: 'm' }, ' Write ')).toEqual({
    targetNodeId: 'd',
    action: 'fill',
    requestedKind: 'text',
    generation: { kind: 'text', model: 'm' },
    displayPrompt: 'Write',
    references: [
      { token: '[^1]', nodeId: 'b' },
      { token: '[^2]', nodeId: 'a' },
    ],
  });
  // The same card as if it had an image: asking for text replaces it, asking for nothing revises
  // it.
  const filled = { ...context, draft: false, contentKind: 'image' };
  expect(agentNodeTarget(filled, { kind: 'text' }).action).toBe('replace');
  expect(agentNodeTarget({ ...filled, contentKind: 'file' })).toMatchObject({ action: 'revise' });
  // "file" is a kind that a card can have but nobody can request, so the key is left out
  // altogether.
  expect(agentNodeTarget({ ...filled, contentKind: 'file' })).not.toHaveProperty('requestedKind');
  expect(nodeWorkContext({ nodes, edges }, ['g'], t)).toBeUndefined();
  expect(nodeWorkContext({ nodes, edges }, ['a', 'b'], t)).toBeUndefined();
  // The blank line in the user's own text must survive: the split looks for the settings heading,
  // not for any empty line.
  expect(withoutGenerationSettings(generationSettingsPrompt('Tea\n\nGreen', { kind: 'text' }))).toBe('Tea\n\nGreen');
  // A duration of 0 is still written, since only undefined leaves it out. The blank model becomes
  // "Auto select".
  expect(generationSettingsPrompt(' Tea ', { kind: 'video', model: ' ', durationSeconds: 0 })).toBe(
    'Tea\n\nUse these generation settings:\n- Content type: Video\n- Model: Auto select\n- Duration: 0 seconds',
  );
});

test('what was done for a single card stays out of the conversation', () => {
  const at = (minute: number) => new Date(Date.UTC(2030, 0, 1, 0, minute)).toISOString();
  // This run spans minutes 0 to 9 and the next one 4 to 6, so at minute 5 both were at work.
  const own = run('completed', 0, { id: 'own', createdAt: at(0), updatedAt: at(9) });
  const bound = run('completed', 0, { id: 'bound', vevaviNodeId: 'a', createdAt: at(4), updatedAt: at(6) });
  const direct = run('running', 0, { id: 'direct', steps: [{ toolCallId: 'direct-image-1' }] as never });
  // A task may be called what direct generations are called.
  const named = run('running', 0, { id: 'named', title: '直接生成图片' });
  const ids = (entries: { id: string }[]) => entries.map(({ id }) => id);
  expect(ids(conversationRuns([own, bound, direct, named]))).toEqual(['own', 'named']);

  const activity = (id: string, minute: number, runId?: string) =>
    ({ id, runId, kind: 'tool', status: 'completed', createdAt: at(minute), updatedAt: at(minute) }) as const;
  const runs = [own, bound];
  // The activity has no runId. Of the two runs at work, "bound" began later and is chosen.
  expect(activityRun(activity('old', 5), runs)?.id).toBe('bound');
  const activities = [activity('1', 1, 'own'), activity('2', 5, 'bound'), activity('3', 5), activity('4', 30, 'gone')];
  // "2" names the bound run and "3" falls to it by time, so both go. "4" stays: its run is not
  // among those bound to a card.
  expect(ids(conversationActivities(activities, runs))).toEqual(['1', '4']);
});

test('the notice that a task waits is gone once it goes on', () => {
  const time = new Date(0).toISOString();
  const notice = (runId: string, status: 'completed' | 'failed' = 'completed') =>
    ({ id: recoveryActivityId(runId), runId, kind: 'system', status, createdAt: time, updatedAt: time }) as const;
  // Each run has its status as its id, so notice('queued') belongs to the queued run.
  const runs = (['queued', 'running', 'completed'] as const).map((status) => run(status, 0, { id: status }));
  const lost = notice('lost', 'failed');
  const activities = [...runs.map(({ id }) => notice(id)), lost];
  // The failed notice stays although no run called "lost" is queued: it does not count as a
  // waiting notice.
  expect(conversationActivities(activities, runs)).toEqual([notice('queued'), lost]);
});
