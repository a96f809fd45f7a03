import type { AgentErrorCategory } from '../contracts/agent-execution.js';
import { categoryForFailureCode } from './agent-error-category.js';

/** A code after any key that ends in "code", such as "errorCode" or "api_error_code". */
const embeddedCode = /code["']?\s*[:=]\s*["']?([a-z0-9_]+)/g;

/**
 * What the wording of a failure says, in the order in which it is asked. English texts are our own and those of the
 * platform; Chinese ones come from providers and from earlier versions. The patterns are narrow, so that a prompt which
 * a failure quotes decides nothing.
 */
const wordings: readonly (readonly [AgentErrorCategory, ...RegExp[]])[] = [
  ['timeout', /timeout|timed out|etimedout|deadline exceeded/, /超时|时间过长|单次执行超过\s*\d+ms/],
  [
    // Nobody is told of what was wanted, so this takes a text that says nothing else. Failures of today have codes for it.
    'cancelled',
    /^(?:error: )?(?:the |this )?(?:operation|request|task|run|execution) (?:was |has been )?(?:aborted|cancell?ed)\.?$/,
    /^the user declined the operation\.?$|^(?:操作|请求|任务|执行)已?(?:取消|停止)。?$/,
  ],
  [
    'auth_required',
    /ambrel sign-in (?:is required|has expired)/,
    /401(?!\w)|(?:auth|authentication|authorization) required|unauthori[sz]ed/,
    /invalid (?:api )?key|token (?:is )?(?:invalid|expired)/,
    /登录(?:状态|凭证)?已?失效|请重新登录/,
  ],
  [
    'quota_exhausted',
    /\b402\b|insufficient_quota|payment required|insufficient (?:funds|credit|balance|power)/,
    /(?:quota|credits?|balance) (?:exceeded|exhausted|depleted|(?:is )?too low)/,
    /(?:out of|no remaining) (?:quota|credit|balance)|billing (?:error|issue|required|problem)/,
    /算力点?(?:不足|已用完)|(?:额度|余额|配额)不足|配额已用完/,
  ],
  ['rate_limited', /\b429\b|rate.?limit|too many requests/, /请求(?:过于|太)?频繁|限流/],
  [
    'input_too_long',
    /context[_ ](?:window|length).{0,24}(?:exceed|too large|too long|limit|full)|maximum context/,
    /too many tokens|token limit|prompt is too long|payload too large|\b413\b/,
    /(?:上下文|内容).{0,8}(?:过长|超限)/,
  ],
  [
    'output_limit',
    /output_limit|output.{0,12}(?:limit|too large|too long)|response.{0,12}too large|max(?:imum)? output/,
    /结果.{0,8}(?:过大|超限)|输出.{0,8}(?:过大|超限|截断)/,
  ],
  [
    'submission_unknown',
    /submission_unknown|manual_recover|manual_reconcile|submission result is uncertain|resubmission is prohibited/,
    /状态未知|提交结果不确定|无法确认.{0,8}(?:提交|结果)|(?:避免|不要)重新生成/,
  ],
  [
    'not_found',
    /\benoent\b|no such file or directory|(?:file|directory|path).{0,24}(?:does not exist|not found)/,
    /(?:路径|文件|目录)不存在|找不到.{0,12}(?:路径|文件|目录)/,
  ],
  [
    'network_unavailable',
    /ambrel cannot be reached|ambrel credential request did not respond/,
    /enotfound|econnrefused|econnreset|enetunreach|fetch failed|failed to fetch|could not resolve|dns/,
    /err_(?:connection_closed|connection_reset|internet_disconnected|name_not_resolved|network_changed)/,
    /network (?:error|unavailable|is unreachable)|connection (?:error|failed|failure|unavailable)/,
    /网络.{0,8}(?:异常|不可用|失败|连接)|无法连接/,
  ],
  [
    'provider_unavailable',
    /\b50[0234]\b|bad gateway|internal server error|(?:service|provider) unavailable|overloaded|temporarily unavailable/,
    /upstream (?:error|failure|unavailable)|createappcontainerprofile failed|ambrel sandbox.{0,40}exception/,
    /服务.{0,8}(?:不可用|繁忙|异常)|模型调用失败/,
  ],
  [
    'permission_denied',
    /403(?!\w)|permission denied|operation not permitted|read-only file system|policy denied|forbidden|sandbox unavailable/,
    /没有权限|无权限|权限不足|安全策略|操作受限/,
  ],
  [
    'invalid_input',
    /4(?:00|22)(?!\w)|invalid (?:input|request|argument|parameter)|unknown (?:option|command)/,
    /missing required|required argument|too many arguments|validation (?:error|failed)/,
    /not (?:an? )?(?:input|edge|connection) of (?:the )?target/,
    /输入无效|参数无效|未知选项|未知命令|缺少.{0,8}(?:参数|字段)|必须提供|不是目标节点的输入连线/,
  ],
];

/**
 * Names of files and folders, which may say anything: "Room 401", "Cancelled shoot". Texts within JSON stay, because they are
 * the message itself.
 */
const namedThings = [
  /(?<![\p{L}\p{N}])'[^'\n]*'(?![\p{L}\p{N}])/gu,
  /(?<![\p{L}\p{N}\\]|[:{,[]\s?)"[^"\n]*"(?!\s*:)/gu,
  /“[^“”\n]*”|「[^「」\n]*」|《[^《》\n]*》/g,
  /(?<![\p{L}\p{N}])(?:[a-z]:)?[\\/][^\s"'<>]+/gu,
];

/** What a failure's text says, in lower case: first by a code that it quotes, then by its wording. */
export function categoryOfText(text: string): AgentErrorCategory | undefined {
  for (const [, code] of text.matchAll(embeddedCode)) {
    const category = categoryForFailureCode(code);
    if (category) return category;
  }
  const words = namedThings.reduce((rest, name) => rest.replace(name, ' '), text).trim();
  for (const [category, ...patterns] of wordings) {
    if (patterns.some((pattern) => pattern.test(words))) return category;
  }
  return undefined;
}
