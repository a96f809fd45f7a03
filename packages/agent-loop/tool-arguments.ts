import { Ajv, type ErrorObject, type ValidateFunction } from 'ajv';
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
