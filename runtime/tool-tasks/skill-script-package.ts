import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import type { SkillScriptService } from '../modules/skill-runtime/skill-script-service.js';
import {
  createSkillScriptAdapter,
  createSkillScriptEffectHandler,
  SkillScriptPolicy,
  skillScriptToolDefinition,
} from '../tool-adapters/skill-script-adapter.js';
import type { UnboundCapabilityPackage } from '../tool-runtime/capability-package.js';
import type { ToolReceiptSQLite } from '../tool-runtime/receipt-sqlite.js';

export function createSkillScriptPackage(parts: {
  scripts: SkillScriptService;
  receipts: ToolReceiptSQLite;
  copy: ConversationCopy;
}): UnboundCapabilityPackage {
  const adapter = createSkillScriptAdapter(parts.copy);
  return {
    id: 'skill.script',
    version: '1',
    definitions: [skillScriptToolDefinition],
    adapters: [adapter],
    effectHandlers: [createSkillScriptEffectHandler(parts.scripts, adapter, parts.receipts)],
    policy: new SkillScriptPolicy(adapter),
  };
}
