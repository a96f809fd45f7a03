/*
 * Pins down which wordings settle how paid generation runs, in English and Chinese. One table
 * reads a single message, the other reads the words that began a task together with words added
 * later. The answer undefined means that the words settle nothing, which both tables keep apart
 * from a manual choice.
 */
import { expect, it } from 'vitest';
import {
  inferExplicitGenerationExecutionMode,
  inferLatestGenerationExecutionMode,
} from './generation-execution-policy.js';

// A plain ban on the automatic way ("do not", "never", 不要, 别) reads as manual, while softer
// refusals such as "turn off" or 停止 settle nothing. A wish to look or approve first also outweighs
// the word "automatically". Near misses stand side by side: 分别 contains 别 but forbids nothing, and
// "a boat after the storm" belongs to the picture and sets no condition.
it.each<[string, string | undefined]>([
  ['Generate three images', undefined],
  ['', undefined],
  [' 自动 ', 'automatic'],
  ['Manual', 'manual'],
  ['创建并自动生成', 'automatic'],
  ['创建后手动生成', 'manual'],
  ['Make a poster and run automatically', 'automatic'],
  ['请使用自动模式', 'automatic'],
  ['Three posters, please use the automatic mode', 'automatic'],
  ["Don't ask me, generate automatically", undefined],
  ['Why not generate automatically?', undefined],
  ['Generate automatically, but ask me first', undefined],
  ['Turn off automatic generation.', undefined],
  ['Disable automatic mode', undefined],
  ['Skip the automatic mode and draw', undefined],
  ['please dont generate automatically', undefined],
  ['Do NOT, under any circumstances, generate automatically', undefined],
  ['Use drafts instead of automatic mode', undefined],
  ['I am tired of automatic generation', undefined],
  ['Generate automatically after I approve the plan', undefined],
  ['Once I say go, generate automatically', undefined],
  ['Show me the plan and then generate automatically', undefined],
  ['Generate automatically, I will confirm each one', undefined],
  ['Generate automatically: a boat after the storm', 'automatic'],
  ['我确认后自动生成', undefined],
  ['给我看方案，然后自动生成', undefined],
  ['创建后自动生成', 'automatic'],
  ['不自动生成', undefined],
  ['先不自动生成', undefined],
  ['暂不自动生成', undefined],
  ['不希望自动生成', undefined],
  ['停止自动生成', undefined],
  ['拒绝自动生成', undefined],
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
  ['不要手动生成', undefined],
  ['Do not use manual mode', undefined],
  // A no to something else is no wish to spend money.
  ['Do not begin until I run it manually, in manual mode', 'manual'],
  ['Do not begin before I have looked at manual mode', undefined],
  ['手动生成或自动生成', undefined],
  ['Do not generate manually or run automatically', undefined],
  ['Draw automatic doors and a manual typewriter', undefined],
])('reads %j as %s', (message, mode) => {
  expect(inferExplicitGenerationExecutionMode(message)).toBe(mode);
});

// Added words that are empty or speak only of the picture leave the first choice standing, and a
// newly named mode replaces it. Asking to stop and see the prompts takes the choice back to
// undefined, without turning it into manual.
it.each<[string, string, string | undefined]>([
  ['Three posters, generate automatically', '', 'automatic'],
  ['Three posters, generate automatically', 'Make them red', 'automatic'],
  ['Three posters, generate automatically', 'Now use the manual mode', 'manual'],
  ['Three posters, generate automatically', 'Stop, I want to see the prompts', undefined],
  ['Three posters', 'Generate automatically', 'automatic'],
])('after %j a task goes on with %j as %s', (firstWords, addedWords, mode) => {
  expect(inferLatestGenerationExecutionMode(firstWords, addedWords)).toBe(mode);
});
