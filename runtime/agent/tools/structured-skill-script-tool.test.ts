/*
 * Runs the skill_script tool with the real StructuredSkillScriptService over a mocked runner, so
 * no package is installed and no script started. A call that needs consent stays pending until the
 * test answers its question, which is why such calls are started without await, then asked() is
 * awaited, then the answer given. The counts of runner calls show what was really carried out.
 */
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import type { StructuredSkillScriptResult } from '../../modules/skill-runtime/skill-script.js';
import type { StructuredSkillScriptRunner } from '../../modules/skill-runtime/structured-skill-script-runner.js';
import { StructuredSkillScriptService } from '../../modules/skill-runtime/structured-skill-script-service.js';
import { openAgentTools } from './agent-tools-fixture.js';
import { createStructuredSkillScriptTool } from './structured-skill-script-tool.js';

const dependencyHash = 'c'.repeat(64);
const result = { schema: 'ambrel.structured-skill-script-result.v1', skillName: 'posts', language: 'python' } as const;

function openScripts() {
  // inspectRun decides here which runs need consent: it hands the permissions back when /outside
  // is among the folders and otherwise returns undefined, as for a folder that is within reach
  // already.
  const runner = {
    inspectDependencies: vi.fn(async () => ({ dependencyHash, environment: '.venv' as const })),
    inspectRun: vi.fn<StructuredSkillScriptRunner['inspectRun']>(async ({ permissions }) =>
      permissions?.filesystem?.some(({ directory }) => directory === '/outside') ? permissions : undefined,
    ),
    installDependencies: vi.fn(
      async (): Promise<StructuredSkillScriptResult> => ({
        ...result,
        action: 'prepare',
        status: 'prepared',
        environment: '.venv',
        dependencyHash,
      }),
    ),
    run: vi.fn<StructuredSkillScriptRunner['run']>(async () => ({
      ...result,
      action: 'run',
      status: 'completed',
      output: 'hi',
    })),
  };
  const afterRun = vi.fn();
  const structuredSkillScripts = new StructuredSkillScriptService({
    runner: runner as Partial<StructuredSkillScriptRunner> as StructuredSkillScriptRunner,
    // The name "official" gives a skill that is not writable, which is what makes its prepare fail
    // below.
    resolveSkill: (_sessionId, name) => ({ name, root: join('/skills', name), writable: name !== 'official' }),
    resolveWorkspace: () => ({ root: temporaryFolder(), closedRoots: [] }),
    afterRun,
  });
  const tools = openAgentTools((context) => [createStructuredSkillScriptTool(context, structuredSkillScripts)], {
    structuredSkillScripts,
  });
  const use = (input: object, toolCallId?: string) =>
    tools.call('skill_script', { skillName: 'posts', language: 'python', ...input }, toolCallId);
  return { ...tools, runner, afterRun, use };
}

it('installs packages once the user has agreed to just these', async () => {
  const { use, asked, answer, runner } = openScripts();
  const prepared = use({ action: 'prepare' });
  expect(await asked()).toMatchObject({
    riskClass: 'R4',
    allowedDecisions: ['deny', 'allow_once'],
    notice: { kind: 'skillScript.prepare', dependencyDigest: 'cccccccccccc' },
  });
  answer('allow_once');
  expect(await prepared).toMatchObject({ status: 'prepared', dependencyHash });
  // The hash found before the question is the one the installation is held to, so the user's
  // consent covers that set of packages and no other.
  expect(runner.installDependencies).toHaveBeenCalledWith(
    expect.objectContaining({ expectedDependencyHash: dependencyHash }),
  );

  // Both calls fail without an answer from the user; if a question came first, these lines would
  // wait for it.
  await expect(use({ action: 'prepare', skillName: 'official' })).rejects.toThrow('Official or read-only Skills');
  await expect(use({ action: 'prepare', entry: 'x.py' })).rejects.toThrow('prepare does not accept entry');
});

it('runs a script once for each call, and asks only for what it could not reach anyway', async () => {
  const { use, question, asked, answer, runner, afterRun } = openScripts();
  const run = { action: 'run', entry: 'write.py' };
  const filesystem = [{ directory: '/inside', access: 'read' }];
  expect(await use({ ...run, permissions: { filesystem } }, 'once')).toMatchObject({ output: 'hi' });
  // The same call id again returns the first output without a second run, so the runner and
  // afterRun are each counted once. The undefined means that no question was raised.
  expect(await use({ ...run, permissions: { filesystem } }, 'once')).toMatchObject({ output: 'hi' });
  expect([runner.run.mock.calls.length, afterRun.mock.calls.length, question()]).toEqual([1, 1, undefined]);
  // The call gave neither a time limit nor arguments, so these are the defaults that were filled
  // in.
  expect(runner.run.mock.lastCall?.[0]).toMatchObject({ timeoutMs: 30_000, arguments: [] });

  const outside = { filesystem: [{ directory: '/outside', access: 'read_write' }] };
  const elevated = use({ ...run, permissions: outside });
  expect(await asked()).toMatchObject({ notice: { kind: 'skillScript.access', localNetwork: false, ...outside } });
  answer('allow_once');
  await elevated;
  expect(runner.run.mock.lastCall?.[0]).toMatchObject({ permissions: outside });

  // The same folder was allowed a moment ago, yet the question comes again, because allow_once
  // covers a single call.
  const refused = use({ ...run, permissions: outside });
  await asked();
  answer('deny');
  await expect(refused).rejects.toThrow();
  // The two runs are the one with the id "once" and the one that was allowed; the denied call adds
  // none.
  expect(runner.run).toHaveBeenCalledTimes(2);
});
