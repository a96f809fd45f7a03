import { Ajv, type ValidateFunction } from 'ajv';
import type { AgentTool } from './agent-tool.js';
import type { ToolCallContent } from './messages.js';

// Tool schemas come from many hands: unknown keywords and formats are notes to the model, not faults.
const schemas = new Ajv({ strict: false, allErrors: true, validateFormats: false });
const checks = new WeakMap<object, ValidateFunction>();

/** Throws what the model must mend in its call. */
export function checkToolArguments(tool: AgentTool, call: ToolCallContent): void {
  if (call.malformedArguments !== undefined) {
    throw new Error(
      `The arguments of ${call.name} are no JSON object. If they were cut off at the output limit, send less at once.`,
    );
  }
  const check = checkFor(tool.parameters);
  if (check(call.arguments)) return;
  const faults = check.errors?.map(({ instancePath, message, params }) => {
    const extra = 'additionalProperty' in params ? ` (${params.additionalProperty})` : '';
    return `- ${instancePath || 'arguments'} ${message}${extra}`;
  });
  throw new Error(`Invalid arguments for ${call.name}:\n${faults?.join('\n')}`);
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
