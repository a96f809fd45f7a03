/*
 * Sorts failures into a fixed set of categories, through tables that are built once when the
 * module loads. The codes are written by category and turned round by byCode, so that a lookup
 * takes one step. Detail codes and codes from outside stay in separate tables: a detail code must
 * match letter for letter and is also a type, whereas an outside code is normalised before the
 * lookup. The lookups for outside codes and HTTP statuses return undefined rather than 'unknown',
 * so that a caller can go on to its next source.
 */
import type { AgentErrorCategory, AgentFailureRef } from '../contracts/agent-execution.js';

/**
 * Taken from the contract by indexed access, so a change there arrives here by itself.
 */
export type AgentFailureSource = AgentFailureRef['source'];

/**
 * The type makes sure that each entry is a category, but not that each category is listed. A new
 * one has to be added here by hand, or isAgentErrorCategory turns it away.
 */
export const agentErrorCategories: ReadonlySet<AgentErrorCategory> = new Set([
  'auth_required',
  'quota_exhausted',
  'rate_limited',
  'invalid_input',
  'input_too_long',
  'prerequisite_missing',
  'not_found',
  'target_not_found',
  'result_unavailable',
  'runtime_conflict',
  'permission_denied',
  'network_unavailable',
  'timeout',
  'provider_unavailable',
  'output_limit',
  'submission_unknown',
  'cancelled',
  'unknown',
]);

/** The codes with which our own components say exactly what failed. Stored failures keep them: never rename one. */
const detailCodes = {
  auth_required: ['ambrel_auth_required'],
  quota_exhausted: ['ambrel_balance_insufficient'],
  rate_limited: ['ambrel_rate_limited'],
  invalid_input: [
    'ambrel_resource_limit_exceeded',
    'ambrel_trial_batch_not_supported',
    'ambrel_invalid_input',
    'direct_expand_invalid_dimensions',
    'direct_expand_invalid_placement',
    'direct_generation_invalid_batch',
    'conversation_model_not_found',
    'conversation_without_messages',
    'direct_remove_background_unexpected_mask',
    'direct_remove_background_invalid_color',
    'direct_remove_background_invalid_preset',
    'direct_generation_prompt_required',
    'direct_generation_invalid_target_count',
    'direct_generation_reference_limit',
    'image_result_too_large',
    'image_unreadable',
    'project_folder_in_application_data',
    'project_folder_around_home',
    'project_folder_linked',
    'project_folder_unreadable',
    'clipboard_takes_no_files',
    'clipboard_too_many_files',
    'import_without_files',
    'import_too_many_files',
    'vevavi_clipboard_unreadable',
    'vevavi_dependency_cycle',
    'vevavi_file_unreadable',
    'vevavi_file_too_large',
  ],
  prerequisite_missing: [
    'music_package_missing',
    'system_program_missing',
    'windows_appcontainer_unavailable',
    'direct_generation_model_unavailable',
  ],
  not_found: [
    'shell_host_read_path_not_found',
    'ambrel_resource_not_found',
    'project_folder_unavailable',
    'clipboard_empty',
    'conversation_not_found',
    'vevavi_clipboard_source_lost',
  ],
  target_not_found: ['browser_target_not_found', 'browser_target_ambiguous'],
  result_unavailable: [
    'tool_result_persistence_rejected',
    'ambrel_delivery_missing',
    'ambrel_result_gone',
    'direct_expand_source_unavailable',
    'direct_remove_background_source_unavailable',
    'direct_remove_background_mask_unavailable',
    'direct_generation_source_unavailable',
    'direct_generation_reference_unavailable',
  ],
  runtime_conflict: [
    'filesystem_checkpoint_transaction_conflict',
    'agent_node_run_active',
    'ambrel_subscription_change_pending',
    'ambrel_operation_conflict',
    'ambrel_order_outdated',
    'workspace_vevavi_rename_active_task',
    'deletion_active_task',
    'project_folder_holds_projects',
    'vevavi_clipboard_replaced',
    'session_changed_meanwhile',
    'conversation_task_active',
    'direct_expand_target_changed',
    'direct_remove_background_target_changed',
  ],
  permission_denied: [
    'shell_host_path_restricted',
    'project_folder_not_trashed',
    'ambrel_access_denied',
    'ambrel_api_key_disabled',
    'ambrel_plan_expired',
    'ambrel_plan_upgrade_required',
    'ambrel_subscription_required',
    'ambrel_request_restricted',
    'ambrel_trial_unavailable',
    'ambrel_trial_not_applicable',
    'storage_read_only',
  ],
  network_unavailable: ['network_host_resolution_failed', 'network_request_failed'],
  timeout: ['ambrel_request_timeout', 'agent_possible_loop'],
  provider_unavailable: ['ambrel_provider_unavailable'],
  submission_unknown: ['tool_result_identity_conflict', 'ambrel_remote_recovery_required'],
  cancelled: ['operation_aborted'],
  unknown: [
    'ambrel_request_failed',
    'agent_runtime_exited',
    'agent_runtime_restart_paused',
    'agent_run_interrupted',
    'agent_answer_empty',
    'command_failed',
    'storage_full',
  ],
} as const satisfies Partial<Record<AgentErrorCategory, readonly string[]>>;

/**
 * The union of the literal codes in detailCodes, which `as const` keeps from widening to string. A
 * code added to a list there joins this type and runtimeErrorCategories at once.
 */
export type RuntimeErrorCode = (typeof detailCodes)[keyof typeof detailCodes][number];

/** The form in which a detail code travels inside tool results and messages. */
export interface RuntimeErrorEnvelope {
  /**
   * The type promises nothing about the shape of a value, so a reader has to check each one before
   * using it.
   */
  runtimeError: { code: RuntimeErrorCode; values?: Record<string, unknown> };
  diagnostic?: string;
}

/** The code of a call that the user has refused. */
export const userDeclined = 'USER_DECLINED';

/** Codes from outside: business codes of the Ambrel service, codes of its command-line tool, and of the platform. */
const failureCodes = {
  invalid_input: [
    ...['40000', '40008', '40009', '40015', '40016', '40019', '40028'],
    ...['RESOURCE_LIMIT_EXCEEDED', 'TRIAL_BATCH_NOT_SUPPORTED', 'INVALID_ARGUMENT', 'INVALID_PARAMETER'],
  ],
  auth_required: ['40001', 'UNAUTHORIZED'],
  permission_denied: [
    ...['40002', '40003', '40004', '40018', '40027', '40029'],
    ...['ACCESS_DENIED', 'API_KEY_BANNED', 'PLAN_EXPIRED', 'REQUEST_RESTRICTED', 'SUBSCRIPTION_REQUIRED'],
    ...['TRIAL_CARD_UNAVAILABLE', 'TRIAL_CARD_NOT_APPLICABLE'],
    ...['EACCES', 'EPERM', 'EROFS'],
  ],
  rate_limited: ['40005', 'RATE_LIMITED'],
  quota_exhausted: ['40006', '40010', '40011', '40021', 'INSUFFICIENT_QUOTA'],
  not_found: ['40007', 'RESOURCE_NOT_FOUND', 'ENOENT'],
  runtime_conflict: [
    ...['40020', '40022', '40023', '40024', '40026'],
    ...['OPERATION_CONFLICT', 'SUBSCRIPTION_CHANGE_PENDING', 'EBUSY'],
  ],
  provider_unavailable: [
    ...['INVALID_RESPONSE', 'INTERNAL_ERROR'],
    ...['50000', '50001', '50002', '50003', '50004', '50005', '50006'],
  ],
  network_unavailable: [
    ...['ENOTFOUND', 'ECONNREFUSED', 'ECONNRESET', 'ENETUNREACH', 'EAI_AGAIN'],
    ...['ERR_CONNECTION_CLOSED', 'ERR_CONNECTION_RESET', 'ERR_INTERNET_DISCONNECTED'],
    ...['ERR_NAME_NOT_RESOLVED', 'ERR_NETWORK_CHANGED'],
  ],
  timeout: ['ETIMEDOUT'],
  cancelled: ['ABORT_ERR', userDeclined],
  unknown: ['EIO'],
} satisfies Partial<Record<AgentErrorCategory, readonly string[]>>;

/** Turns "category: codes", which reads well, into "code: category", which answers. */
function byCode(codes: Partial<Record<AgentErrorCategory, readonly string[]>>): [string, AgentErrorCategory][] {
  // { timeout: ['ETIMEDOUT'] } becomes [['ETIMEDOUT', 'timeout']]. Object.entries widens the keys
  // to string, hence the cast. A code must stand under one category only: in the object or map
  // made from these pairs, a later pair replaces an earlier one with the same code.
  return Object.entries(codes).flatMap(([category, members]) =>
    members.map((code): [string, AgentErrorCategory] => [code, category as AgentErrorCategory]),
  );
}

/**
 * Object.fromEntries knows its keys only as strings; the cast restores the exact codes and holds
 * because the pairs come from detailCodes itself. Frozen, since every importer shares the one
 * object. Being a plain object, it also inherits names such as 'toString', so unchecked text has
 * to pass isRuntimeErrorCode before it is used as a key.
 */
export const runtimeErrorCategories = Object.freeze(Object.fromEntries(byCode(detailCodes))) as Readonly<
  Record<RuntimeErrorCode, AgentErrorCategory>
>;
/**
 * Keys have to be in upper case, because categoryForFailureCode raises what it is asked for and
 * would never find another spelling. Number codes are kept as text, so 40001 and '40001' reach the
 * same entry.
 */
const categoryByFailureCode: ReadonlyMap<string, AgentErrorCategory> = new Map(byCode(failureCodes));
/**
 * Holds single statuses only; the range from 500 to 599 is a rule in categoryForHttpStatus.
 */
const categoryByHttpStatus: ReadonlyMap<number, AgentErrorCategory> = new Map([
  [400, 'invalid_input'],
  [401, 'auth_required'],
  [402, 'quota_exhausted'],
  [403, 'permission_denied'],
  [408, 'timeout'],
  [413, 'input_too_long'],
  [422, 'invalid_input'],
  [429, 'rate_limited'],
]);

export function isAgentErrorCategory(value: unknown): value is AgentErrorCategory {
  // Widened to unknown, because `has` would otherwise accept only what is already typed as a
  // category. The comparison is exact: 'Timeout' is refused.
  return (agentErrorCategories as ReadonlySet<unknown>).has(value);
}

export function isRuntimeErrorCode(value: unknown): value is RuntimeErrorCode {
  // The type is checked first because Object.hasOwn turns its argument into a key: the list
  // ['operation_aborted'] would otherwise pass as the code itself.
  return typeof value === 'string' && Object.hasOwn(runtimeErrorCategories, value);
}

/**
 * Spaces around a code and its case don't matter: ' unauthorized ' is looked up as 'UNAUTHORIZED'
 * and gives 'auth_required'. A code that is not listed gives undefined.
 */
export function categoryForFailureCode(code?: string | number): AgentErrorCategory | undefined {
  return code === undefined ? undefined : categoryByFailureCode.get(String(code).trim().toUpperCase());
}

/**
 * Expects a real number: the text '503' gives undefined, so a caller that holds text has to
 * convert it first.
 */
export function categoryForHttpStatus(status: unknown): AgentErrorCategory | undefined {
  if (typeof status !== 'number') return undefined;
  // The table is asked before the range: 503 is not listed and falls into the range, while 404 and
  // 600 match neither. NaN and Infinity need no check of their own, as they lie outside the range.
  return categoryByHttpStatus.get(status) ?? (status >= 500 && status < 600 ? 'provider_unavailable' : undefined);
}
