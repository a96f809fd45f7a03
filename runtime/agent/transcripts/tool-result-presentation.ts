import { type AgentToolResult, stoppedCode } from '../../../packages/agent-loop/agent-tool.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { userDeclined } from '../../../shared/failures/agent-error-category.js';
import { presentToolFailure } from '../../../shared/failures/present-tool-failure.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { contentText, powerPoints } from './assistant-presentation.js';

/** Results of earlier versions, and those that a restart has made up for, tell it by their text alone. */
const denialText = /^The user declined the operation$|用户(?:拒绝当前操作|选择暂不执行)/;
/** Most results tell no cost, and some are long. */
const powerMember = /"power(?:Points)?Consumption"/;

/** What a tool came to: `text` is its result as the model reads it, `error` whatever else is known of a failure. */
export function presentToolResult(result: {
  toolName: string | undefined;
  isError: boolean;
  text: string;
  error: unknown;
}): Pick<AgentActivity, 'status' | 'powerConsumption' | 'error'> {
  const { toolName, isError, text, error } = result;
  const powerConsumption = powerMember.test(text) ? powerOf(text) : undefined;
  const power = powerConsumption !== undefined && { powerConsumption };
  if (!isError) return { status: 'completed', ...power };
  const isDenied = (isRecord(error) && error.code === userDeclined) || denialText.test(text);
  const status = isDenied ? 'denied' : 'failed';
  return {
    status,
    ...power,
    ...(status === 'failed' && { error: presentToolFailure({ toolName, error, text }) }),
  };
}

/** What pages show of a result. Of a call that the user has stopped, that is what it had told by then. */
export function shownResult({ content, details }: AgentToolResult, locale: AppLocale): string {
  const stopped = isRecord(details) && details.code === stoppedCode && details.output;
  return typeof stopped === 'string' ? stopped : contentText(content, locale);
}

function powerOf(text: string): number | undefined {
  const output = parseJson(text);
  // Who only looks at an order reads what the order has cost.
  if (!isRecord(output) || output.mode === 'inspect') return undefined;
  return powerPoints(output.powerPointsConsumption ?? output.powerConsumption);
}
