/*
 * Finds the category of a failure by asking ever weaker evidence and stopping at the first answer.
 * examineFailure does the work and also hands back the detail; classifyAgentError keeps just the
 * category. A detail code settles the matter alone, and the default 'unknown' is used only when
 * fields and text have both given nothing.
 */
import type { AgentErrorCategory } from '../contracts/agent-execution.js';
import {
  categoryForFailureCode,
  categoryForHttpStatus,
  isAgentErrorCategory,
  runtimeErrorCategories,
} from './agent-error-category.js';
import { failureText, isObject, memberOf, parseJsonText } from './failure-value.js';
import {
  legacyDetail,
  type RuntimeErrorDetail,
  runtimeErrorDetailFromStructuredValue,
} from './runtime-error-detail.js';
import { categoryOfText } from './text-category.js';

/** What machines said counts before what people wrote: a detail code, then fields, then codes and words in the text. */
export function examineFailure(value: unknown): { category: AgentErrorCategory; detail?: RuntimeErrorDetail } {
  const structured = runtimeErrorDetailFromStructuredValue(value);
  // Texts can be megabytes: made once, for every rule that reads them.
  const text = structured ? '' : failureText(value);
  const detail = structured ?? legacyDetail(text);
  if (detail) return { category: runtimeErrorCategories[detail.code], detail };
  return {
    category: categoryOfFields(value) ?? categoryOfFields(parseJsonText(value)) ?? categoryOfText(text) ?? 'unknown',
  };
}

export function classifyAgentError(value: unknown): AgentErrorCategory {
  return examineFailure(value).category;
}

function categoryOfFields(value: unknown, depth = 0): AgentErrorCategory | undefined {
  // Levels 0 to 2 are read. The limit also ends the search in a value that contains itself.
  if (!isObject(value) || depth > 2) return undefined;
  const category = memberOf(value, 'category');
  if (isAgentErrorCategory(category)) return category;
  const code = memberOf(value, 'code');
  // An abort outranks the code and status beside it, but not a valid category.
  if (memberOf(value, 'name') === 'AbortError') return 'cancelled';
  // `??` moves on only when nothing was found. A status of 'failed' is unreadable and gives way to
  // `statusCode`; a readable 404 doesn't.
  return (
    (typeof code === 'string' || typeof code === 'number' ? categoryForFailureCode(code) : undefined) ??
    categoryForHttpStatus(readStatus(memberOf(value, 'status')) ?? readStatus(memberOf(value, 'statusCode'))) ??
    categoryOfFields(memberOf(value, 'apiError'), depth + 1) ??
    categoryOfFields(memberOf(value, 'error'), depth + 1) ??
    categoryOfFields(memberOf(value, 'details'), depth + 1)
  );
}

function readStatus(value: unknown): number | undefined {
  // Exactly three digits, with spaces allowed around them: ' 503 ' becomes 503, while '5030' is
  // refused.
  if (typeof value === 'string' && /^\s*\d{3}\s*$/.test(value)) return Number(value);
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}
