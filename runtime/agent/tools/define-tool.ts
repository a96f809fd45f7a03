/*
 * Lets a tool be written against the argument types that its own parameter schema implies, and
 * then passes as a plain AgentTool. The small builders below make the schemas, and from these both
 * the check at run time and the types of `execute` follow.
 */
import { type Static, type TObject, type TProperties, type TSchema, Type } from '@sinclair/typebox';
import type { AgentTool, AgentToolContext, AgentToolResult } from '../../../packages/agent-loop/index.js';
import type { AgentToolName } from '../../../shared/agents/agent-tools.js';
import type { ToolUpdate } from '../../project-tools/show-output.js';

export interface ToolDefinition<Parameters extends TObject> extends Omit<AgentTool, 'name' | 'parameters' | 'execute'> {
  name: AgentToolName;
  parameters: Parameters;
  execute(
    toolCallId: string,
    args: Static<Parameters>,
    signal?: AbortSignal,
    onUpdate?: ToolUpdate,
    context?: AgentToolContext,
  ): AgentToolResult | Promise<AgentToolResult>;
}

/** The loop has checked the arguments against the schema, so `execute` gets them in its types. */
export function defineTool<Parameters extends TObject>(tool: ToolDefinition<Parameters>): AgentTool {
  return {
    ...tool,
    // The plain AgentTool does not know the schema's type, hence the cast. Being async, the
    // wrapper also turns a synchronous throw or a plain return value into a promise.
    execute: async (toolCallId, args, ...run) => tool.execute(toolCallId, args as never, ...run),
  };
}

/** No other members: a misspelt one must come back to the model, not get lost. */
export const closedObject = <Members extends TProperties>(members: Members) =>
  Type.Object(members, { additionalProperties: false });

export const textOf = (minLength: number, maxLength: number, description?: string) =>
  Type.String({ minLength, maxLength, ...(description && { description }) });

/**
 * The const type parameter keeps the literals: oneOf(['check', 'install']) is typed 'check' |
 * 'install', while the schema stays a string with an enum.
 */
export const oneOf = <const Values extends readonly string[]>(values: Values, description?: string) =>
  Type.Unsafe<Values[number]>({ type: 'string', enum: values, ...(description && { description }) });

export const listOf = <Item extends TSchema>(item: Item, minItems: number, maxItems: number, description?: string) =>
  Type.Array(item, { minItems, maxItems, ...(description && { description }) });
