import type { AgentErrorCategory, AgentFailureRef } from '../../../shared/contracts/agent-execution.js';
import type { MessageKey } from '../locale/message-catalog.js';
import type { Translate } from '../locale/translate.js';
import { errorMessages } from './error-messages.js';

export interface ErrorCopy {
  category: AgentErrorCategory;
  title: string;
  message: string;
  guidance?: string;
}

/** Codes that runtime and services name, and where their texts stand. All others show the copy of their category. */
const detailStems = {
  agent_node_run_active: 'agentNodeRunActive',
  agent_runtime_exited: 'agentRuntimeExited',
  agent_runtime_restart_paused: 'agentRuntimeRestartPaused',
  agent_run_interrupted: 'agentRunInterrupted',
  agent_answer_empty: 'agentAnswerEmpty',
  command_failed: 'commandFailed',
  music_package_missing: 'musicPackageMissing',
  agent_possible_loop: 'agentPossibleLoop',
  storage_full: 'storageFull',
  storage_read_only: 'storageReadOnly',
  image_result_too_large: 'imageResultTooLarge',
  image_unreadable: 'imageUnreadable',
  workspace_vevavi_rename_active_task: 'workspaceVevaviRenameActiveTask',
  deletion_active_task: 'deletionActiveTask',
  project_folder_unavailable: 'projectFolderUnavailable',
  project_folder_holds_projects: 'projectFolderHoldsProjects',
  system_program_missing: 'systemProgramMissing',
  project_folder_not_trashed: 'projectFolderNotTrashed',
  project_folder_in_application_data: 'projectFolderInApplicationData',
  project_folder_around_home: 'projectFolderAroundHome',
  project_folder_linked: 'projectFolderLinked',
  project_folder_unreadable: 'projectFolderUnreadable',
  clipboard_empty: 'clipboardEmpty',
  clipboard_takes_no_files: 'clipboardTakesNoFiles',
  clipboard_too_many_files: 'clipboardTooManyFiles',
  import_without_files: 'importWithoutFiles',
  import_too_many_files: 'importTooManyFiles',
  vevavi_file_unreadable: 'vevaviFileUnreadable',
  vevavi_file_too_large: 'vevaviFileTooLarge',
  vevavi_dependency_cycle: 'vevaviDependencyCycle',
  vevavi_clipboard_unreadable: 'vevaviClipboardUnreadable',
  vevavi_clipboard_replaced: 'vevaviClipboardReplaced',
  vevavi_clipboard_source_lost: 'vevaviClipboardSourceLost',
  session_changed_meanwhile: 'sessionChangedMeanwhile',
  conversation_model_not_found: 'conversationModelNotFound',
  conversation_not_found: 'conversationNotFound',
  conversation_task_active: 'conversationTaskActive',
  conversation_without_messages: 'conversationWithoutMessages',
  ambrel_remote_recovery_required: 'ambrelRemoteRecoveryRequired',
  windows_appcontainer_unavailable: 'windowsAppContainerUnavailable',
  ambrel_auth_required: 'ambrelAuthRequired',
  ambrel_access_denied: 'ambrelAccessDenied',
  ambrel_api_key_disabled: 'ambrelApiKeyDisabled',
  ambrel_plan_expired: 'ambrelPlanExpired',
  ambrel_plan_upgrade_required: 'ambrelPlanUpgradeRequired',
  ambrel_balance_insufficient: 'ambrelBalanceInsufficient',
  ambrel_subscription_required: 'ambrelSubscriptionRequired',
  ambrel_subscription_change_pending: 'ambrelSubscriptionChangePending',
  ambrel_rate_limited: 'ambrelRateLimited',
  ambrel_request_timeout: 'ambrelRequestTimeout',
  ambrel_request_restricted: 'ambrelRequestRestricted',
  ambrel_resource_not_found: 'ambrelResourceNotFound',
  ambrel_result_gone: 'ambrelResultGone',
  ambrel_resource_limit_exceeded: 'ambrelResourceLimitExceeded',
  ambrel_operation_conflict: 'ambrelOperationConflict',
  ambrel_order_outdated: 'ambrelOrderOutdated',
  ambrel_trial_unavailable: 'ambrelTrialUnavailable',
  ambrel_trial_batch_not_supported: 'ambrelTrialBatchNotSupported',
  ambrel_trial_not_applicable: 'ambrelTrialNotApplicable',
  ambrel_invalid_input: 'ambrelInvalidInput',
  ambrel_provider_unavailable: 'ambrelProviderUnavailable',
  ambrel_request_failed: 'ambrelRequestFailed',
} as const;

interface DetailMessages {
  /** Where there is none, the title of the category stays. */
  title?: MessageKey;
  message: MessageKey;
  guidance: MessageKey;
}

function detailMessages(stem: (typeof detailStems)[keyof typeof detailStems]): DetailMessages {
  const title = `agentError.detail.${stem}.title`;
  return {
    ...(isErrorMessage(title) && { title }),
    message: `agentError.detail.${stem}.message`,
    guidance: `agentError.detail.${stem}.guidance`,
  };
}

const isErrorMessage = (key: string): key is keyof typeof errorMessages => Object.hasOwn(errorMessages, key);

export const agentErrorDetailMessages: Readonly<Record<string, DetailMessages>> = Object.fromEntries(
  Object.entries(detailStems).map(([code, stem]) => [code, detailMessages(stem)]),
);

/** `unknown` says more when it is known who failed. */
function categoryStem({ category, source }: AgentFailureRef) {
  return category === 'unknown' && source !== 'assistant'
    ? (`agentError.unknown.${source}` as const)
    : (`agentError.${category}` as const);
}

/** Stored failures hold no text, so that they can be shown in any language. */
export function agentErrorCopy(failure: AgentFailureRef | ErrorCopy, translate: Translate): ErrorCopy {
  if ('title' in failure) return failure;
  const stem = categoryStem(failure);
  const { code = '', values } = failure.detail ?? {};
  const detail = Object.hasOwn(agentErrorDetailMessages, code) ? agentErrorDetailMessages[code] : undefined;
  const guidance = translate(detail?.guidance ?? `${stem}.guidance`, values);
  return {
    category: failure.category,
    title: translate(detail?.title ?? `${stem}.title`, values),
    message: translate(detail?.message ?? `${stem}.message`, values),
    ...(guidance && { guidance }),
  };
}
