import type { AgentTool } from '../../../packages/agent-loop/index.js';
import { createMaterialTools } from './material-tools.js';
import type { PiRunContext } from './pi-run-context.js';
import { createVevaviGraphTools } from './vevavi-graph-tools.js';
import { createVevaviNodeTools } from './vevavi-node-tools.js';

/** The tools for the canvas of the run and for the materials that come onto it. */
export function createVevaviTools(context: PiRunContext): AgentTool[] {
  return [...createVevaviNodeTools(context), ...createVevaviGraphTools(context), ...createMaterialTools(context)];
}
