import { messageOf } from '../../../shared/values/message-of.js';
import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';

const permanentFailures: ReadonlySet<string> = new Set([
  'ArtifactCollisionError',
  'ArtifactVerificationError',
  'AmbrelProviderRecoveryAttentionError',
]);

/** Client errors of HTTP, but for those that pass: time-outs and the codes that servers make up. */
const permanentHttpStatus = /http 4(?:0[0-7]|09|[1-8]\d)/i;

const permanentWords = /unsafe|escapes|no recoverable|does not exist|does not belong|different artifact|not approved/i;

/** The same failures as earlier versions put them. */
const earlierPermanentWords = new RegExp(
  [
    '不安全|越出|路径无效|不存在|不属于|无法从|内容为空|缺少可恢复|缺少图像提示词|缺少已固定的外部|未获准发送',
    '外部数据审批|外部验证审批|外部验证 route 无效|外部验证 route 当前不可用|不同的 artifact',
  ].join('|'),
  'i',
);

/** Whether a person has to look at the failure, as another try would only repeat it. Everything else is tried again. */
export function providerRecoveryNeedsAttention(error: unknown): boolean {
  if (error instanceof Error && permanentFailures.has(error.name)) return true;
  const message = normalizeAgentToolBatchError(messageOf(error));
  return [permanentHttpStatus, permanentWords, earlierPermanentWords].some((pattern) => pattern.test(message));
}
