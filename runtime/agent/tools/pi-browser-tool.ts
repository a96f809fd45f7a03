/*
 * Puts an approval between the model and the browser: actions that `isInteraction` picks out wait
 * for the user, the others go straight to the plain tool. An interaction first remembers the page,
 * then builds one normalized input that serves both the question and the execution. After approval
 * the origin is compared with the remembered one, and the call runs through the capability runtime
 * with that page attached under a durable task id. Risk class and session grant follow from the
 * action, how its target is addressed and the key.
 */
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import type { ApprovalDecision, ApprovalNotice } from '../../../shared/contracts/agent-execution.js';
import type { BrowserActionInput } from '../../browser/browser-actions.js';
import type {
  BrowserActionResult,
  BrowserAutomationSession,
  RememberedPage,
} from '../../browser/browser-automation.js';
import { enforceSnapshotTextBudget } from '../../browser/browser-page-snapshot.js';
import type { ElementReading } from '../../browser/page-reader.js';
import { grantLabel } from '../../modules/agent-execution/domain/grant-label.js';
import {
  BROWSER_INTERACTION_AGENT_TOOL_NAME,
  BROWSER_INTERACTION_CAPABILITY,
  type BrowserInteractionInput,
  browserInteractionDurableTaskId,
  isInteraction,
  normalizeBrowserInteractionInput,
  normalizeBrowserInteractionOutput,
} from '../../tool-adapters/browser-interaction-adapter.js';
import type { ApprovalRequestInput } from '../approvals/approval-runtime.js';
import { runApproved } from './approved-call.js';
import { createBrowserAutomationTool, formatBrowserToolResult } from './browser-tool.js';
import type { PiRunContext } from './pi-run-context.js';

type BrowserNotice = Extract<ApprovalNotice, { kind: 'browser.interaction' }>;

/** The agent's browser. It reads freely; what it does on a page the user allows, for that page as it was then. */
export function createPiBrowserTool(
  context: PiRunContext,
  browser: BrowserAutomationSession,
  modelSupportsImages = false,
): AgentTool {
  // The spread below takes over everything from this tool but `execute`, which is still called for
  // actions that need no approval.
  const tool = createBrowserAutomationTool(browser, modelSupportsImages);
  return {
    ...tool,
    async execute(toolCallId, args, signal, ...rest) {
      const { action, target, value, values, key, timeoutMs } = args as BrowserActionInput;
      if (!isInteraction(action)) return tool.execute(toolCallId, args, signal, ...rest);
      // This comes before the question because the origin and the element that the user reads
      // there are taken from it.
      const page = await browser.rememberPage({ target }, signal);
      // A filled `values` wins over `value`, and an empty list counts as none: `[]` with `value`
      // "b" gives `["b"]`.
      const chosen = values?.length ? values : value ? [value] : undefined;
      // The same object goes into the question and into the task, so what runs is what was asked.
      const input = normalizeBrowserInteractionInput({
        origin: page.origin,
        action,
        ...(target && { target }),
        // What the action does not use would stand in the question as if it did.
        ...(action === 'fill' && value !== undefined && { value }),
        ...(action === 'select' && chosen && { values: chosen }),
        ...(action === 'press' && key && { key }),
        ...(timeoutMs !== undefined && { timeoutMs }),
      });
      const question = interactionQuestion(context, { toolCallId, input, element: page.element });
      const approval = await context.approvalRuntime.request(question);
      return runApproved(context, approval, {
        run: async () => {
          // The answer can take a while, and the page can move on meanwhile. The check stands
          // inside `run`, so it happens after the answer and not before.
          if (page.currentOrigin() !== page.origin) {
            throw new Error('The Browser page changed during approval, so the authorization is no longer valid');
          }
          const output = await interact({ context, toolCallId, page, input, signal });
          return formatBrowserToolResult(output, modelSupportsImages);
        },
        // Passes on `content` alone, without the other members of the tool result.
        kept: ({ content }) => ({ content }),
        failure: 'Browser interaction failed',
      });
    },
  };
}

/**
 * Runs an interaction that is already approved. It asks nothing itself, so it has to be called
 * from within `runApproved`.
 */
async function interact(call: {
  context: PiRunContext;
  toolCallId: string;
  page: RememberedPage;
  input: BrowserInteractionInput;
  signal: AbortSignal | undefined;
}): Promise<BrowserActionResult> {
  const { context, toolCallId, page: browser, input, signal } = call;
  const { runId: agentRunId, sessionId, browserInteractions, capabilityRuntime } = context;
  const durableTaskId = browserInteractionDurableTaskId(agentRunId, toolCallId);
  // The input is plain data without the live page. So the page is attached under the task id
  // before the task starts.
  const release = browserInteractions.attach({ durableTaskId, sessionId, browser });
  try {
    const output = await capabilityRuntime.executeModelTool({
      agentRunId,
      toolCallId,
      sessionId,
      modelToolName: BROWSER_INTERACTION_AGENT_TOOL_NAME,
      input,
      ...(signal && { signal }),
    });
    const result = normalizeBrowserInteractionOutput(output) as unknown as BrowserActionResult;
    // The journal sorts members by name. The model is to read first what says the most.
    const { action, status, page } = result;
    // The order of this literal is the order the model reads. Members other than these three are
    // dropped, and the snapshot is cut to its text budget.
    return { action, status, ...(page && { page: enforceSnapshotTextBudget(page) }) };
  } finally {
    // Runs after a failure or an abort too, so that the attachment does not outlive the call.
    release();
  }
}

/**
 * `grant` decides three members together: the extra decision, the notice and the stored key. A
 * fill on origin O offers `allow_session` with the key `origin:O:form-input`; a click on a button
 * offers deny and allow once.
 */
function interactionQuestion(
  { runId, sessionId, signal }: PiRunContext,
  { toolCallId, input, element }: { toolCallId: string; input: BrowserInteractionInput; element: ElementReading },
): ApprovalRequestInput {
  const { origin, action, key } = input;
  const { riskClass, grant } = browserInteractionPolicy(input);
  const allowedDecisions: ApprovalDecision[] = ['deny', 'allow_once'];
  return {
    agentRunId: runId,
    sessionId,
    toolCallId,
    modelToolName: BROWSER_INTERACTION_AGENT_TOOL_NAME,
    capability: BROWSER_INTERACTION_CAPABILITY,
    executionOwner: 'durable_task',
    input,
    title: 'Perform this action on the current web page?',
    summary: `On ${origin}, ${interactionSummary(input, element)}.`,
    riskClass,
    allowedDecisions: grant ? [...allowedDecisions, 'allow_session'] : allowedDecisions,
    notice: {
      kind: 'browser.interaction',
      origin,
      action,
      role: element.role,
      ...(element.name && { target: element.name }),
      ...(key && { key }),
      ...(grant && { sessionGrant: grant.kind }),
    },
    ...(grant && { sessionGrant: { key: `origin:${origin}:${grant.scope}`, label: grant.label } }),
    ...(signal && { signal }),
  };
}

/**
 * `kind` goes into the notice, `scope` into the key that is stored, `label` is the text for the
 * user.
 */
interface SessionGrant {
  kind: NonNullable<BrowserNotice['sessionGrant']>;
  /** Stored with the grant. */
  scope: string;
  label: string;
}

/** Presses the button that has the focus, or sends the form. Also together with others, such as `Control+Enter`. */
const activatingKey = /(?:^|\+)(?:Enter|NumpadEnter|Space|\s)$/i;

/** What may send or buy something is allowed once only. */
function browserInteractionPolicy({ origin, action, target, key = '' }: BrowserInteractionInput): {
  riskClass: ApprovalRequestInput['riskClass'];
  grant?: SessionGrant;
} {
  const grant = (kind: SessionGrant['kind'], scope: string, subject: string): SessionGrant => ({
    kind,
    scope,
    label: grantLabel(`Allow ${subject} ${kind === 'linkNavigation' ? 'from' : 'on'} ${origin} in this conversation`),
  });
  // Both actions share one scope, so a session grant given for a fill also covers a select on the
  // same origin.
  if (action === 'fill' || action === 'select') {
    return { riskClass: 'R3', grant: grant('formInput', 'form-input', 'form input') };
  }
  // Counts as a link only when the target is addressed by that role. The same link found in
  // another way falls through to R4.
  if (action === 'click' && target?.by === 'role' && target.value.toLowerCase() === 'link') {
    return { riskClass: 'R2', grant: grant('linkNavigation', 'link-navigation', 'links') };
  }
  // "Tab" gets R3 with a grant. "Enter" and "Control+Enter" match the pattern and fall through to
  // R4.
  if (action === 'press' && !activatingKey.test(key)) {
    return { riskClass: 'R3', grant: grant('keyboardInput', 'keyboard-input', 'keyboard input') };
  }
  // Without a grant there is no `allow_session`, so the answer holds for this one call.
  return { riskClass: 'R4' };
}

/** Names what can be read on the page. How the agent has found it says nothing: `#b` can be any button. */
function interactionSummary({ action, key }: BrowserInteractionInput, { role, name }: ElementReading): string {
  // The words complete "On O, …": click the button “Send”, or click a button without a name.
  const element = name ? `the ${role} “${name}”` : `a ${role} without a name`;
  switch (action) {
    case 'click':
      return `click ${element}`;
    case 'fill':
      return `fill ${element}`;
    case 'select':
      return `change the selection in ${element}`;
    case 'press':
      // An element without a name is left out here: "press Tab" instead of "press Tab on a textbox
      // without a name".
      return `press ${key}${name ? ` on ${element}` : ''}`;
  }
}
