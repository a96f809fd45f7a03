import type { AmbrelCliApiError, AmbrelCliParsedOutput } from './parse-ambrel-cli-output.js';

export const AMBREL_CLI_INSUFFICIENT_QUOTA_CODE = 'INSUFFICIENT_QUOTA';

/**
 * Failures that the service reports under a general code, and that only its words tell apart. They come first; nothing else
 * of a provider's text ever decides.
 */
const messageFamilies: readonly [code: string, fragments: RegExp][] = [
  [
    'ambrel_subscription_required',
    /subscriber[- ]only|subscribe to (?:join|use|unlock)|订阅用户|需要订阅|需要付费订阅/i,
  ],
  [
    'ambrel_subscription_change_pending',
    /pending upgrade|upgrade payment confirmation|升级支付确认|待支付.{0,24}升级订单/i,
  ],
  ['ambrel_trial_unavailable', /trial (?:card|benefit).{0,32}(?:unavailable|expired)|体验卡不可用或已过期/i],
  [
    'ambrel_trial_batch_not_supported',
    /trial (?:card|benefit).{0,32}(?:single|one).{0,16}(?:generation|result)|体验卡仅支持单次生成/i,
  ],
  ['ambrel_trial_not_applicable', /trial (?:card|benefit).{0,32}not applicable|体验卡不适用于/i],
  [
    'ambrel_plan_upgrade_required',
    /upgrade to a higher plan|plan.{0,20}upgrade required|升级.{0,16}(?:套餐|方案)|更高.{0,8}套餐/i,
  ],
  ['ambrel_request_restricted', /request (?:is )?restricted|restricted request|请求受限/i],
];

/** Numbers of the older interface beside the names of the newer one. */
const apiCodes: Readonly<Record<string, readonly string[]>> = {
  ambrel_invalid_input: ['40000', 'INVALID_ARGUMENT', 'INVALID_PARAMETER'],
  ambrel_auth_required: ['40001', 'UNAUTHORIZED'],
  ambrel_access_denied: ['40002', 'ACCESS_DENIED'],
  ambrel_api_key_disabled: ['40003', 'API_KEY_BANNED'],
  ambrel_plan_expired: ['40004', 'PLAN_EXPIRED'],
  ambrel_plan_upgrade_required: ['PLAN_UPGRADE_REQUIRED'],
  ambrel_rate_limited: ['40005', 'RATE_LIMITED'],
  ambrel_balance_insufficient: ['40006', '40010', '40011', '40021', AMBREL_CLI_INSUFFICIENT_QUOTA_CODE],
  ambrel_resource_not_found: ['40007', 'RESOURCE_NOT_FOUND'],
  ambrel_resource_limit_exceeded: ['40008', '40009', 'RESOURCE_LIMIT_EXCEEDED'],
  ambrel_request_restricted: ['40018', 'REQUEST_RESTRICTED'],
  ambrel_operation_conflict: ['40020', '40022', '40023', '40024', 'OPERATION_CONFLICT'],
  ambrel_subscription_required: ['SUBSCRIPTION_REQUIRED'],
  ambrel_subscription_change_pending: ['40026', 'SUBSCRIPTION_CHANGE_PENDING'],
  ambrel_trial_unavailable: ['40027', 'TRIAL_CARD_UNAVAILABLE'],
  ambrel_trial_batch_not_supported: ['40028', 'TRIAL_BATCH_NOT_SUPPORTED'],
  ambrel_trial_not_applicable: ['40029', 'TRIAL_CARD_NOT_APPLICABLE'],
  ambrel_provider_unavailable: [
    ...['50000', '50001', '50002', '50003', '50004', '50005', '50006'],
    'INVALID_RESPONSE',
    'INTERNAL_ERROR',
  ],
  // The program's own: a file did not get through. What the service refuses keeps the service's code.
  network_request_failed: ['UPLOAD_FAILED'],
};
const applicationCodes = new Map(
  Object.entries(apiCodes).flatMap(([code, reported]) => reported.map((name) => [name, code] as const)),
);

/** The application's own code for the service's refusal, by which users get their words for it. */
export function ambrelCliRuntimeErrorDetail({
  apiError,
}: Pick<AmbrelCliParsedOutput, 'apiError'>): { code: string } | undefined {
  if (!apiError) return undefined;
  const family = messageFamilies.find(([, fragments]) => fragments.test(apiError.message ?? ''));
  return { code: family?.[0] ?? reportedCode(apiError) };
}

/** What the service says by code and status alone, whatever words it has added. */
export function reportedCode(apiError: AmbrelCliApiError): string {
  const reported = apiError.code.trim().toUpperCase();
  return applicationCodes.get(reported) ?? codeByStatus(reported, apiError);
}

export function isAmbrelCliInsufficientQuota(result: Pick<AmbrelCliParsedOutput, 'apiError'>): boolean {
  return ambrelCliRuntimeErrorDetail(result)?.code === 'ambrel_balance_insufficient';
}

function codeByStatus(reported: string, { status, retryable }: AmbrelCliApiError): string {
  const http = status ?? Number(/^HTTP_(\d{3})$/.exec(reported)?.[1] ?? 0);
  const byStatus: Record<number, string> = {
    401: 'ambrel_auth_required',
    402: 'ambrel_balance_insufficient',
    403: 'ambrel_access_denied',
    404: 'ambrel_resource_not_found',
    408: 'ambrel_request_timeout',
    409: 'ambrel_operation_conflict',
  };
  if (byStatus[http]) return byStatus[http];
  if (reported === '40025') return 'ambrel_invalid_input';
  if (http === 429) return 'ambrel_rate_limited';
  if ([400, 413, 422].includes(http)) return 'ambrel_invalid_input';
  return http >= 500 || retryable ? 'ambrel_provider_unavailable' : 'ambrel_request_failed';
}
