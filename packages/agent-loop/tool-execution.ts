import { Ajv, type ErrorObject, type ValidateFunction } from 'ajv';
import type { AgentSessionEvent } from './agent-session.js';
import {
  type AgentTool,
  type AgentToolContext,
  type AgentToolResult,
  stoppedCode,
  ToolNotStartedError,
  textResult,
} from './agent-tool.js';
import { messageText, type ToolCallContent, type ToolResultMessage } from './messages.js';
import { settleWithin } from './settle-within.js';

export interface ToolRun {
  tools: readonly AgentTool[];
  context: AgentToolContext;
  /** Asks the tools to stop. */
  signal: AbortSignal;
  /** Fires when nobody waits for them any longer. */
  abandoned: AbortSignal;
  /** Whether the user has stopped the agent, so that nobody will find out later what came of a stopped call. */
  isStoppedForGood(): boolean;
  /** Writes a result to the transcript. */
  record(result: ToolResultMessage): void;
  emit(event: AgentSessionEvent): void;
}

/** Runs the calls of one turn in their order, and those side by side between which no tool asks to run alone. */
export async function executeToolCalls(calls: readonly ToolCallContent[], run: ToolRun): Promise<void> {
  const toolFor = (call: ToolCallContent) => run.tools.find((tool) => tool.name === call.name);
  const runsAlone = (call: ToolCallContent | undefined) => call && toolFor(call)?.executionMode === 'sequential';
  let next = 0;
  while (next < calls.length && !run.signal.aborted) {
    const first = next;
    next += 1;
    while (next < calls.length && !runsAlone(calls[first]) && !runsAlone(calls[next])) next += 1;
    await Promise.all(calls.slice(first, next).map((call) => executeToolCall(call, toolFor(call), run)));
  }
  if (next < calls.length && run.isStoppedForGood()) {
    for (const call of calls.slice(next)) recordResult(call, { result: stoppedResult(), isError: true }, run);
  }
}

async function executeToolCall(call: ToolCallContent, tool: AgentTool | undefined, run: ToolRun): Promise<void> {
  const named = { toolCallId: call.id, toolName: call.name };
  run.emit({ type: 'tool_execution_start', ...named, args: call.arguments });
  const outcome = await outcomeOf(call, tool, run);
  // A tool that failed because it was stopped has no result yet: an approval may still be given after a restart, an effect
  // may turn out to be done. The transcript keeps the place free for what is found then.
  const isOpen = outcome.isError && run.signal.aborted && !run.isStoppedForGood();
  // The news are for the model: whoever shows the result to the user gets that alone.
  if (!isOpen) recordResult(call, withNews(outcome, tool?.news?.()), run);
  run.emit({ type: 'tool_execution_end', ...named, ...outcome });
}

interface ToolOutcome {
  result: AgentToolResult;
  isError: boolean;
}

function withNews({ result, isError }: ToolOutcome, text: string | undefined): ToolOutcome {
  if (text === undefined) return { result, isError };
  return { result: { ...result, content: [...result.content, { type: 'text', text }] }, isError };
}

function recordResult({ id, name }: ToolCallContent, { result, isError }: ToolOutcome, run: ToolRun): void {
  run.record({ role: 'toolResult', toolCallId: id, toolName: name, ...result, isError, timestamp: Date.now() });
}

/**
 * What the model reads of a call that the user has stopped; `output` is what the tool had told by then. It stands in the
 * details alone for whoever shows it to the user, to whom the rest says nothing new.
 */
function stoppedResult(begun?: { output: string }): AgentToolResult {
  const text = begun
    ? 'The user stopped this while it ran. It may have taken effect in part: check before you repeat it.'
    : 'The user stopped this before it ran.';
  const output = begun?.output ?? '';
  return {
    ...textResult(output ? `${text}\n\nIts output so far:\n${output}` : text),
    details: { code: stoppedCode, output },
  };
}

/** The model reads the message. Whoever shows or classifies the failure goes by its code, if it has one. */
function failureResult(error: unknown): AgentToolResult {
  if (!(error instanceof Error)) return textResult(String(error));
  const { code, details } = error as { code?: unknown; details?: unknown };
  const result = textResult(error.message || error.name);
  return typeof code === 'string'
    ? { ...result, details: { code, ...(details !== undefined && { details }) } }
    : result;
}

async function outcomeOf(call: ToolCallContent, tool: AgentTool | undefined, run: ToolRun): Promise<ToolOutcome> {
  let running = true;
  let output = '';
  const onUpdate = (partialResult: AgentToolResult) => {
    if (!running) return;
    output = messageText(partialResult);
    const named = { toolCallId: call.id, toolName: call.name };
    run.emit({ type: 'tool_execution_update', ...named, args: call.arguments, partialResult });
  };
  try {
    if (!tool) throw new Error(`There is no tool named ${call.name} now`);
    checkToolArguments(tool, call);
    // The tool gets a copy: the call stays in the conversation as the model made it.
    const execution = tool.execute(call.id, structuredClone(call.arguments), run.signal, onUpdate, run.context);
    const { content, details } = await settleWithin(execution, { signal: run.abandoned });
    if (!Array.isArray(content)) throw new Error(`The tool ${call.name} gave no content`);
    return { result: details === undefined ? { content } : { content, details }, isError: false };
  } catch (error) {
    if (!run.signal.aborted || !run.isStoppedForGood()) return { result: failureResult(error), isError: true };
    const begun = error instanceof ToolNotStartedError ? undefined : { output };
    return { result: stoppedResult(begun), isError: true };
  } finally {
    running = false;
  }
}

// Tool schemas come from many hands: unknown keywords and formats are notes to the model, not faults.
const schemas = new Ajv({ strict: false, allErrors: true, validateFormats: false });
const checks = new WeakMap<object, ValidateFunction>();

/** Throws what the model must mend in its call. */
function checkToolArguments(tool: AgentTool, call: ToolCallContent): void {
  if (call.malformedArguments !== undefined) {
    throw new Error(
      `The arguments of ${call.name} are no JSON object. If they were cut off at the output limit, send less at once.`,
    );
  }
  const check = checkFor(tool.parameters);
  if (check(call.arguments)) return;
  const faults = check.errors?.map(
    (error) => `- ${error.instancePath || 'arguments'} ${error.message}${particulars(error)}`,
  );
  throw new Error(`Invalid arguments for ${call.name}:\n${faults?.join('\n')}`);
}

/** What the library's message leaves out: the property that is too much, or the values that would do. */
function particulars({ params }: ErrorObject): string {
  if ('additionalProperty' in params) return ` (${params.additionalProperty})`;
  const allowed: unknown[] = 'allowedValue' in params ? [params.allowedValue] : (params.allowedValues ?? []);
  return allowed.length > 0 ? ` (${allowed.map((value) => JSON.stringify(value)).join(', ')})` : '';
}

function checkFor(schema: object): ValidateFunction {
  const known = checks.get(schema);
  if (known) return known;
  const check = schemas.compile(schema);
  // Every session brings tools of its own; the library would keep their schemas for ever.
  schemas.removeSchema(schema);
  checks.set(schema, check);
  return check;
}
