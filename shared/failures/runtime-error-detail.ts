import type { AgentFailureRef } from '../contracts/agent-execution.js';
import { isRecord } from '../values/is-record.js';
import { isRuntimeErrorCode, type RuntimeErrorCode } from './agent-error-category.js';
import { failureText, isObject, memberOf, parseJsonText } from './failure-value.js';

/** The exact reason of a failure, where our own components knew it. */
export type RuntimeErrorDetail = NonNullable<AgentFailureRef['detail']> & { code: RuntimeErrorCode };

const deepestRecord = 3;
/** The text that the wording of a code uses, and how much of it at most. */
const textValues: { readonly [Code in RuntimeErrorCode]?: readonly [name: string, length: number] } = {
  conversation_model_not_found: ['models', 4_000],
  project_folder_holds_projects: ['projects', 400],
  project_folder_linked: ['path', 400],
  system_program_missing: ['program', 100],
};
const membersWithReasons = ['details', 'detail', 'error', 'apiError', 'outcomeText', 'message'];
const embeddedEnvelope = /["']runtimeError["']\s*:\s*\{\s*["']code["']\s*:\s*["']([a-z0-9_]+)["']/i;

/** Finds a detail code that the value carries: directly, in an envelope, or in JSON within a text. */
export function runtimeErrorDetailFromStructuredValue(value: unknown): RuntimeErrorDetail | undefined {
  return detailWithin(value, 0);
}

function detailWithin(value: unknown, depth: number): RuntimeErrorDetail | undefined {
  if (typeof value === 'string') {
    const parsed = parseJsonText(value);
    if (parsed) return detailWithin(parsed, depth + 1);
    const code = embeddedEnvelope.exec(value)?.[1];
    return isRuntimeErrorCode(code) ? { code } : undefined;
  }
  if (!isObject(value) || depth > deepestRecord) return undefined;
  const envelope = memberOf(value, 'runtimeError');
  // Next to an envelope the value's own code is somebody else's.
  const carrier = isObject(envelope) ? envelope : value;
  const code = memberOf(carrier, 'code');
  if (isRuntimeErrorCode(code)) {
    // A thrown error has its values in `details`.
    const values = [memberOf(carrier, 'values'), carrier === value && memberOf(value, 'details')].find(isRecord);
    return values ? describe(code, values) : { code };
  }
  for (const name of membersWithReasons) {
    const detail = detailWithin(memberOf(value, name), depth + 1);
    if (detail) return detail;
  }
  return undefined;
}

/** Keeps of the values only what the wording of the code uses. */
function describe(code: RuntimeErrorCode, values: object): RuntimeErrorDetail {
  if (code === 'browser_target_ambiguous') {
    const count = readCount(memberOf(values, 'count'));
    if (count !== undefined) return { code, values: { count } };
  }
  const [name, length] = textValues[code] ?? [];
  const text = name && memberOf(values, name);
  return name && typeof text === 'string' ? { code, values: { [name]: text.slice(0, length) } } : { code };
}

function readCount(value: unknown): number | undefined {
  if (typeof value === 'string') return /^\d+$/.test(value) ? Number(value) : undefined;
  return Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : undefined;
}

/**
 * Texts that failures had before they carried codes, in both languages. Conversations are classified again whenever they
 * are read, so even those that nothing writes any more must stay.
 */
const legacyTexts: readonly (readonly [RuntimeErrorCode, RegExp])[] = [
  ['browser_target_not_found', /browser target (?:未匹配任何元素|matched no element)/],
  ['browser_target_ambiguous', /browser target 匹配\s*(\d+)\s*个元素/],
  ['browser_target_ambiguous', /browser target matched\s*(\d+)\s*element/],
  ['tool_result_persistence_rejected', /tool result 包含禁止持久化/],
  ['tool_result_persistence_rejected', /tool result.{0,160}(?:cannot|could not).{0,24}(?:persist|store|save)/],
  ['filesystem_checkpoint_transaction_conflict', /filesystem checkpoint 不能加入已有 sqlite 事务/],
  [
    'filesystem_checkpoint_transaction_conflict',
    /filesystem checkpoint.{0,32}(?:cannot|can't).{0,16}(?:join|enter).{0,16}(?:sqlite )?transaction/,
  ],
  ['shell_host_path_restricted', /shell host 权限不能覆盖主目录根、凭据、keychain 或持久化启动配置/],
  ['shell_host_read_path_not_found', /shell host (?:读取路径不存在|read path (?:does not exist|was not found))/],
  // As the system, and the database for it, say it.
  ['storage_full', /\benospc\b|no space left on device|\bedquot\b|disk quota exceeded|database or disk is full/],
  ['storage_read_only', /\berofs\b|\b(?:eacces|eperm): [a-z ]+, (?:mkdir|rename|unlink|rmdir|link|write)\b/],
  // Of durable tasks in earlier releases.
  ['image_result_too_large', /\ban output image exceeds the 50 mb limit/],
  ['project_folder_unavailable', /^(?:[\w.]+ durable task failed: )?project working directory is unavailable$/],
  ['music_package_missing', /请先下载(?:本地)?音乐包|music package.{0,24}(?:not installed|not downloaded|is missing)/],
  ['network_host_resolution_failed', /\b(?:enotfound|eai_again)\b/],
  ['network_request_failed', /\b(?:fetch failed|failed to fetch)\b/],
  [
    'tool_result_identity_conflict',
    /pi transcript tool result identity (?:已绑定不同结果|is already bound to a different result)/,
  ],
  ['operation_aborted', /^\s*(?:error:\s*)?(?:the )?operation was aborted\.?\s*$/],
  ['windows_appcontainer_unavailable', /\[ambrel sandbox\][\s\S]{0,240}createappcontainerprofile failed/],
  ['ambrel_delivery_missing', /ambrel cli (?:没有返回可交付媒体|returned no deliverable media)/],
  [
    'workspace_vevavi_rename_active_task',
    /vevavi 正在执行任务，结束任务后才能重命名目录|cannot rename the canvas directory while a task is running/,
  ],
  // What a start writes about runs that it cannot take up again.
  ['agent_run_interrupted', /^execution was interrupted without a recovery checkpoint$|^执行已中断，且没有恢复检查点$/],
  ['agent_run_interrupted', /^the write step was interrupted and needs confirmation$|^写入步骤已中断，需要确认$/],
  // The question before it had no answer yet, so nothing was begun that could have failed.
  ['operation_aborted', /^the app restart interrupted this operation|^应用重启中断了此操作/],
];

export function runtimeErrorDetailFromLegacyText(value: unknown): RuntimeErrorDetail | undefined {
  return legacyDetail(failureText(value));
}

/** The detail of a text that is in lower case already. */
export function legacyDetail(text: string): RuntimeErrorDetail | undefined {
  for (const [code, pattern] of legacyTexts) {
    const match = pattern.exec(text);
    if (!match) continue;
    return match[1] === undefined ? { code } : { code, values: { count: Number(match[1]) } };
  }
  return undefined;
}
