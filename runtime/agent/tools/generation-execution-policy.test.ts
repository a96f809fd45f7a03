import { expect, it } from 'vitest';
import { inferExplicitGenerationExecutionMode } from './generation-execution-policy.js';

it.each<[string, string | undefined]>([
  ['Generate three images', undefined],
  ['', undefined],
  [' 自动 ', 'automatic'],
  ['Manual', 'manual'],
  ['创建并自动生成', 'automatic'],
  ['创建后手动生成', 'manual'],
  ['Make a poster and run automatically', 'automatic'],
  ["Don't ask me, generate automatically", 'automatic'],
  ['Why not generate automatically?', 'automatic'],
  ['不要自动生成', 'manual'],
  ['不要使用自动模式', 'manual'],
  ['别自动生成', 'manual'],
  ['分别自动生成三张海报', 'automatic'],
  ['Do not use automatic mode', 'manual'],
  ['Don’t generate automatically', 'manual'],
  ['never generate automatically', 'manual'],
  ['Never, ever! Three images without automatic generation', 'manual'],
  ['I would not like you to spend points and run automatically', 'manual'],
  ['do not run automatically, generate manually', 'manual'],
  ['不要手动生成', 'automatic'],
  ['Do not use manual mode', 'automatic'],
  // A no to something else is no wish to spend money.
  ['Do not begin until I run it manually, in manual mode', 'manual'],
  ['Do not begin before I have looked at manual mode', undefined],
  ['手动生成或自动生成', undefined],
  ['Do not generate manually or run automatically', undefined],
  ['Draw automatic doors and a manual typewriter', undefined],
])('reads %j as %s', (message, mode) => {
  expect(inferExplicitGenerationExecutionMode(message)).toBe(mode);
});
