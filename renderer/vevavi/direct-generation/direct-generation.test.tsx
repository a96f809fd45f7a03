// @vitest-environment happy-dom
import { act } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AgentToolCall } from '../../../shared/contracts/agent-execution.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNode, VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { directImageModels } from '../../../shared/generation/direct-image-models.js';
import { promptReferenceToken, readPrompt } from '../../../shared/generation/prompt-references.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { translate } from '../../app/locale/translate.js';
import { approval, run } from '../../testing/conversation-states.js';
import { pageUser } from '../../testing/page-user.js';
import { renderPage } from '../../testing/render-page.js';
import type { DirectGenerationBarInput } from '../context/node-bar-inputs.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { DirectGenerationBar, type DirectGenerationBarProps } from './direct-generation-bar.js';
import {
  candidateModels,
  initialModel,
  initialPrompt,
  modelParameters,
  parameterText,
  promptToBegin,
} from './direct-generation-model.js';
import { barKey, textKey } from './prompt-steps.js';
import { storeEntries, storeOrder, storeSteppedTo, storeTextOrder, type TextRequest } from './store-entries.js';
import { insertReferenceToken, writeInBar } from './use-bar-prompt.js';
import { cardEntry } from './use-card-entry.js';

/**
 * Builds a card with no more than the tests need and casts it past its type. The id doubles as
 * title unless data brings another. A recipe becomes the single revision r1, which is also the
 * current one, so that recipeOf finds it.
 */
const card = (id: string, data: Partial<VevaviNodeData> = {}, recipe?: object) =>
  ({
    id,
    kind: 'instruction',
    position: { x: 0, y: 0 },
    data: { title: id, ...data },
    ...(recipe && { file: { currentRevisionId: 'r1', revisions: [{ id: 'r1', recipe }] } }),
  }) as unknown as VevaviNode;

/**
 * Has no width or height; tests about shapes add them.
 */
const pictureItem = (id: string) =>
  ({ id, name: id, kind: 'image', assetRef: { assetId: id, versionId: id, shape: 'file' } }) as ArtifactItem;

const [x, y] = [promptReferenceToken('x'), promptReferenceToken('y')];

test('references stand where the text names them by their number', () => {
  // Of the ids x and y, [^2] is the second and [^1] the first. The token of a card that is not in
  // the list leaves nothing behind.
  expect(readPrompt(`Put [^2] beside [^1].${promptReferenceToken('gone')}`, ['x', 'y'])).toBe(`Put ${y} beside ${x}.`);
  // A reference stands in the text once: inserting x again takes the earlier token out, closes the
  // gap of two spaces, and puts it at the end with a space after it.
  expect(insertReferenceToken(`A ${x} boat`, 'x')).toBe(`A boat ${x} `);
});

test('the values of a model are called what people call them', () => {
  const called = (option: string, value: string) =>
    parameterText(option, value, (key, values) => translate('en-US', key, values));
  // A duration of -1 and the ratio adaptive both read Auto, while values that need no other name,
  // such as 6s and 16:9, stay as they are.
  expect([called('duration', '-1'), called('duration', '6s')]).toEqual(['Auto', '6s']);
  expect([called('aspect-ratio', 'adaptive'), called('aspect-ratio', '16:9')]).toEqual(['Auto', '16:9']);
  expect([called('batch', '2'), called('output-format', 'png')]).toEqual(['×2', 'PNG']);
});

test('a picture that is to come from a text begins with the words of that', () => {
  const text = (description: string) => card(description, { contentKind: 'text', description });
  // Whether prompt is undefined or a string makes the difference: promptToBegin looks at the texts
  // only while the draft has no prompt at all.
  const draft = (prompt?: string) => card('new', { draft: { requestedKind: 'image', prompt } });
  const lemons = text('Three pounds of lemons');
  // The photo is no text card, so there is still exactly one text to take the words from.
  expect(promptToBegin(draft(), [lemons, card('photo')])).toBe('Three pounds of lemons');
  // The marks of Markdown and the empty line are gone. As two lines remain, one more line break
  // follows for what the user adds.
  expect(promptToBegin(draft(), [text('**Shot 3**\n\n*Wide · 4 s*')])).toBe('Shot 3\nWide · 4 s\n');
  expect(promptToBegin(draft('Limes'), [lemons])).toBe('Limes');
  // With two texts it is open whose words are meant, so the prompt begins empty.
  expect(promptToBegin(draft(), [lemons, text('Limes')])).toBe('');
  // 400 times five letters are 1,999 after trimming, more than the 1,000 that promptToBegin
  // accepts.
  expect(promptToBegin(draft(), [text('Once '.repeat(400))])).toBe('');
  // The prompt contains the words of the text, so the bar must not say that it goes without it.
  const ordered = { node: draft('Three pounds of lemons, in oil'), referenceNodes: [lemons] };
  expect(show(ordered).text()).not.toContain('Without');
});

test('a card begins as it was made last, or as its draft asks for', () => {
  // The recipe as a command line: args[0] is the command, and the options follow as pairs of name
  // and value.
  const args = ['seedream', '--prompt', 'A boat', '--model', 'Seedream_50_Pro', '--image-size', '2K', '--batch', '4'];
  const made = card('made', { contentKind: 'image' }, { parameters: { args } });
  // The model is found by the value of --model, which is compared with modelValue and not with the
  // id.
  const model = initialModel(made, candidateModels(made, []));
  expect([model.id, initialPrompt(made)]).toEqual(['seedream-50-pro', 'A boat']);
  // What the model does not know any more would be refused.
  expect(modelParameters(made, model)).toMatchObject({ 'image-size': '2K', batch: '1' });

  // The written prompt is taken while a card it names is among the references. Without x the token
  // would point nowhere, so the prompt counts as it was sent.
  const named = { args: ['seedream', '--prompt', 'Put image 1 away'], writtenPrompt: `Put ${x} away` };
  const written = card('written', { contentKind: 'image' }, { parameters: named });
  expect([initialPrompt(written, ['x']), initialPrompt(written)]).toEqual([`Put ${x} away`, 'Put image 1 away']);

  // Made by a tool, not from a prompt. Its description would otherwise become the prompt, as it
  // does for the published card below.
  const cropped = card('cropped', { description: 'Created by a tool' }, { provider: 'builtin.image.transform.sharp' });
  expect(initialPrompt(cropped)).toBe('');
  const promptFor = (description: string) => initialPrompt(card('published', { description }));
  // Texts that tell of an origin, in more than one language. The last has sizes between its fixed
  // pieces, which is why saysOrigin compares beginning and end.
  const origins = ['Project file', 'Project 文件', 'Generated directly with AI Video Enhancer', '扩图至 800 × 600'];
  expect(origins.map(promptFor)).toEqual(['', '', '', '']);
  expect(promptFor('A boat at dawn')).toBe('A boat at dawn');

  // The draft names its model by label and gives the duration as a bare 7; what comes out is the
  // known model and its own value 7s.
  const generation = { kind: 'video', model: 'Kling 3.0', parameters: { duration: '7' } } as const;
  const film = card('film', { draft: { requestedKind: 'video', generation } });
  const filmModel = initialModel(film, candidateModels(film, []));
  expect([filmModel.label, modelParameters(film, filmModel).duration]).toEqual(['Kling 3.0', '7s']);
});

// 4,032 by 3,024 is exactly 4:3. 1,170 by 9,000 is 0.13, next to the 0.125 of 1:8. 4,000 by 1,000
// is 4:1, for which this model offers nothing closer than 16:9. In the last row the picture has no
// size.
test.each([
  { size: [4_032, 3_024], model: 'gpt-image-2', ratio: '4:3' },
  { size: [3_024, 4_032], model: 'nano-banana', ratio: '3:4' },
  { size: [1_170, 9_000], model: 'nano-banana-2', ratio: '1:8' },
  { size: [4_000, 1_000], model: 'midjourney-7', ratio: '16:9' },
  { size: [undefined, undefined], model: 'gpt-image-2', ratio: '3:4' },
])('$model begins with $ratio at a picture of $size', ({ size: [width, height], model: id, ratio }) => {
  const model = directImageModels.find((known) => known.id === id)!;
  const photo = card('photo', { items: [{ ...pictureItem('photo'), width, height }] });
  // A square picture that stands second. Were it to decide, the result would be 1:1, which no row
  // expects, not even the one whose first picture has no size.
  const other = card('other', { items: [{ ...pictureItem('other'), width: 100, height: 100 }] });
  const draft = card('draft', { draft: { requestedKind: 'image' } });
  const shape = (node: VevaviNode, references: VevaviNode[], entered = {}) =>
    modelParameters(node, model, { references, entered })['aspect-ratio'];
  // The picture of the card itself counts before its references; a draft without one takes the
  // shape of its first reference.
  expect([shape(photo, [other]), shape(draft, [photo, other])]).toEqual([ratio, ratio]);
  // A shape that the user has entered goes before any measured one.
  expect(shape(photo, [], { 'aspect-ratio': '1:1' })).toBe('1:1');
});

test('models that see no pictures are offered only where there are none', () => {
  const draft = card('draft', { draft: { requestedKind: 'image' } });
  const offers = (...references: VevaviNode[]) => candidateModels(draft, references).some(({ id }) => id === 'z-image');
  // Without references the list holds just models that accept images, the same as with a picture.
  // The full list is offered to a draft whose references are texts throughout.
  expect([offers(), offers(card('text', { contentKind: 'text' })), offers(card('picture'))]).toEqual([
    false,
    true,
    false,
  ]);
  // The draft asks for this model by name, so it stays among the candidates even though it accepts
  // no images and there are no references.
  const agreed = card('agreed', { draft: { requestedKind: 'image', generation: { kind: 'image', model: 'z-image' } } });
  expect(initialModel(agreed, candidateModels(agreed, [])).id).toBe('z-image');
});

test('a made picture is varied with the model that made it, as long as that can take what it refers to', () => {
  // There is no --model here, so modelOfRecipe finds the model by its command, the first argument.
  const args = ['z-image', '--prompt', 'A boat', '--aspect-ratio', '16:9'];
  const made = card('made', { contentKind: 'image', items: [pictureItem('made')] }, { parameters: { args } });
  const modelWith = (...references: VevaviNode[]) => initialModel(made, candidateModels(made, references));
  expect([modelWith().id, modelParameters(made, modelWith())['aspect-ratio']]).toEqual(['z-image', '16:9']);
  expect(modelWith(card('text', { contentKind: 'text' })).id).toBe('z-image');
  // A picture as reference drops the exception for the model that made the card, and initialModel
  // falls back on one that accepts images.
  expect(modelWith(card('picture')).acceptsImages).toBe(true);
});

/** An error of old, which need not be true any more. */
const toRecover = JSON.stringify({ runtimeError: { code: 'ambrel_remote_recovery_required' } });

/**
 * Renders the bar with defaults that a test overrides through input. The mocks it returns are its
 * own, so a test that passes another onGenerate has to look at that one.
 */
function show(input: Partial<DirectGenerationBarProps> = {}) {
  const onGenerate = vi.fn(async () => true);
  const onApprovalRespond = vi.fn(async () => {});
  const onFetchPaid = vi.fn(async () => {});
  const onGiveUpPaid = vi.fn(async () => {});
  // Entries are kept by card outside the component, so a random id keeps one test from finding
  // what another has entered. Tests about kept entries pass a node with a fixed id.
  const node = card(`draft-${Math.random()}`, { draft: { requestedKind: 'image', prompt: 'A boat' } });
  // Changed props go over input, and input over the defaults.
  const bar = (changed: Partial<DirectGenerationBarProps>) => (
    <div className="node-bar" data-id={node.id}>
      <DirectGenerationBar
        node={node}
        referenceNodes={[]}
        referenceCandidates={[]}
        generationBlocked={false}
        onAddReference={() => {}}
        onRemoveReference={() => {}}
        onReferenceOrderChange={() => {}}
        onEntered={async () => {}}
        onDismiss={() => {}}
        onStop={async () => {}}
        onDetachedChange={() => {}}
        onGenerate={onGenerate}
        onApprovalRespond={onApprovalRespond}
        onFetchPaid={onFetchPaid}
        onGiveUpPaid={onGiveUpPaid}
        {...input}
        {...changed}
      />
    </div>
  );
  const page = renderPage(bar({}));
  const text = () => page.container.textContent;
  return {
    user: pageUser(page.container),
    text,
    onGenerate,
    onApprovalRespond,
    onFetchPaid,
    onGiveUpPaid,
    // Starts again from input each time: props of an earlier change are gone unless they are given
    // once more.
    change: (changed: Partial<DirectGenerationBarInput>) => page.rerender(bar(changed)),
    unmount: page.unmount,
  };
}

test('what was chosen is generated', async () => {
  const references = [card('x', { title: 'Jar' }), card('y', { title: 'Ferry' })];
  const { user, onGenerate } = show({ referenceNodes: references });
  // The label of the current model is the button that opens the list; the next press picks from
  // it. The same goes for the parameters two lines further down.
  await user.press('GPT Image 2');
  await user.press('Nano Banana Pro');
  await user.press('Auto');
  await user.press('16:9');
  // Pressing the chip of a reference puts its token into the prompt, here after the words that the
  // draft brought along.
  await user.press('Ferry: drag');
  await user.press('Start generating');
  // The batch was not touched and is sent nevertheless, since the request carries every parameter
  // shown. Both references go along, although the prompt names just one.
  expect(onGenerate).toHaveBeenCalledWith({
    modelId: 'nano-banana-pro',
    prompt: `A boat ${y}`,
    parameters: expect.objectContaining({ 'aspect-ratio': '16:9', batch: '1' }),
    referenceNodeIds: ['x', 'y'],
  });
});

test('what was entered at a card is there again after a failure and when its bar comes back, until it was sent', async () => {
  const node = card('kept', { contentKind: 'image', prompt: 'A boat' });
  // Resolves to false, as an order that did not succeed; generate must then forget nothing.
  const onGenerate = vi.fn(async () => false);
  const open = () =>
    show({
      node,
      onGenerate,
      referenceNodes: [card('x', { title: 'Jar' }), card('y', { title: 'Ferry' })],
    });
  const { user, unmount } = open();
  await user.press('GPT Image 2');
  await user.press('Nano Banana Pro');
  await user.press('Auto');
  await user.press('16:9');
  await user.press('Ferry: drag');
  await user.press('Start generating');
  const sent = onGenerate.mock.lastCall;
  expect(sent).toMatchObject([{ modelId: 'nano-banana-pro', parameters: { 'aspect-ratio': '16:9' } }]);
  // The second order has to equal the first one, words, model, parameters and references alike.
  await user.press('Start generating');
  expect(onGenerate.mock.lastCall).toEqual(sent);

  // A new page for the same id has no state of the old component, so what it sends comes from the
  // entries kept for the card.
  unmount();
  const again = open();
  // From here on the order succeeds, which is what allows the entries to be forgotten.
  onGenerate.mockResolvedValue(true);
  await again.user.press('Start generating');
  expect(onGenerate.mock.lastCall).toEqual(sent);
  again.unmount();
  // With the choice gone, the card begins with its first model again.
  expect(open().text()).toContain('GPT Image 2');
});

test('what is being written at a card stays when the agent makes its picture anew; only the beginning gives way', () => {
  // The id stays the same while the prompt changes, as for a card whose content was made anew.
  const made = (prompt: string) => card('made anew', { contentKind: 'image', prompt });
  const open = (prompt: string) => {
    const { text, unmount } = show({ node: made(prompt) });
    const shown = text();
    unmount();
    return shown;
  };
  expect(open('A boat')).toContain('A boat');
  // Nothing was written in between, so the bar follows the new prompt instead of holding on to the
  // one it showed first.
  expect(open('A red boat')).toContain('A red boat');
  // Adds to what the bar showed last, which makes it "A red boat at dawn". From then on the words
  // belong to the user, and the green boat of the card does not replace them.
  writeInBar('made anew', ' at dawn');
  expect(open('A green boat')).toContain('A red boat at dawn');
});

test('a draft gets what was entered at its bar, unless others have changed it since; a finished card gets nothing', async () => {
  const asks = (id: string, prompt: string) => card(id, { draft: { requestedKind: 'image', prompt } });
  const invoke = vi.fn(async () => ({}));
  const store = (...nodes: VevaviNode[]) =>
    storeEntries({ conversation: { id: 'session', nodes }, invoke } as unknown as VevaviContext);
  // Here onEntered really stores, as opposed to the default that does nothing, so picking a model
  // reaches invoke by itself.
  const bar = show({ node: asks('asking', 'A blue boat'), onEntered: () => store(asks('asking', 'A blue boat')) });
  await bar.user.press('GPT Image 2');
  await bar.user.press('Nano Banana Pro');
  const command = { type: 'vevavi.node.update', sessionId: 'session', nodeId: 'asking' };
  const generation = { kind: 'image', model: 'nano-banana-pro' };
  // A single command without a prompt: the words were not changed, so they are not sent.
  expect(invoke.mock.calls).toEqual([[{ ...command, generation }]]);

  writeInBar('asking', ' at dawn');
  // Neither may be written to: the first has another prompt than the one the user started from,
  // and the second is finished and no draft any more.
  await store(asks('asking', 'A red boat'), card('asking', { contentKind: 'image' }));
  expect(invoke).toHaveBeenCalledOnce();
  // Taking the bar away counts as leaving it, which calls onEntered once more. This time the draft
  // still has the prompt that the user began with, so the words are stored.
  bar.unmount();
  expect(invoke.mock.lastCall).toEqual([{ ...command, prompt: 'A blue boat at dawn' }]);
  // Storing goes on after the unmount, so the entry disappears a little later and has to be waited
  // for.
  await vi.waitFor(() => expect(composerDrafts.written(barKey('asking'))).toBeUndefined());
});

test('a draft gets what its user makes of the words of a text, as a step of its own, and follows the text until then', async () => {
  const lemons = card('lemons', { contentKind: 'text', description: 'Three lemons' });
  const draft = (prompt?: string) => card('from text', { draft: { requestedKind: 'image', prompt } });
  const invoke = vi.fn(async (_command: object) => ({}));
  const context = (prompt?: string) =>
    ({ conversation: { id: 'session', nodes: [lemons, draft(prompt)] }, invoke }) as unknown as VevaviContext;
  const open = (prompt?: string) => show({ node: draft(prompt), referenceNodes: [lemons] });
  const key = barKey('from text');
  // Empties the list of calls while reading it, so that each check sees just what was sent since
  // the last one.
  const sent = () => invoke.mock.calls.splice(0).map(([command]) => command);
  const at = { sessionId: 'session', nodeId: 'from text' };
  // The leave comes before the update and belongs to what is expected: it is what parts the words
  // from the step before.
  const stored = (prompt: string) => [
    { type: 'vevavi.node.leave', ...at },
    { type: 'vevavi.node.update', ...at, prompt },
  ];
  const bar = open();
  // The bar shows the words of the text, but the user has not touched them, so nothing is to be
  // stored in the draft.
  await storeEntries(context());
  expect(sent()).toEqual([]);

  writeInBar('from text', ' in a bowl');
  // Undo and redo lead back to the same words; what is sent must be where the steps have ended.
  composerDrafts.undo(key);
  composerDrafts.redo(key);
  await storeSteppedTo(context(), 'from text');
  expect(sent()).toEqual(stored('Three lemons in a bowl'));
  // Once stored, the step is taken back on the canvas, and must not be left at the bar as a second
  // one.
  expect(composerDrafts.nextSteps('undo').filter((step) => step.key === key)).toEqual([]);
  bar.unmount();

  // Undo on the canvas has taken them back.
  const again = open();
  expect(again.text()).toContain('Three lemons');
  expect(again.text()).not.toContain('in a bowl');
  // An emptied prompt is an answer too. It is stored as an empty string, not as undefined, and so
  // the words of the text do not return when the bar opens below.
  composerDrafts.writeText(key, '');
  await storeEntries(context());
  expect(sent()).toEqual(stored(''));
  again.unmount();
  expect(open('').text()).not.toContain('Three lemons');
});

test('a finished card gets what is ordered there step by step, so that undo can take back one after the other', async () => {
  const node = card('made', { contentKind: 'image', items: [pictureItem('boat')], prompt: 'A boat' });
  const invoke = vi.fn(async (_command: object) => ({}));
  const context = { conversation: { id: 'session', nodes: [node] }, invoke } as unknown as VevaviContext;
  const { user, unmount } = show({ node });
  // Words, a model and words again make three steps. The default onEntered stores nothing, so they
  // are all still waiting when the order is given.
  writeInBar('made', ' at dawn');
  await user.press('GPT Image 2');
  await user.press('Nano Banana Pro');
  writeInBar('made', ', red');
  const order = { prompt: 'A boat at dawn, red', modelId: 'nano-banana-pro', parameters: {} };
  await storeOrder(context, 'made', order);
  const command = { type: 'vevavi.node.update', sessionId: 'session', nodeId: 'made' };
  // The commands follow the order of entry, with the prompt as it stood at each step. One update
  // with the final state would leave undo a single step.
  expect(invoke.mock.calls.map(([sent]) => sent)).toEqual([
    { ...command, prompt: 'A boat at dawn' },
    { ...command, generation: { kind: 'image', model: 'nano-banana-pro' } },
    { ...command, prompt: 'A boat at dawn, red' },
  ]);
  // The steps have gone over to the canvas, so none of them may remain at the bar.
  expect(composerDrafts.nextSteps('undo').filter(({ key }) => key === barKey('made'))).toEqual([]);
  unmount();
});

test('a finished text gets what is ordered there over what stood in its prompt before', async () => {
  const invoke = vi.fn(async (_command: object) => ({}));
  const conversation = { id: 'session', nodes: [card('text', { contentKind: 'text' })] };
  // What stood in the prompt before is stored first, so that undo has something to return to; the
  // ordered words follow as a command of their own.
  const order = { prompt: 'Shorter', before: 'A poem' };
  // Differs from the order by a space at the end and still counts as ordered: the prompt is
  // dropped from the entry, while the chosen model is kept.
  cardEntry<TextRequest>(textKey('text')).keep({ prompt: 'Shorter ', modelId: 'small' });
  await storeTextOrder({ conversation, invoke } as unknown as VevaviContext, 'text', order);
  expect(invoke.mock.calls).toMatchObject([[{ prompt: 'A poem', isSteppedTo: true }], [{ prompt: 'Shorter' }]]);
  expect(cardEntry<TextRequest>(textKey('text')).read()).toEqual({ modelId: 'small' });
});

test('what is first written at a new card goes with that once its user has gone on, however early the card got it', async () => {
  const conversation = (prompt: string) => ({
    id: 'session',
    nodes: [card('just made', { draft: { requestedKind: 'image', prompt } })],
  });
  const store = (prompt: string) =>
    storeEntries({ conversation: conversation(prompt), invoke: async () => ({}) } as unknown as VevaviContext);
  const steps = () => composerDrafts.nextSteps('undo').filter(({ key }) => key === barKey('just made'));
  // Built by hand instead of rendered: what matters is that the focus lies in the bar of this
  // card, which tells that its user is still writing.
  const bar = document.createElement('div');
  bar.innerHTML = '<div class="node-bar" data-id="just made"><form class="generation-bar"><input></form></div>';
  document.body.append(bar);
  bar.querySelector('input')!.focus();
  writeInBar('just made', 'A boat');
  // The card gets its words while the focus is still in the bar, and the step stays there to be
  // undone.
  await store('');
  expect(steps()).toHaveLength(1);
  // The card says at once what undo and redo lead to.
  const invoke = vi.fn(async (_command: object) => ({}));
  // Each row gives the direction, the prompt that the card has at that moment, and the one it must
  // be sent. Redo starts from the empty prompt that undo has stored.
  for (const [direction, stored, prompt] of [
    ['undo', 'A boat', ''],
    ['redo', '', 'A boat'],
  ] as const) {
    composerDrafts[direction](barKey('just made'));
    await storeSteppedTo({ conversation: conversation(stored), invoke } as unknown as VevaviContext, 'just made');
    expect(invoke.mock.lastCall).toMatchObject([{ nodeId: 'just made', prompt, isSteppedTo: true }]);
  }
  // With the bar the focus is gone, so the user has gone on. The next time entries are stored, the
  // step leaves the bar.
  bar.remove();
  await store('A boat');
  expect(steps()).toEqual([]);
});

test.each([
  ['asks', 'Answer in the conversation'],
  ['isAtWork', 'Being generated'],
] as const)('nobody orders at a card what the agent orders for it: it %s', async (agent, note) => {
  const { onGenerate } = show({ agent });
  const [form] = document.querySelectorAll('form');
  expect(form?.querySelector('[role="status"]')?.textContent).toBe(note);
  // A submit by script goes past the disabled button, so this reaches the check inside onSubmit.
  act(() => form?.requestSubmit());
  expect(onGenerate).not.toHaveBeenCalled();
});

// Each row overrides as little as its state needs; the rest comes from the defaults of show, among
// them the prompt "A boat". The last row looks for just that, since the form has to remain after a
// failure. A match anywhere in the bar is enough.
test.each<[string, Partial<DirectGenerationBarInput>, string]>([
  ['waits for the card before it', { generationBlocked: true }, 'Waiting for the step before'],
  [
    'has too many references',
    { referenceNodes: ['1', '2', '3', '4', '5', '6'].map((id) => card(id)) },
    'At most 5 references',
  ],
  [
    'has more pictures than its model takes',
    {
      node: card('film', {
        draft: { requestedKind: 'video', prompt: 'It drifts', generation: { kind: 'video', model: 'vidu-q3-pro' } },
      }),
      referenceNodes: ['1', '2'].map((id) => card(id, { items: [pictureItem(id)] })),
    },
    '1 of 2 pictures',
  ],
  [
    'refers to a film that its model does not take',
    {
      node: card('next', { draft: { requestedKind: 'video', prompt: 'It goes on' } }),
      referenceNodes: [card('film', { items: [{ ...pictureItem('film'), kind: 'video' }] })],
    },
    'Without 1 video',
  ],
  [
    'refers to a text, which no model reads',
    { referenceNodes: [card('brief', { contentKind: 'text' })] },
    'Without 1 text',
  ],
  [
    'names a short text, which goes along as its title',
    {
      node: card('sign', { draft: { requestedKind: 'image', prompt: `A sign: ${promptReferenceToken('menu')}` } }),
      referenceNodes: [card('menu', { contentKind: 'text', title: 'Iced coffee', description: 'Iced coffee' })],
    },
    'Uses points',
  ],
  [
    'has nothing for its model to change',
    {
      node: card('clean', {
        draft: { requestedKind: 'video', generation: { kind: 'video', model: 'ai-video-enhancer' } },
      }),
    },
    'Add the video to work on',
  ],
  [
    'has a prompt that no command line takes',
    { node: card('long', { draft: { requestedKind: 'image', prompt: '字'.repeat(1_400) } }) },
    'The description is too long',
  ],
  [
    'comes after another one',
    { generationRun: run('running', 1), waitsFor: { card: card('film', { title: 'Ferry film' }) } },
    'Waiting for “Ferry film”',
  ],
  ['is under way', { generationRun: run('running', 1) }, 'Running'],
  [
    'was refused by the service',
    { generationRun: run('failed', 1, { order: { is: 'refused', reasons: ['Refused by the safety filter'] } }) },
    'Refused by the safety filter',
  ],
  [
    'has lost its result',
    { generationRun: run('failed', 1, { detail: toRecover, order: { is: 'expired' } }) },
    'The result no longer exists at the service.',
  ],
  [
    'was ordered for by somebody else',
    { generationRun: run('failed', 1, { detail: toRecover, order: { is: 'ofOtherAccount' } }) },
    'Another account has ordered this',
  ],
  [
    'waits for the network',
    { generationRun: run('running', 1, { order: { is: 'outOfReach' } }) },
    'No connection. Trying again',
  ],
  ['has failed', { generationRun: run('failed', 1, { detail: 'code: HTTP_402' }) }, 'A boat'],
])('the bar of a card that %s says so', (_name, input, expected) => {
  expect(show(input).text()).toContain(expected);
});

test('references that the model does not take are marked as such, and no others', () => {
  // This model takes one picture here, so of the two that follow the second is left over.
  const generation = { kind: 'video', model: 'vidu-q3-pro' } as const;
  show({
    node: card('film', { draft: { requestedKind: 'video', prompt: 'The cup drifts', generation } }),
    referenceNodes: [
      card('words', { contentKind: 'text', description: 'The cup' }),
      card('first', { items: [pictureItem('first')] }),
      card('second', { items: [pictureItem('second')] }),
    ],
  });
  // The chips stand in the order of the references. The text is not marked, because the prompt
  // contains its words "The cup", nor is the first picture.
  const marked = [...document.querySelectorAll('.reference-chips > li')].map((chip) => chip.matches('.is-unused'));
  expect(marked).toEqual([false, false, true]);
  expect(document.querySelector('.is-unused > .chip')?.getAttribute('aria-label')).toContain('Not used by Vidu');
});

test('nobody is sent for a result that is here, or was given up', () => {
  // The detail still asks for a recovery, but the order has settled the matter, and that has to
  // win over the old error.
  for (const is of ['arrived', 'givenUp'] as const) {
    const { text, unmount } = show({ generationRun: run('failed', 1, { detail: toRecover, order: { is } }) });
    expect(text()).not.toContain('result');
    // Takes the bar away before the next round, so that the pages do not stand side by side.
    unmount();
  }
});

test('the price is agreed to at the card', async () => {
  const asked = approval({
    allowedDecisions: ['deny', 'allow_once', 'allow_session'],
    notice: { kind: 'vevaviDirect.generate', mediaType: 'image', modelLabel: 'Z-Image', batch: 2 },
  });
  const { user, text, change, onApprovalRespond } = show({
    generationRun: run('waiting_approval', 1, { approval: asked }),
    balance: 1_990,
  });
  expect(text()).toContain('Will use account points · 1,990 left');
  expect(text()).toContain('Generate images with Z-Image?');
  // Meant for the button that stood there before.
  await act(async () => {
    // A click of the mouse right after the question has appeared, with no movement of the pointer
    // before it, must not count as consent.
    user.button('Just this once').dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  });
  expect(onApprovalRespond).not.toHaveBeenCalled();
  await user.press('Just this once');
  // Id and revision are those of the question that was shown, so the answer belongs to exactly
  // that one.
  expect(onApprovalRespond).toHaveBeenCalledWith(
    expect.objectContaining({ approvalId: asked.id, expectedRevision: asked.revision, decision: 'allow_once' }),
  );
  const question = user.button('Just this once').closest('section')!;
  // Escape inside the question is an answer as well, and it means no.
  await act(async () => question.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })));
  expect(onApprovalRespond).toHaveBeenLastCalledWith(expect.objectContaining({ decision: 'deny' }));
  // The run goes on until it has learned of that.
  change({ generationRun: run('running', 1) });
  // The run is still reported as running, but isRefused goes before it, so the form is back and no
  // progress is shown.
  expect(text()).toContain('A boat');
  expect(text()).not.toContain('Running');
});

test('an order is not stopped by a click that was meant for what stood there before', async () => {
  const onStop = vi.fn(async () => {});
  const { user } = show({ onStop, generationRun: run('running', 1) });
  // The detail of a mouse click counts the clicks in a row: 1 for a single one, 2 for the second
  // of a double click.
  const click = (detail: number) =>
    act(async () => void user.button('Stop').dispatchEvent(new MouseEvent('click', { bubbles: true, detail })));
  // The pointer has not moved since the button appeared, so this click is ignored.
  await click(1);
  expect(onStop).not.toHaveBeenCalled();
  await act(
    async () =>
      void user.button('Stop').dispatchEvent(new PointerEvent('pointermove', { bubbles: true, movementX: 3 })),
  );
  // The movement has come, but the second click of a double one is still taken as meant for
  // something else.
  await click(2);
  expect(onStop).not.toHaveBeenCalled();
  // A single click after a movement is the first that counts.
  await click(1);
  expect(onStop).toHaveBeenCalledOnce();
});

test('the form stays until the question takes its place, and sends nothing twice', async () => {
  // Has to come before the first render, so that the timers of the bar are under the control of
  // the test.
  vi.useFakeTimers();
  // Puts the real timers back even if an expectation fails on the way.
  onTestFinished(() => void vi.useRealTimers());
  // Never settles, so generate stays at this point and the order remains open for the whole test.
  const onGenerate = vi.fn(() => new Promise<boolean>(() => {}));
  // Orders, lets the run start, and submits once more while the form is still there. The second
  // submit has to be swallowed, which the count after the first call proves.
  const order = async () => {
    const page = show({ onGenerate });
    await page.user.press('Start generating');
    page.change({ generationRun: run('running', 1) });
    expect(page.text()).toContain('A boat');
    await page.user.submit();
    return page;
  };
  const asked = await order();
  expect(onGenerate).toHaveBeenCalledOnce();
  asked.change({ generationRun: run('waiting_approval', 1, { approval: approval({}) }) });
  expect(asked.text()).toContain('Just this once');
  // After the question the order counts as taken, so the progress shows instead of the form.
  asked.change({ generationRun: run('running', 1) });
  expect(asked.text()).toContain('Running');
  asked.unmount();

  // The other way out: no question comes. After a second the progress takes the place of the form
  // by itself.
  const agreed = await order();
  await act(async () => vi.advanceTimersByTime(1_000));
  expect(agreed.text()).toContain('Running');
});

test('who writes keeps the form while something else is made for the card', async () => {
  const { text, change } = show();
  const editor = document.querySelector<HTMLElement>('[contenteditable]')!;
  // The focus alone makes the user one who writes. Nothing was ordered from this bar, so the run
  // belongs to somebody else's order.
  await act(async () => editor.focus());
  change({ generationRun: run('running', 1) });
  expect(text()).toContain('Running');
  // The very same element still has the focus, which shows that the form was not built anew when
  // the progress appeared.
  expect(document.activeElement).toBe(editor);
});

test('what was paid for and did not arrive is fetched without a word of its price', () => {
  // With isPaid the question is about fetching. A balance is passed too, yet neither it nor any
  // points may be mentioned.
  const asked = approval({
    notice: { kind: 'vevaviDirect.generate', mediaType: 'image', modelLabel: 'Z-Image', batch: 2, isPaid: true },
  });
  const { text } = show({ generationRun: run('waiting_approval', 1, { approval: asked }), balance: 1_990 });
  expect(text()).toContain('Fetch what Z-Image has made?');
  expect(text()).not.toContain('points');
});

test('what was stopped but paid for is fetched with a button, whatever is written there now', async () => {
  const stopped = run('cancelled', 1);
  const { user, text, onFetchPaid, onGenerate } = show({ generationRun: stopped, openOrder: 'fetchable' });
  expect(text()).toContain('Ordered, not here yet');
  await user.press('Fetch it for nothing');
  expect(onFetchPaid).toHaveBeenCalledOnce();
  // Fetching has its own callback; going through the form would order, and charge, a second time.
  expect(onGenerate).not.toHaveBeenCalled();
});

test('what the user has stopped has not failed, whether or not the order has arrived', () => {
  const { text } = show({ generationRun: run('cancelled', 1), openOrder: 'uncertain' });
  expect(text()).toContain('Stopped. If the order had already arrived, it is charged.');
  // The strip may inform, but without the look of a failure.
  expect(document.querySelector('.is-failed')).toBeNull();
});

test('a part that could not be made is told of, with the reason', async () => {
  // Two that arrived and two that were not made add up to the 4 in the message.
  const output = { artifactCount: 2, notMade: { count: 2, reasons: ['Refused by the safety filter'] } };
  // The run itself is completed; that something is missing can be seen only in the output of its
  // step.
  const step = { toolName: 'ambrel.cli.execute', toolCallId: 'direct-image-1', status: 'completed', output };
  const { text } = show({ generationRun: run('completed', 1, { steps: [step as AgentToolCall] }) });
  expect(text()).toContain('2 of 4 arrived. Refused by the safety filter');
});

test('what cannot be fetched is given up for a new order', async () => {
  const { user, onGiveUpPaid, onGenerate } = show({ generationRun: run('failed', 1), openOrder: 'fetchable' });
  await user.press('Order again instead');
  // The order may follow some time after the press, so it is waited for. It takes the words that
  // stand in the form.
  await vi.waitFor(() => expect(onGenerate).toHaveBeenCalledWith(expect.objectContaining({ prompt: 'A boat' })));
  expect(onGiveUpPaid).toHaveBeenCalledOnce();
});

test('what was paid for and did not arrive for a reason that nobody knows is no fault of the input', () => {
  // The same failed run as above. That the order can still be fetched decides the wording, in
  // place of the general message about a failure.
  const { text } = show({ generationRun: run('failed', 1), openOrder: 'fetchable' });
  expect(text()).toContain('Ordered, not here yet');
  expect(text()).not.toContain('Generation failed');
});
