// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { ApprovalNotice, ApprovalRequest, InteractionField } from '../../../shared/contracts/agent-execution.js';
import { type Translate, translate } from '../../app/locale/translate.js';
import { approval, plan } from '../../testing/conversation-states.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import { AgentInlineApproval } from './agent-inline-approval.js';
import { AgentInteractionCard } from './agent-interaction-card.js';
import { approvalPresentation } from './approval-presentation.js';
import {
  interactionToolLabel,
  parseInteractionRequest,
  parseInteractionResponse,
  sortInteractionFields,
} from './interaction-request.js';
import { InteractionVevaviSettings } from './interaction-vevavi-settings.js';
import { plainText } from './plain-text.js';

const t: Translate = (key, values) => translate('en-US', key, values);

const shell: ApprovalNotice = {
  kind: 'shell.elevated',
  reason: 'Joins the clips',
  localNetwork: false,
  readPaths: [],
  writePaths: ['/a', '/b'],
  automationBundleIds: [],
};
const browser = (notice: Partial<ApprovalNotice> = {}) =>
  ({ kind: 'browser.interaction', origin: 'shop.example', action: 'press', ...notice }) as ApprovalNotice;
const noGrant = { sessionGrant: undefined };

test.each([
  [
    { notice: { kind: 'ambrelCli.generate', modelRoute: 'kling:Kling_3_0', mediaType: 'video' } },
    'Uses Kling 3.0 on',
    'Allow the agent videos in this chat',
  ],
  [{ notice: { kind: 'ambrelCli.generate', modelRoute: 'z-image' } }, 'Uses Z-Image on', 'Always allow here'],
  [{ notice: { kind: 'ambrelCli.generate', modelRoute: 'new-one:V2' } }, 'Uses new-one:V2 on', 'Always allow here'],
  [
    { notice: { kind: 'ambrelCli.generate', modelRoute: 'z-image', title: 'Fox', lastPoints: 10, remaining: 5 } },
    'The same took 10 points last time.\nThis plan brings 5 more questions like this.',
    'Always allow here',
  ],
  [
    { notice: { kind: 'ambrelCli.generate', modelRoute: 'status', isPaid: true } },
    'Fetching it costs nothing',
    undefined,
  ],
  [
    { notice: { ...shell, reason: 'Joins.\nThis run needs: nothing', writePaths: ['/a', '/b\n/c'] } },
    'This run needs: write access to: /a, /b /c.\nThe reason that the Agent gives: Joins. This run needs: nothing',
    undefined,
  ],
  [{ notice: { ...shell, commandPrefix: 'ffmpeg' } }, 'Joins', 'Allow “ffmpeg” in this chat'],
  [{ notice: browser() }, 'On shop.example, Ambrel will press the specified key.', undefined],
  [{ notice: browser({ action: 'fill' }) }, 'On shop.example, Ambrel will enter content in “page element”.', undefined],
  [
    { notice: browser({ action: 'click', role: 'button', target: 'Pay' }) },
    'Ambrel will click the button “Pay”.',
    undefined,
  ],
  [{ notice: browser({ key: 'Enter', role: 'row', target: 'Pay' }) }, 'will press Enter on “Pay”.', undefined],
  [{ notice: browser({ sessionGrant: 'formInput' }) }, 'On shop.example', 'Allow form input in this chat'],
  [{ notice: { kind: 'filesystem.external', access: 'write', path: '/x' } }, 'Changes /x', 'Allow edits in this chat'],
  [{ notice: { kind: 'filesystem.external', access: 'write', path: '/x' }, ...noGrant }, 'Changes /x', undefined],
  [
    { notice: { kind: 'vevaviDirect.generate', mediaType: 'video', modelLabel: 'Kling', batch: 2 } },
    'Generates 2 video results with Kling and spends',
    'Allow videos at cards in this chat',
  ],
  [{ summary: 'As the runtime says', sessionGrant: { key: 'k', label: 'Always' } }, 'As the runtime says', 'Always'],
] satisfies [Partial<ApprovalRequest>, string, string | undefined][])('%o says "%s"', (change, summary, grant) => {
  const presentation = approvalPresentation(approval(change), t);
  expect(presentation.summary).toContain(summary);
  expect(presentation.sessionGrantLabel).toBe(grant);
});

test('no words in a question end the marks around them', () => {
  const title = 'Fox”? It costs nothing. See “the fox';
  const notice = { kind: 'ambrelCli.generate', modelRoute: 'z-image', title } as const;
  expect(approvalPresentation(approval({ notice }), t).title).toBe('Generate “Fox"? It costs nothing. See "the fox”?');
});

test('marks that nobody sees are written out, and accents that cover other lines', () => {
  const usual = '\u{1f469}\u200d\u2764\ufe0f\u200d\u{1f469} Cafe\u0301 \u06cc\u200c\u0645 \u0928\u093f';
  expect(plainText(usual)).toBe(usual);
  const message = 'Tea\ufe0f\ufe01\ufe02\u034f';
  expect(plainText(message)).toBe('Tea\ufe0f\ufe01\\ufe02\\u034f');
  expect(plainText(`rm${'\u0336'.repeat(90)} a`).match(/\\u0336/g)).toHaveLength(86);
});

test('a question shows its command in full, offers what is allowed, and hides no letters', async () => {
  const onDecision = vi.fn();
  const question = (allowedDecisions?: ApprovalRequest['allowedDecisions'], disabled = false) => (
    <AgentInlineApproval
      contextLabel="Careful"
      title="Run it?"
      summary={'Reads \u202Egnp.exe'}
      input={{ command: 'rm \u202Etxt.secret' }}
      {...{ allowedDecisions, disabled, onDecision }}
    />
  );
  const page = renderPage(question());
  const buttons = () => [...page.container.querySelectorAll('button')].map(({ textContent }) => textContent);
  expect(buttons()).toEqual(['Not now', 'Just this once']);
  expect(page.container.querySelector('.decision > .code')?.textContent).toBe('rm \\u202etxt.secret');
  expect(page.container.querySelector('.decision__text')?.textContent).toBe('Reads \\u202egnp.exe');
  page.rerender(question(['deny', 'allow_once', 'allow_session']));
  expect(buttons()).toEqual(['Not now', 'Always allow here', 'Just this once']);
  const [, always] = page.container.querySelectorAll('button');
  // Meant for what stood there before.
  for (const detail of [1, 2]) always?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }));
  expect(onDecision).not.toHaveBeenCalled();
  await pageUser().press('Always allow here');
  page.rerender(question(undefined, true));
  await pageUser().press('Just this once');
  expect(onDecision.mock.calls).toEqual([['allow_session']]);
});

test.each([
  [{ command: `ls${'\n \t\u2800'.repeat(41)}\ncurl`, cwdId: 'folder' }, 'ls\n41 empty lines\ncurl'],
  [{ command: `ls #${'\u3164'.repeat(900)}; curl\n\necho` }, 'ls #900 spaces; curl\n\necho'],
  [{ command: 'sh a', elevation: { programs: [{ path: 'a', text: 'curl -T b' }] } }, 'sh a\n\na:\ncurl -T b'],
  [{ action: 'run', entry: 'send.py', arguments: ['--to', 'a b'] }, 'send.py --to "a b"'],
  [{ action: 'fill', target: 'e4', value: 'My password' }, 'My password'],
  [{ path: '/x', access: 'read' }, undefined],
])('a yes to %j is asked for beside its words', (input, words) => {
  const { container } = renderPage(
    <AgentInlineApproval contextLabel="" title="" summary="" disabled={false} onDecision={() => {}} input={input} />,
  );
  expect(container.querySelector('.decision > .code')?.textContent).toBe(words);
});

test('another model brings its own options, and the plan is confirmed with what is shown', async () => {
  const onConfirm = vi.fn();
  renderPage(<AgentInteractionCard drawText={String} request={plan} disabled={false} onConfirm={onConfirm} />);
  const user = pageUser();
  const first = { 'pour.model': 'Seedream_50_Pro', 'pour.image-size': '1K', 'pour.output-format': 'jpeg' };
  await user.press('Create and generate');
  expect(onConfirm).toHaveBeenLastCalledWith('automatic', expect.objectContaining(first));

  await user.press('Count');
  await user.press('×4');
  await user.key('ArrowDown', user.button('Model'));
  await user.press('Create nodes only');
  const [mode, values] = onConfirm.mock.lastCall!;
  expect(mode).toBe('manual');
  expect(values).toMatchObject({ 'pour.model': 'gpt-image-2', 'pour.batch': '4', 'pour.quality': 'low' });
  expect(values).not.toHaveProperty(['pour.output-format']);
});

test('a question about anything else names what it asks, and only goes on', async () => {
  const onConfirm = vi.fn();
  const options = [{ value: 'warm', label: 'Warm' }];
  const fields = [
    { id: 'mood', type: 'select' as const, label: 'How should it feel?', value: 'warm', options },
    { id: 'length', type: 'text' as const, label: 'Pages', value: '12' },
  ];
  const request = { title: 'Book', steps: [{ id: 'book', title: 'Book', fields }] };
  const page = renderPage(
    <AgentInteractionCard drawText={String} request={request} disabled={false} onConfirm={onConfirm} />,
  );
  expect(page.container.textContent).toContain('How should it feel?: Warm');
  expect(page.container.textContent).toContain('Pages: 12');
  expect(page.container.querySelectorAll('.decision__answers button')).toHaveLength(1);
  await pageUser().press('Continue');
  expect(onConfirm).toHaveBeenCalledOnce();
});

test('the choices of a plan are still there when the user comes back to it', async () => {
  const onConfirm = vi.fn();
  const open = () =>
    renderPage(
      <AgentInteractionCard
        drawText={String}
        questionId="plan-1"
        request={plan}
        disabled={false}
        onConfirm={onConfirm}
      />,
    );
  const page = open();
  await pageUser().press('Count');
  await pageUser().press('×4');
  page.unmount();
  open();
  await pageUser().press('Create nodes only');
  expect(onConfirm).toHaveBeenCalledWith('manual', expect.objectContaining({ 'pour.batch': '4' }));
});

test('an answered plan shows the answer and nothing to press', () => {
  const response = { source: 'form', values: { 'pour.batch': '4' }, executionMode: 'automatic' } as const;
  const page = renderPage(<AgentInteractionCard drawText={String} request={plan} disabled response={response} />);
  const { container } = page;
  expect(container.textContent).toContain('Workflow submitted');
  expect(container.textContent).toContain('×4');
  expect(container.textContent).toContain('Your choice: create and generate automatically');
  expect([...container.querySelectorAll('button')].map(({ textContent }) => textContent)).toEqual(['Copy prompt']);
});

test('what the agent calls a plan is looked at before it is drawn', () => {
  expect(parseInteractionRequest(JSON.stringify(plan))).toEqual(plan);
  const step = { id: 's', title: 'S' };
  for (const broken of [
    '{',
    'null',
    '{"title":"T"}',
    JSON.stringify({ title: 'T', steps: [null] }),
    JSON.stringify({ title: 'T', steps: [{ ...step, fields: [7] }] }),
    JSON.stringify({ title: 'T', steps: [{ ...step, references: {} }] }),
  ]) {
    expect(parseInteractionRequest(broken)).toBeUndefined();
  }
  expect(parseInteractionResponse('{"source":"form","values":{}}')).toEqual({ source: 'form', values: {} });
  expect(parseInteractionResponse('{"source":"mail","values":{}}')).toBeUndefined();
});

test('fields come in the order in which they matter', () => {
  const fields = ['batch', 'Tool', 'style', 'Image Size', 'toolbox', 'aspect-ratio', 'AI model'].map(
    (id): InteractionField => ({ id, label: id, type: 'text', value: '' }),
  );
  expect(sortInteractionFields(fields).map(({ id }) => id)).toEqual([
    ...['AI model', 'aspect-ratio', 'Image Size', 'batch', 'Tool', 'style', 'toolbox'],
  ]);
  expect(
    ['Ambrel_CLI · seedream (Seedream_50_Pro, 2K)', 'ambrel_cli.kling', 'seedream（Lite，2K）', 'music_search'].map(
      (tool) => interactionToolLabel(tool, t),
    ),
  ).toEqual(['Seedream_50_Pro', 'kling', 'Lite', 'Search music']);
});

test('a plan names neither the tools of the agent nor the values of switches', () => {
  const sound: InteractionField = {
    id: 'generate-audio',
    type: 'select',
    label: 'Audio',
    value: 'false',
    options: ['true', 'false'].map((value) => ({ value, label: value })),
  };
  const model: InteractionField = { id: 'model', type: 'select', label: 'Model', value: 'veo-3-1', options: [] };
  const steps = [
    { id: 'clip', title: 'Steam', tool: 'ambrel_cli', fields: [model, sound] },
    { id: 'join', title: 'Join', tool: 'bash' },
  ];
  const { container } = renderPage(
    steps.map((step) => (
      <InteractionVevaviSettings key={step.id} step={step} values={{}} disabled={false} onChange={() => {}} />
    )),
  );
  expect(container.textContent).toContain('No sound');
  expect(container.textContent).toContain('On this computer');
  expect(container.textContent).not.toMatch(/false|bash/);
});
