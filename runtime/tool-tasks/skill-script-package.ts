import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import type { StructuredSkillScriptService } from '../modules/skill-runtime/structured-skill-script-service.js';
import {
  createStructuredSkillScriptAdapter,
  createStructuredSkillScriptEffectHandler,
  StructuredSkillScriptPolicy,
  structuredSkillScriptToolDefinition,
} from '../tool-adapters/structured-skill-script-adapter.js';
import type { UnboundCapabilityPackage } from '../tool-runtime/capability-package.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';

export function createSkillScriptPackage(parts: {
  scripts: StructuredSkillScriptService;
  receipts: ToolReceiptSQLite;
  copy: ConversationCopy;
}): UnboundCapabilityPackage {
  const adapter = createStructuredSkillScriptAdapter(parts.copy);
  return {
    id: 'skill.script',
    version: '1',
    definitions: [structuredSkillScriptToolDefinition],
    adapters: [adapter],
    effectHandlers: [createStructuredSkillScriptEffectHandler(parts.scripts, adapter, parts.receipts)],
    policy: new StructuredSkillScriptPolicy(adapter),
  };
}
