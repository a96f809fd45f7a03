import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';
import type { ProviderExecution } from '../../providers/provider-execution.js';

const permanentFailures: ReadonlySet<string> = new Set([
  'ArtifactCollisionError',
  'ArtifactVerificationError',
  'AmbrelProviderRecoveryAttentionError',
]);

/** Failures that another try would only repeat, in the words of earlier versions and in ours. */
const permanentFragments = [
  ...['不安全', '越出', '路径无效', '缺少可恢复', '缺少图像提示词', '缺少已固定的外部', '外部数据审批', '外部验证审批'],
  ...[
    '外部验证 route 无效',
    '外部验证 route 当前不可用',
    '未获准发送',
    '不存在',
    '不属于',
    '不同的 Artifact',
    '无法从',
    '内容为空',
  ],
  ...['unsafe', 'escapes', 'does not exist', 'does not belong', 'different Artifact', 'not approved'],
].map((fragment) => fragment.toLowerCase());

/** Client errors of HTTP, but for those that pass: time-outs and the codes that servers make up. */
const permanentHttpStatus = /http 4(?:0[0-7]|09|[1-8]\d)/;

/** Whether a person has to look at the failure. Everything else is tried again. */
export function providerRecoveryNeedsAttention(error: unknown): boolean {
  if (error instanceof Error && permanentFailures.has(error.name)) return true;
  const message = normalizeAgentToolBatchError(error instanceof Error ? error.message : String(error)).toLowerCase();
  return permanentHttpStatus.test(message) || permanentFragments.some((fragment) => message.includes(fragment));
}

/** The pictures that were stored before the recovery was interrupted. */
export function stagedProviderArtifacts({ result }: Pick<ProviderExecution, 'result'>): ArtifactItem[] {
  const artifacts = isRecord(result) && Array.isArray(result.artifacts) ? result.artifacts : [];
  return artifacts.filter(
    (artifact): artifact is ArtifactItem =>
      isRecord(artifact) &&
      artifact.kind === 'image' &&
      [artifact.id, artifact.name, artifact.localPath].every((text) => typeof text === 'string'),
  );
}
