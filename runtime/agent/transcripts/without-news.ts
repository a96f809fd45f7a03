import type { ToolResultMessage } from '../../../packages/agent-loop/index.js';
import { vevaviChangesBlock } from '../../modules/vevavi-agent/prompt-block.js';
import { blocksOf } from './assistant-presentation.js';

/** The result as its tool gave it. Behind that, the model may have read what the user had changed on the canvas. */
export function withoutNews(result: ToolResultMessage): ToolResultMessage {
  const [, ...further] = blocksOf(result.content);
  const isTold = String(further.at(-1)?.text).startsWith(`[${vevaviChangesBlock}]`);
  return isTold ? { ...result, content: result.content.slice(0, -1) } : result;
}
