import { expect, it } from 'vitest';
import { hideTokens } from './hide-tokens.js';

it.each([
  ['OPENAI_API_KEY=sk-proj-0123456789abcdefghij end', `OPENAI_API_KEY=${'*'.repeat(28)} end`],
  [String.raw`"a\nAKIA0123456789ABCDEF\n"`, String.raw`"a\n********************\n"`],
  [String.raw`{\"client_secret\": \"0a1b2c3d4e5f6a7b8c\"}`, String.raw`{\"client_secret\": \"******************\"}`],
  ['Authorization: Bearer 0a1b2c3d4e5f6a7b.8c', 'Authorization: Bearer *******************'],
  [
    String.raw`-----BEGIN RSA PRIVATE KEY-----\nMIIE/+==\n-----END RSA PRIVATE KEY-----`,
    '-----BEGIN RSA PRIVATE KEY-----************-----END RSA PRIVATE KEY-----',
  ],
])('hides the token in %s', (text, hidden) => {
  expect(hideTokens(text)).toBe(hidden);
  expect(hidden).toHaveLength(text.length);
});

it.each([
  'const apiKey = process.env.SERVICE_API_KEY_OF_OURS;',
  'the task-list of risk-management-in-large-projects',
  '{"nextPageToken":"CiAKGjBpNDd2Nmp2Zml2cXRwYjBpOXA","password":"short1"}',
  'The ring bearer approaches the mountain.',
  'sk-learn and ghp_ alone',
])('leaves %s', (text) => {
  expect(hideTokens(text)).toBe(text);
});
