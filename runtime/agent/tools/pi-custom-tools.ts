import type { AgentTool } from '../../../packages/agent-loop/index.js';
import type { PiRunContext } from './pi-run-context.js';
import { createVevaviTools } from './vevavi-tools.js';

export interface PiCustomToolsInput {
  context: PiRunContext;
  /** The folder of the session: that of the project, or one of its own. */
  cwd: string;
  /** Whether the chosen model can look at pictures. */
  modelSupportsImages?: boolean;
}

/** The tools that the host brings to a session. */
export function createPiCustomTools({ context }: PiCustomToolsInput): AgentTool[] {
  return createVevaviTools(context);
}
