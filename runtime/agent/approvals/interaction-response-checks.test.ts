import { expect, it } from 'vitest';
import { checkInteractionResponse } from './interaction-response-checks.js';

const form = {
  title: 'Three pictures',
  steps: [
    {
      id: 'draw',
      title: 'Draw',
      fields: [
        { id: 'style', type: 'select', label: 'Style', value: 'ink', options: [{ value: 'ink', label: 'Ink' }] },
        { id: 'shots', type: 'number', label: 'Shots', value: 2, min: 1, max: 4 },
        { id: 'frame', type: 'toggle', label: 'Frame', value: false },
        { id: 'note', type: 'text', label: 'Note', value: '' },
        { type: 'text', label: 'Nobody can name it', value: '' },
        null,
      ],
    },
    null,
  ],
};
const values = { 'draw.style': 'ink', 'draw.shots': 3, 'draw.frame': true, 'draw.note': 'warm' };
const answer = (changes: object) => ({ source: 'form', values: { ...values, ...changes } });

it('takes an answer to every field', () => {
  const check = (response: object) => checkInteractionResponse(form, response as never);
  check(answer({}));
  check({ ...answer({}), source: 'message', message: 'Go ahead', executionMode: 'manual' });
  checkInteractionResponse({}, { source: 'form', values: {} });
});

it('follows the answer where another model has other options', () => {
  const fields = [{ id: 'model', type: 'text', label: 'Model', value: 'nobody knows it' }];
  const modelForm = { title: 'Picture', steps: [{ id: 'draw', title: 'Draw', fields }] };
  const check = (response: object) => checkInteractionResponse(modelForm, response as never);
  check({ source: 'form', values: { 'draw.model': 'another unknown one' } });
  expect(() => check({ source: 'form', values: { 'draw.model': 'nano-banana' } })).toThrow(
    'do not match the current form',
  );
});

it.each<[string, object]>([
  ['Interaction response format is invalid', { ...answer({}), source: 'nobody' }],
  ['Interaction response format is invalid', { source: 'form', values: [] }],
  [
    'Conversation reply must contain between 1 and 12000 characters',
    { ...answer({}), source: 'message', message: ' ' },
  ],
  ['Interaction execution mode is invalid', { ...answer({}), executionMode: 'later' }],
  ['Interaction response is too large', answer({ 'draw.note': 'n'.repeat(64_000) })],
  ['Interaction field value type is invalid', answer({ 'draw.note': null })],
  ['Interaction response fields do not match the current form', { source: 'form', values: { 'draw.style': 'ink' } }],
  ['Interaction response fields do not match the current form', answer({ 'draw.more': 1 })],
  [
    'Interaction response contains an unknown field: draw.other',
    { source: 'form', values: { 'draw.other': 'ink', 'draw.shots': 3, 'draw.frame': true, 'draw.note': '' } },
  ],
  ['The current Tool does not support this interaction field value: draw.style', answer({ 'draw.style': 'oil' })],
  ['Interaction field must be a finite number: draw.shots', answer({ 'draw.shots': '3' })],
  ['Interaction field is below its minimum: draw.shots', answer({ 'draw.shots': 0 })],
  ['Interaction field is above its maximum: draw.shots', answer({ 'draw.shots': 5 })],
  ['Interaction field must be a boolean: draw.frame', answer({ 'draw.frame': 'yes' })],
])('refuses: %s', (problem, response) => {
  expect(() => checkInteractionResponse(form, response as never)).toThrow(problem);
});
