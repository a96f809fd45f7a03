/*
 * Assembles the package that lets an agent run scripts of skills: one tool, its adapter, the
 * effect handler and a policy. The scripts themselves run through the service that the caller
 * passes in.
 */
import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import type { StructuredSkillScriptService } from '../modules/skill-runtime/structured-skill-script-service.js';
import {
  createStructuredSkillScriptAdapter,
  createStructuredSkillScriptEffectHandler,
  StructuredSkillScriptPolicy,
  structuredSkillScriptTool,
} from '../tool-adapters/structured-skill-script-adapter.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';
import type { DurableToolPackage } from './bind-tool-package.js';

export function createSkillScriptPackage(parts: {
  scripts: StructuredSkillScriptService;
  receipts: ToolReceiptSQLite;
  copy: ConversationCopy;
}): DurableToolPackage {
  // Created once, since the package, the handler and the policy must all work with the same
  // adapter.
  const adapter = createStructuredSkillScriptAdapter(parts.copy);
  return {
    id: 'skill.script',
    tools: [structuredSkillScriptTool],
    adapters: [adapter],
    effectHandlers: [createStructuredSkillScriptEffectHandler(parts.scripts, adapter, parts.receipts)],
    policy: new StructuredSkillScriptPolicy(adapter),
  };
}
