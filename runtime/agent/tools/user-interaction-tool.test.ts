/*
 * Covers the form that the agent puts to the user, from the checks on its content to the
 * generation settings read from the answer. In the first and third groups a call waits for an
 * answer, so the tests start it, await asked(), answer, and then await the call. The choices made
 * in a form are found again through the recorded tool calls of the run, and vevavi_create_node
 * depends on them before it accepts a draft to generate. The tables at the middle and end call the
 * checks directly, without a canvas.
 */
import { describe, expect, it, vi } from 'vitest';
import type { InteractionRequest, InteractionResponse } from '../../../shared/contracts/agent-execution.js';
import { openAgentTools } from './agent-tools-fixture.js';
import {
  assertCurrentRunAutomaticGeneration,
  assertCurrentRunGenerationChoice,
  confirmedGenerationSettings,
} from './generation-execution-policy.js';
import { checkInteractionRequest } from './interaction-request-checks.js';
import { createUserInteractionTool } from './user-interaction-tool.js';
import { createVevaviTools } from './vevavi-tools.js';

/**
 * The empty policy object matters: it switches on the demand for a choice by the user, whereas an
 * undefined policy lets automatic generation pass, as shown further down.
 */
const open = () =>
  openAgentTools((context) => [...createVevaviTools(context), createUserInteractionTool(context)], {
    generationExecutionPolicy: {},
  });

/**
 * The first value is also the one selected at the start.
 */
const select = (id: string, label: string, ...values: string[]) => ({
  id,
  label,
  type: 'select' as const,
  value: values[0]!,
  options: values.map((value) => ({ value, label: value })),
});

describe('a form', () => {
  it('shows every option of the chosen model, and gives back what the user says', async () => {
    const { call, asked, answer, steps, services } = open();
    // Even a session that allows everything must still show the form, since it asks for decisions
    // and not for leave.
    vi.spyOn(services.sessionSettings, 'getApprovalMode').mockReturnValue('allow_all');
    const step = { id: 'draw', title: 'Draw', fields: [select('model', 'Model', 'z-image')] };
    const submitted = call('request_user_interaction', { title: 'A lighthouse', steps: [step] });
    const { input, summary, riskClass } = await asked();
    const { fields = [] } = (input as InteractionRequest).steps[0]!;
    // The step named a model alone; the other two fields were added from what that model offers.
    expect(fields.map(({ id }) => id)).toEqual(['model', 'aspect-ratio', 'batch']);
    expect([summary, riskClass]).toEqual(['Review the workflow and confirm or reply in the conversation.', 'R0']);

    // Answers are keyed by step and field, so the model of this step is "draw.model".
    const values = Object.fromEntries(fields.map(({ id, value }) => [`draw.${id}`, value]));
    const response: InteractionResponse = { source: 'message', values, message: 'Go on', executionMode: 'manual' };
    answer('allow_once', response);
    expect(await submitted).toEqual({ status: 'submitted', ...response });
    expect(steps()).toMatchObject([{ status: 'completed', output: { details: { message: 'Go on' } } }]);
  });

  it('can be declined, and asked again', async () => {
    const { call, answer, asked } = open();
    const plan = { title: 'Plan', steps: [{ id: 'one', title: 'One' }] };
    const first = call('request_user_interaction', plan);
    // The expectation is attached before the answer is given, so the rejection has a handler by
    // the time it happens.
    const declined = expect(first).rejects.toThrow('The user declined the operation');
    await asked();
    answer('deny');
    await declined;
    // An identical plan raises a new question rather than repeating the refusal.
    const second = call('request_user_interaction', plan);
    expect(await asked()).toMatchObject({ title: 'Plan' });
    answer('allow_once', { source: 'form', values: {} });
    expect(await second).toEqual({ status: 'submitted', source: 'form', values: {} });
  });
});

const field = (changes: object) => ({ id: 'f', label: 'F', type: 'text', value: '', ...changes });
/**
 * Steps share the id "s" unless one is given, so two empty objects already make a duplicate.
 */
const steps = (...list: object[]) => ({ title: 'T', steps: list.map((step) => ({ id: 's', title: 'S', ...step })) });
const partial = { id: 'a', title: 'First step', description: 'We plan the others afterwards' };
const two = [
  { nodeId: 'n', label: 'A' },
  { nodeId: 'm', label: 'B' },
];

// An undefined problem means that the form is accepted. References are counted from 1: "image 2"
// fails with one reference and 图 0 fails with two, while "imagery 3" is no reference at all. A
// lone step that announces later ones is refused, but passes once a second step is there. The
// number 3 matches the option "3" of a select, yet the text "3" is no number for a number field. A
// step may depend on an earlier one, not on itself or a later one.
it.each<[string | undefined, object]>([
  ['explicitly partial', steps(partial)],
  ['explicitly partial', { ...steps({ description: '其余步骤完成后再规划' }), title: '第一步' }],
  [undefined, steps(partial, { id: 'b' })],
  [undefined, steps({ title: 'First step. Confirm it.', description: 'The rest comes afterwards' })],
  ['id must be unique: s', steps({}, {})],
  ['ordered references', steps({ prompt: 'Put image 2 on it', references: two.slice(1) })],
  ['ordered references', steps({ prompt: '把图 0 放上去', references: two })],
  [undefined, steps({ prompt: 'Put Image2 into 图1; imagery 3', references: two })],
  ['unique Node IDs', steps({ references: [two[0], two[0]] })],
  ['unique within a step: s.f', steps({ fields: [field({}), field({})] })],
  ['requires options: s.f', steps({ fields: [field({ type: 'select' })] })],
  ['one of its options: s.f', steps({ fields: [{ ...select('f', 'F', 'a'), value: 'b' }] })],
  [undefined, steps({ fields: [{ ...select('f', 'F', '3'), value: 3 }] })],
  ['must be boolean: s.f', steps({ fields: [field({ type: 'toggle', value: 'yes' })] })],
  ['must be numeric: s.f', steps({ fields: [field({ type: 'number', value: '3' })] })],
  ['below min: s.f', steps({ fields: [field({ type: 'number', value: 0, min: 1 })] })],
  ['above max: s.f', steps({ fields: [field({ type: 'number', value: 3, max: 2 })] })],
  ['dependency is invalid: s.s', steps({ dependsOnStepIds: ['s'] })],
  ['dependency is invalid: s.b', steps({ dependsOnStepIds: ['b'] }, { id: 'b' })],
  [undefined, steps({}, { id: 'b', dependsOnStepIds: ['s'] })],
])('answers "%s" to the form %j', (problem, request) => {
  const check = () => checkInteractionRequest(request as InteractionRequest);
  if (problem) expect(check).toThrow(problem);
  else check();
});

describe('paid generation', () => {
  it('is prepared only once the user has chosen how it runs, and exactly as they confirmed it', async () => {
    const { call, asked, answer, card, context } = open();
    const draft = { title: 'Lighthouse', prompt: 'At dawn', requestedKind: 'image' };
    // No form has been answered yet, so a draft with a prompt and a kind is refused; the card with
    // a title alone, created next, is not.
    await expect(call('vevavi_create_node', draft)).rejects.toThrow('Call request_user_interaction now');
    await call('vevavi_create_node', { title: 'Only a title' });
    // To answer any other question is no leave to generate.
    const question = call('request_user_interaction', { title: 'Mood', steps: [{ id: 'mood', title: 'Calm?' }] });
    await asked();
    answer('allow_once', { source: 'form', values: {}, executionMode: 'automatic' });
    await question;
    await expect(call('vevavi_create_node', draft)).rejects.toThrow('Call request_user_interaction now');

    const { nodeId } = await call('vevavi_create_node', { text: 'A sketch' });
    // Neither id is the name of a parameter the model knows. The fields are recognised by their
    // labels, and the created card shows them as model and aspect-ratio.
    const fields = [select('m', 'AI model', 'z-image'), select('ratio', '画幅', '1:1', '16:9')];
    const { nodeId: photo } = await call('vevavi_create_node', { text: 'A photo' });
    const references = [
      { nodeId, label: 'Sketch' },
      { nodeId: photo, label: 'Photo' },
    ];
    const step = { id: 'draw', title: 'Draw', fields, references };
    const submitted = call('request_user_interaction', { title: 'Lighthouse', steps: [step] });
    await asked();
    // The answer differs from the suggested 1:1, so the card proves that the confirmed value wins.
    // The batch field was not in the plan as written; the form adds it for this model.
    answer('allow_once', {
      source: 'form',
      values: { 'draw.m': 'z-image', 'draw.ratio': '16:9', 'draw.batch': '2' },
      executionMode: 'manual',
    });
    await submitted;

    // The list of sources is empty, yet the card gets both references of the confirmed step, in
    // their order.
    const created = await call('vevavi_create_node', { ...draft, interactionStepId: 'draw', sourceNodeIds: [] });
    expect(card(created.nodeId)).toMatchObject({
      sources: [nodeId, photo],
      data: {
        title: 'Lighthouse',
        draft: {
          requestedKind: 'image',
          prompt: 'At dawn',
          generation: {
            kind: 'image',
            model: 'z-image',
            parameters: { 'aspect-ratio': '16:9', batch: '2' },
          },
        },
      },
    });
    // One step for many pictures: each Draft gets its own of the photos, and none that the user has not seen in the plan.
    const { nodeId: other } = await call('vevavi_create_node', { text: 'Another photo' });
    // The other photo was not in the plan and is dropped without an error, while the photo from
    // the plan stays.
    const one = { ...draft, interactionStepId: 'draw', sourceNodeIds: [other, photo] };
    expect(await call('vevavi_create_node', one)).toMatchObject({ sourceNodeIds: [photo] });
    expect(() => assertCurrentRunAutomaticGeneration(context)).toThrow('selected manual generation');
    // A withdrawal later than the answer voids the choice, so the message speaks of no choice
    // instead of a manual one.
    const doubting = { ...context, generationExecutionPolicy: { withdrawnAt: '2999' } };
    expect(() => assertCurrentRunAutomaticGeneration(doubting)).toThrow('no generation execution-mode choice');
    // An explicit mode in the policy outranks the manual choice recorded from the form.
    const willing = { ...context, generationExecutionPolicy: { explicitMode: 'automatic' as const } };
    expect(assertCurrentRunGenerationChoice(willing)).toBe('automatic');
    assertCurrentRunAutomaticGeneration(willing);
    assertCurrentRunAutomaticGeneration({ ...context, generationExecutionPolicy: undefined });

    // Each change is laid over the same draft, so one difference at a time causes the refusal. The
    // second fails because the confirmed z-image is not known as a model for video.
    for (const [problem, changes] of [
      ['settings are unavailable: other', { interactionStepId: 'other' }],
      ['model is unknown', { interactionStepId: 'draw', requestedKind: 'video' }],
      ['require an image or video Draft', { interactionStepId: 'draw', requestedKind: undefined }],
      ['must match requestedKind', { generation: { kind: 'video' } }],
    ] as const) {
      await expect(call('vevavi_create_node', { ...draft, ...changes })).rejects.toThrow(problem);
    }
  });

  // A text stands for the expected error, an object for the settings. "8s" also gives
  // durationSeconds 8, while "8 seconds" is kept as it is and gives none. With the model known,
  // the number 5 becomes "5s". A field whose id says nothing is read by its label, so Count means
  // batch, and the values 1 and 2 then conflict.
  it.each<[string | object, object[]]>([
    [{ parameters: { duration: '8s' }, durationSeconds: 8 }, [field({ id: 'duration', value: '8s' })]],
    [{ parameters: { duration: '8 seconds' } }, [field({ id: 'duration', value: '8 seconds' })]],
    [{ parameters: { resolution: '1080p' }, resolution: '1080p' }, [field({ label: 'Resolution', value: '1080p' })]],
    [
      { model: 'kling-3-0', parameters: expect.objectContaining({ duration: '5s' }), durationSeconds: 5 },
      [field({ id: 'model', value: 'kling-3-0' }), field({ label: 'Duration', value: 5 })],
    ],
    ['parameters conflict: batch', [field({ id: 'batch', value: 1 }), field({ label: 'Count', value: 2 })]],
    [
      'unsupported: kling-3-0.quality',
      [field({ id: 'model', value: 'kling-3-0' }), field({ id: 'quality', value: 'a' })],
    ],
    ['use an exact model ID', [field({ id: 'model', value: 'nobody knows it' })]],
  ])('reads %j from a step', (expected, fields) => {
    const input = { title: 'T', steps: [{ id: 'film', title: 'Film', fields }] };
    // The answer holds no values, so the settings come from the values in the fields themselves.
    const interaction = { status: 'completed', createdAt: '2030', input, output: { values: {} } };
    const listByToolName = (_run: string, name: string) => (name === 'request_user_interaction' ? [interaction] : []);
    // Holds just what reading the settings needs: the id of the run and the list of its recorded
    // calls.
    const context = { runId: 'run', services: { agentToolCallReads: { listByToolName } } } as never;
    const read = () => confirmedGenerationSettings(context, 'film', 'video');
    if (typeof expected === 'string') expect(read).toThrow(expected);
    else expect(read()).toEqual(expected);
  });
});
