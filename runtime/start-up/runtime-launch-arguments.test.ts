/*
 * Checks how the list of start arguments becomes one typed record, and which lists are refused.
 * Each case copies thirteen valid values, changes some by position and runs the real parser on
 * them with an environment of its own. Positions past thirteen are optional and fall back to
 * defaults instead of failing.
 */
import { expect, it } from 'vitest';
import { parseRuntimeLaunchArguments } from './runtime-launch-arguments.js';

const nonce = '0f8fad5b-d9cb-469f-a165-70867728950e';
/**
 * Positions 9 and 10 are the source and target versions, 11 the protocol. The `2` at 11 has to
 * equal `currentRuntimeProtocolVersion`; if that constant moves alone, the cases that expect a
 * result fail.
 */
const required = [
  ...['/data/workspace.sqlite', '/app', '/artifacts', '/agent', '/scratch', '/projects', '/usr/bin/host'],
  ...['run', '11', '11', '2', nonce, '0.1.0'],
];

/** Parses arguments with some of them, counted from 1, put in other words. */
function parse(changes: Record<number, string> = {}) {
  const env: NodeJS.ProcessEnv = {};
  const values = [...required];
  // Position 14 is index 13, one past the copied list, so this assignment also makes the list
  // longer.
  for (const [position, value] of Object.entries(changes)) values[Number(position) - 1] = value;
  return { ...parseRuntimeLaunchArguments(values, env), env };
}

it('takes what the host leaves out for the product that is sold everywhere', () => {
  const { env, runtimeMarket, runtimeLocale, runtimeSkillMediaBaseUrl } = parse();
  expect({ runtimeMarket, runtimeLocale }).toEqual({ runtimeMarket: 'global', runtimeLocale: 'en-US' });
  expect(runtimeSkillMediaBaseUrl).toMatch(/^https:.*\/desktop$/);
  expect(env).toEqual({ AMBREL_MARKET: 'global' });
});

it('knows the markets and locales by their exact names only', () => {
  const membershipPageUrl = 'https://ambrel.example/member';
  const changes = { 14: 'cn', 15: 'zh-CN', 16: 'https://media.example/desktop/', 17: membershipPageUrl };
  expect(parse(changes)).toMatchObject({
    runtimeMarket: 'cn',
    runtimeLocale: 'zh-CN',
    env: { AMBREL_MARKET: 'cn' },
    runtimeSkillMediaBaseUrl: 'https://media.example/desktop',
    membershipPageUrl,
  });
  expect(parse({ 14: 'CN', 15: 'zh' })).toMatchObject({ runtimeMarket: 'global', runtimeLocale: 'en-US' });
});

// Empty and blank differ: `''` at 13 is stopped by the check for completeness, while `' '` is
// truthy, passes it and is refused later as part of the protocol identity.
it.each<[string, Record<number, string>]>([
  ['Agent Runtime startup arguments are missing', { 13: '' }],
  ['Agent Runtime startup arguments are missing', { 1: '' }],
  ['Agent Runtime migration run identity is invalid', { 8: '  ' }],
  ['Agent Runtime migration run identity is invalid', { 8: 'r'.repeat(129) }],
  ['Agent Runtime Workspace migration version vector is invalid', { 9: '0' }],
  ['Agent Runtime Workspace migration version vector is invalid', { 9: '1.5' }],
  ['Agent Runtime Workspace migration version vector is invalid', { 9: 'abc' }],
  ['Agent Runtime Workspace migration version vector is invalid', { 10: '10' }],
  ['Agent Runtime Host protocol identity is invalid', { 11: '3' }],
  ['Agent Runtime Host protocol identity is invalid', { 12: nonce.slice(1) }],
  ['Agent Runtime Host protocol identity is invalid', { 12: nonce.replace('0', 'g') }],
  ['Agent Runtime Host protocol identity is invalid', { 13: ' ' }],
  ['Agent Runtime Host protocol identity is invalid', { 13: 'v'.repeat(121) }],
  ['Skill media base URL must use HTTPS', { 14: 'cn', 15: 'zh-CN', 16: 'http://media.example' }],
])('refuses with "%s": %j', (message, changes) => {
  expect(() => parse(changes)).toThrow(message);
});

it('takes values at the edge of what is allowed', () => {
  // `Number('2.0')` is 2 and so matches the protocol version. The nonce pattern asks for 36 hex
  // digits or dashes in any order, so dashes alone pass.
  expect(parse({ 8: 'r'.repeat(128), 9: '1', 11: '2.0', 12: '-'.repeat(36), 13: 'v'.repeat(120) })).toMatchObject({
    migrationSourceWorkspaceVersion: 1,
    hostProtocolVersion: 2,
  });
});
