import { materialLibraryAgentDefinition } from '../../../shared/agents/agent-definitions.js';
import { canBeContinued } from '../session-retention/can-be-continued.js';

/**
 * Holds for rows of `sessions` about the whole canvas. Those about a node or in the material library are excursions.
 */
export const isPlainSession = `(sessions.scope = 'vevavi'
  AND sessions.agent_definition_id <> '${materialLibraryAgentDefinition.id}')`;

/**
 * A condition for rows of `canvases`: nothing of the canvas may be moved or put away. With `?`, the run whose id is
 * bound there does not count.
 */
export const vevaviHasActiveTask = (exceptRunId: '?' | 'NULL' = 'NULL'): string => `EXISTS (
  SELECT 1 FROM sessions WHERE sessions.vevavi_id = canvases.id AND (
    EXISTS (SELECT 1 FROM agent_runs
      WHERE session_id = sessions.id AND agent_runs.status IN ('queued', 'running', 'waiting_approval')
        AND ${canBeContinued}
        AND agent_runs.id IS NOT ${exceptRunId})
    OR EXISTS (SELECT 1 FROM shell_runs WHERE session_id = sessions.id AND shell_runs.status = 'running')))`;
