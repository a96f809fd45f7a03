/*
 * Gives the model one tool that installs the packages of a skill or runs one of its scripts. A
 * call is first bound to what the host finds, the hash of the packages or the permissions that
 * remain after a preview, and the question for the user is derived from that bound input. Without
 * a question the call is executed at once, otherwise through an approval. Binding has to come
 * first, because the same input object is put to the user and then executed.
 */
import { type Static, Type } from '@sinclair/typebox';
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import type {
  StructuredSkillScriptInput,
  StructuredSkillScriptService,
} from '../../modules/skill-runtime/structured-skill-script-service.js';
import { showOutput } from '../../project-tools/show-output.js';
import {
  longestSkillName,
  normalizeStructuredSkillScriptInput,
  STRUCTURED_SKILL_SCRIPT_AGENT_TOOL_NAME,
  STRUCTURED_SKILL_SCRIPT_CAPABILITY,
  skillNamePattern,
} from '../../tool-adapters/structured-skill-script-adapter.js';
import type { ApprovalRequestInput } from '../approvals/pi-approval-service.js';
import { runApproved } from './approved-call.js';
import { closedObject, defineTool, listOf, oneOf, textOf } from './define-tool.js';
import type { PiRunContext } from './pi-run-context.js';
import { executePiHostCapability } from './vevavi-tool-steps.js';

/**
 * Both actions share one flat object, so the schema leaves entry and the other fields of a run
 * optional. That prepare takes none of them is enforced in bindInput.
 */
const parameters = closedObject({
  action: oneOf(['prepare', 'run']),
  skillName: Type.String({ minLength: 1, maxLength: longestSkillName, pattern: skillNamePattern }),
  language: oneOf(['javascript', 'python']),
  entry: Type.Optional(textOf(1, 512)),
  arguments: Type.Optional(listOf(Type.String({ maxLength: 2_048 }), 0, 32)),
  timeoutMs: Type.Optional(Type.Integer({ minimum: 1_000, maximum: 120_000 })),
  permissions: Type.Optional(
    closedObject({
      localNetwork: Type.Optional(Type.Boolean()),
      filesystem: Type.Optional(
        listOf(closedObject({ directory: textOf(1, 1_024), access: oneOf(['read', 'read_write']) }), 0, 8),
      ),
    }),
  ),
});

const description =
  "Prepare or run scripts from the currently loaded Skill with Ambrel-bundled Node/Python. prepare applies only to writable Custom/Project Skills and installs from package-lock.json or a hash-pinned requirements.txt into that Skill's own node_modules/.venv after Host approval. run uses a Skill-root-relative entry and can access the public internet, App temporary container, and current Project/Session workspace by default. Request once-only access to local/private networks or extra directories through permissions. Never pass an executable, Shell command, or environment variable.";
/**
 * Begins with a space because it is appended directly to the description.
 */
const descriptionOnWindows =
  ' On this machine scripts work in the workspace of the Session and write only there; Project files they can read, by absolute paths.';

type Parameters = Static<typeof parameters>;
/**
 * The part of an approval request that depends on the input; execute adds the rest, which is the
 * same for both questions.
 */
type Question = Pick<ApprovalRequestInput, 'title' | 'summary' | 'notice'>;

/** Scripts of skills, with the Node.js and Python of the application. The user is asked before anything is installed. */
export function createStructuredSkillScriptTool(
  context: PiRunContext,
  scripts: StructuredSkillScriptService,
): AgentTool {
  const { approvalRuntime, runId: agentRunId, sessionId, hostRuntimes } = context;
  const modelToolName = STRUCTURED_SKILL_SCRIPT_AGENT_TOOL_NAME;
  return defineTool({
    name: modelToolName,
    label: 'Run Skill Script',
    description: hostRuntimes.platform === 'win32' ? description + descriptionOnWindows : description,
    promptSnippet: 'Prepare or run a discovered Skill script with bundled Node/Python',
    executionMode: 'sequential',
    parameters,
    async execute(toolCallId, given, signal = context.signal, onUpdate) {
      const input = await bindInput(scripts, sessionId, given);
      const question = questionFor(input);
      // Used with and without approval, so both ways execute the identical bound input.
      const execute = () =>
        executePiHostCapability(context, { toolCallId, modelToolName, input, signal, onOutput: showOutput(onUpdate) });
      // A prepare yields a question each time, a run just when permissions are left after binding.
      if (!question) return execute();
      // Only deny and allow_once are offered, so consent cannot carry over to a later call.
      const approval = await approvalRuntime.request({
        agentRunId,
        sessionId,
        toolCallId,
        modelToolName,
        input,
        signal,
        capability: STRUCTURED_SKILL_SCRIPT_CAPABILITY,
        executionOwner: 'durable_task',
        ...question,
        riskClass: 'R4',
        allowedDecisions: ['deny', 'allow_once'],
      });
      return runApproved(context, approval, {
        run: execute,
        kept: ({ details }) => details,
        failure: 'Local Skill dependency preparation failed',
      });
    },
  });
}

/** Adds what the user agrees to: the hash of the packages, or the real paths of the folders. */
async function bindInput(
  scripts: StructuredSkillScriptService,
  sessionId: string,
  given: Parameters,
): Promise<StructuredSkillScriptInput> {
  // Taking permissions out by name leaves in script exactly the fields that belong to a run:
  // entry, arguments and timeoutMs, as far as they were given.
  const { action, skillName, language, permissions: wanted, ...script } = given;
  if (action === 'prepare') {
    // Presence counts, not content: an empty arguments list is still one key, and an empty
    // permissions object is truthy, so both are refused.
    if (wanted || Object.keys(script).length > 0) {
      throw new Error('skill_script prepare does not accept entry, arguments, timeoutMs, or permissions');
    }
    // The hash comes from the service; the schema has no field through which the model could
    // supply one.
    const { dependencyHash } = await scripts.previewPreparation(sessionId, skillName, language);
    return normalizeStructuredSkillScriptInput({ action, skillName, language, dependencyHash });
  }
  const input = normalizeStructuredSkillScriptInput(given);
  // The check for prepare tells TypeScript which variant this is, as that action has returned
  // above. A run that wants no permissions needs no preview.
  if (input.action === 'prepare' || !input.permissions) return input;
  // The wanted permissions are removed so that they cannot slip through beside the previewed ones.
  const { permissions: _wanted, ...run } = input;
  const permissions = await scripts.previewRun(sessionId, input);
  // If the preview returns nothing, the field is absent altogether, and questionFor then returns
  // undefined and the script runs without a question.
  return permissions ? { ...run, permissions } : run;
}

function questionFor(input: StructuredSkillScriptInput): Question | undefined {
  const { skillName, language } = input;
  if (input.action === 'prepare') {
    // Twelve characters are for reading and comparing; the full hash stays in the input that is
    // approved and executed.
    const dependencyDigest = input.dependencyHash.slice(0, 12);
    const runtime = language === 'javascript' ? 'Node/npm' : 'Python/pip';
    return {
      title: `Install local dependencies for ${skillName}?`,
      summary: `The app-bundled ${runtime} runtime will connect to the official package registry and write only to this Skill's local dependency directory. It installs pinned versions, does not run npm lifecycle scripts, and does not accept a custom registry. Dependency digest: ${dependencyDigest}…`,
      notice: { kind: 'skillScript.prepare', skillName, language, dependencyDigest },
    };
  }
  if (!input.permissions) return undefined;
  const { localNetwork = false, filesystem = [] } = input.permissions;
  // Each sentence ends with a space because the parts are joined without a separator. Read_write
  // access to /outside gives "Read and write directory: /outside. ".
  const folders = filesystem.map(
    ({ directory, access }) => `${access === 'read_write' ? 'Read and write' : 'Read'} directory: ${directory}. `,
  );
  // Permissions that name neither network nor folders would still lead to this question, with the
  // closing sentence alone as its summary.
  return {
    title: `Allow ${skillName} to access additional local resources?`,
    summary: [
      localNetwork ? 'Allow local, LAN, or other private-network access for this run. ' : '',
      ...folders,
      'The grant applies only to this script run. Public-network access, the app temporary container, and the current Project workspace do not require an additional grant.',
    ].join(''),
    notice: { kind: 'skillScript.access', skillName, localNetwork, filesystem },
  };
}
