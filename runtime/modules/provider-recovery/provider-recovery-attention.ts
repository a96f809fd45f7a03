import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';

/** Another try would only repeat these. */
const permanentFailures: ReadonlySet<string> = new Set([
  'ArtifactCollisionError',
  'ArtifactVerificationError',
  'AmbrelProviderRecoveryAttentionError',
]);

/** How earlier versions have put such failures. */
const permanentTexts = new RegExp(
  [
    // Client errors of HTTP, but for those that pass: time-outs and the codes that servers make up.
    'http 4(?:0[0-7]|09|[1-8]\\d)',
    'unsafe|escapes|no recoverable|does not exist|does not belong|different artifact|not approved',
    '不安全|越出|路径无效|不存在|不属于|无法从|内容为空|缺少可恢复|缺少图像提示词|缺少已固定的外部|未获准发送',
    '外部数据审批|外部验证审批|外部验证 route 无效|外部验证 route 当前不可用|不同的 artifact',
  ].join('|'),
  'i',
);

/**
 * Whether a person has to look at the failure of an order. Everything else is tried again. What is thrown is known by the
 * name of its class, never by its words; only a text that was stored has nothing else.
 */
export function providerRecoveryNeedsAttention(failure: unknown): boolean {
  if (typeof failure === 'string') return permanentTexts.test(normalizeAgentToolBatchError(failure));
  return failure instanceof Error && permanentFailures.has(failure.name);
}
