/*
 * Lets the agent lay a plan of steps before the user and wait for their answer. The schemas nest,
 * with fields inside steps inside one request, and their limits bound what a model can send. A
 * call goes through a fixed order: the arguments are completed, then checked, then passed to the
 * approval runtime, and the answer from there becomes the result of the tool. No step of the plan
 * is executed here; the model only learns what was submitted.
 */
import { Type } from '@sinclair/typebox';
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import { completeGenerationInteractionRequest } from '../../../shared/generation/generation-interaction-fields.js';
import { runApproved } from './approved-call.js';
import { closedObject, defineTool, listOf, oneOf, textOf } from './define-tool.js';
import { checkInteractionRequest } from './interaction-request-checks.js';
import { jsonResult } from './json-result.js';
import type { PiRunContext } from './pi-run-context.js';

/**
 * Each property is checked by itself. How value, options, min and max must fit the chosen type is
 * not expressed in this schema, so a reader of a field cannot conclude from type alone which kind
 * of value it holds.
 */
const field = closedObject({
  id: textOf(1, 120),
  type: oneOf(
    ['select', 'segmented', 'toggle', 'number', 'text'],
    'The user chooses among the options of select and segmented; toggle, number and text only show their value. Put an open question into the title: the user answers it in the conversation.',
  ),
  label: textOf(1, 240),
  value: Type.Union([textOf(0, 4_000), Type.Number(), Type.Boolean()]),
  description: Type.Optional(textOf(0, 1_000)),
  options: Type.Optional(listOf(closedObject({ value: textOf(1, 240), label: textOf(1, 240) }), 0, 40)),
  min: Type.Optional(Type.Number()),
  max: Type.Optional(Type.Number()),
  step: Type.Optional(Type.Number({ exclusiveMinimum: 0 })),
});

/**
 * Only id and title are required. The order of references carries meaning, because it is the order
 * of the generation inputs, so nothing may sort them on the way.
 */
const step = closedObject({
  id: textOf(1, 120),
  title: textOf(1, 240),
  description: Type.Optional(textOf(0, 2_000)),
  prompt: Type.Optional(textOf(1, 12_000)),
  references: Type.Optional(
    listOf(
      closedObject({ nodeId: textOf(1, 180), label: textOf(1, 80) }),
      0,
      40,
      'Existing Vevavi input Node IDs in exact generation input order, each with a short user-facing role label. Take them from the references of the user or the Vevavi context; never guess them from file names.',
    ),
  ),
  tool: Type.Optional(textOf(0, 240)),
  cost: Type.Optional(oneOf(['free', 'paid', 'unknown'])),
  dependsOnStepIds: Type.Optional(listOf(textOf(1, 120), 0, 40)),
  fields: Type.Optional(listOf(field, 0, 16)),
});

/**
 * A request needs at least one step. With 40 steps of 16 fields each, a form can reach 640 fields.
 */
const parameters = closedObject({
  title: textOf(1, 240),
  description: Type.Optional(textOf(0, 2_000)),
  steps: listOf(step, 1, 40),
  confirmLabel: Type.Optional(textOf(0, 80)),
  cancelLabel: Type.Optional(textOf(0, 80)),
});

const description = [
  'Present a reviewed, editable workflow and let the user choose manual or automatic execution before every new image or video generation task or other complex, potentially costly work.',
  'Research the complete route first with the real Tools and supported model options; invent no unsupported choices and no numeric cost estimates.',
  'Include every known downstream step in the same end-to-end review; never submit only the first phase while promising to plan the rest later.',
  'The Tool waits for a form action or a conversation reply, then returns the submitted field values and the optional message.',
  'The choice holds for the current task only; never reuse one from earlier history.',
  'Use a concise task name as title, without mode instructions, and omit a description that adds no unique constraint or decision: repeat neither reference chips, prompts, model parameters, explanations of the mode buttons nor earlier failed attempts.',
  'For generation with existing image inputs, list references in exact Image 1, Image 2 order with existing Vevavi Node IDs and short role labels, keep the image numbers of the prompt consistent with them, and create the Draft with interactionStepId so that the Host uses the confirmed input order.',
].join(' ');

/** Puts a plan in front of the user as a form, and waits until they submit it or answer in words. */
export function createUserInteractionTool(context: PiRunContext): AgentTool {
  const { approvalRuntime, runId: agentRunId, sessionId } = context;
  return defineTool({
    name: 'request_user_interaction',
    label: 'Request User Interaction',
    description,
    promptSnippet:
      'For each generation task, research first and request the current task execution mode before execution',
    parameters,
    async execute(toolCallId, args, signal) {
      // Completion comes first, so that the check and the approval request both work on the same
      // completed input and not on the raw arguments.
      const input = completeGenerationInteractionRequest(args);
      // The return value is not used, so this can stop the call only by throwing, and it does so
      // before an approval is requested.
      checkInteractionRequest(input);
      // The wait happens here, and the signal goes along with the request. An empty description is
      // valid in the schema, which is why the summary falls back with || and not with ??.
      const approval = await approvalRuntime.request({
        agentRunId,
        sessionId,
        toolCallId,
        input,
        signal,
        modelToolName: 'request_user_interaction',
        capability: 'agent.request_user_interaction',
        executionOwner: 'tool_loop',
        title: input.title,
        summary: input.description || 'Review the workflow and confirm or reply in the conversation.',
        riskClass: 'R0',
        allowedDecisions: ['deny', 'allow_once'],
        ignoreSessionApprovalMode: true,
      });
      // An approval without an interaction response counts as a form sent with no values: the
      // result is then status 'submitted', source 'form' and values {}.
      const response = approval.interactionResponse ?? { source: 'form', values: {} };
      return runApproved(context, approval, { run: () => jsonResult({ status: 'submitted', ...response }) });
    },
  });
}
