/*
 * Checks the input rules, the plans, the policy and the output cleaning of structured skill
 * scripts. Plans are made from normalized input and then judged by the real policy, so adapter and
 * policy are tested against each other.
 */
import { expect, it } from 'vitest';
import {
  createStructuredSkillScriptAdapter,
  normalizeStructuredSkillScriptInput,
  StructuredSkillScriptPolicy,
} from './structured-skill-script-adapter.js';
import {
  normalizeStructuredSkillScriptOutput,
  structuredSkillScriptToolDefinition,
} from './structured-skill-script-contract.js';

const prepare = { action: 'prepare', skillName: 'posts', language: 'python', dependencyHash: 'a'.repeat(64) };
/**
 * The two dots in `a..b.py` are part of a name and no parent folder, so this entry has to pass.
 */
const run = { action: 'run', skillName: 'posts', language: 'python', entry: 'dir/a..b.py' };
const folder = (directory: string) => ({ directory, access: 'read' });

// The first item of a row is both the test's title and a part of the expected message. In the "too
// large" row each argument is short enough, but 32 × 512 bytes and 31 separators make 16415, above
// the limit of 16384.
it.each<[string, object]>([
  ['undeclared fields', { ...prepare, entry: 'x.py' }],
  ['undeclared fields', { ...run, dependencyHash: prepare.dependencyHash }],
  ['missing the Host-bound dependencyHash', { ...prepare, dependencyHash: 'A' }],
  ...['../x.py', 'a/../b.js', '/abs.js', 'C:\\x.py', 'C:/x.py', 'a\\..\\b.py'].map((entry): [string, object] => [
    'relative path inside the Skill root',
    { ...run, entry },
  ]),
  ['too large', { ...run, arguments: Array(32).fill('x'.repeat(512)) }],
  ['between 1000 and 120000', { ...run, timeoutMs: 999 }],
  ['absolute directory', { ...run, permissions: { filesystem: [folder('relative')] } }],
  ['at most 8', { ...run, permissions: { filesystem: Array(9).fill(folder('/x')) } }],
  ['skillName is invalid', { ...run, skillName: '../posts' }],
  ['skillName is invalid', { ...run, skillName: 'posts\nand more' }],
])('refuses a call: %s', (message, input) => {
  expect(() => normalizeStructuredSkillScriptInput(input)).toThrow(message);
});

it('plans a question for what needs one, and its policy allows nothing else', () => {
  const adapter = createStructuredSkillScriptAdapter();
  const policy = new StructuredSkillScriptPolicy(adapter);
  const plan = (input: object) => {
    const identity = { sessionId: 'session', capability: 'skill.script.execute', specVersion: 1 };
    return adapter.plan({ ...identity, input: normalizeStructuredSkillScriptInput(input) } as never);
  };
  const judge = (manifest: ReturnType<typeof plan>) =>
    policy.evaluate({ spec: structuredSkillScriptToolDefinition.spec, adapter, manifest }).decision;
  // Permissions that ask for nothing are dropped by the normalizer, which leaves the execution and
  // workspace keys and no gate.
  const plain = plan({ ...run, permissions: { localNetwork: false, filesystem: [] } });
  // Five keys come from this: execution, workspace, local network and one for each folder. The
  // Windows path counts as absolute on every platform.
  const elevated = plan({ ...run, permissions: { localNetwork: true, filesystem: [folder('/x'), folder('C:\\y')] } });
  expect([plain.resourceKeys.length, plain.requiredGates, plain.recovery]).toEqual([2, [], 'manual']);
  expect([elevated.resourceKeys.length, elevated.requiredGates]).toEqual([5, ['user.approval']]);
  expect(plan(prepare)).toMatchObject({ requiredGates: ['user.approval'], recovery: 'replay' });
  expect([plain, elevated, plan(prepare)].map(judge)).toEqual(['allow', 'allow', 'allow']);
  // Each forgery changes one thing in an allowed plan: the approval is taken away, a foreign key
  // is added, or a run is marked for replay.
  const forged = [
    { ...elevated, requiredGates: [] },
    { ...plain, resourceKeys: [...plain.resourceKeys, 'project:all'] },
    { ...plain, recovery: 'replay' as const },
  ];
  expect(forged.map(judge)).toEqual(['deny', 'deny', 'deny']);
});

it('keeps no places of this machine with what a script has said', () => {
  const result = { schema: 'ambrel.structured-skill-script-result.v1', skillName: 'posts', language: 'python' };
  const output = 'Failed to find real location of /home/lin/python\nDone';
  const completed = { ...result, action: 'run', status: 'completed', output };
  expect(normalizeStructuredSkillScriptOutput(completed)).toMatchObject({ output: 'Done' });
  // A preparation must have the status `prepared` and carry no output, so the same result is
  // refused under the other action.
  expect(() => normalizeStructuredSkillScriptOutput({ ...completed, action: 'prepare' })).toThrow('output is invalid');
});
