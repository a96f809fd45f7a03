/*
 * Turns a failure into the title, message and guidance that a user reads. A failure carries a
 * category and a source, and may carry a detail with a code and values. A code with texts of its
 * own leads to the `agentError.detail.…` keys, and everything else falls back to the keys of its
 * category. The keys are put together from these names at run time, so a code, the list of codes
 * without texts and the entries in `errorMessages` have to change together. Translation comes
 * last, through the `translate` that the caller passes in.
 */
import type { AgentErrorCategory, AgentFailureRef } from '../../../shared/contracts/agent-execution.js';
import { isRuntimeErrorCode, type RuntimeErrorCode } from '../../../shared/failures/agent-error-category.js';
import type { MessageKey } from '../locale/message-catalog.js';
import type { Translate } from '../locale/translate.js';
import { errorMessages } from './error-messages.js';

/**
 * Finished texts, already in one language, unlike an `AgentFailureRef`, which holds only what is
 * needed to choose them. `agentErrorCopy` tells the two apart by `title`, so that field has to
 * stay on this type and off the other.
 */
export interface ErrorCopy {
  category: AgentErrorCategory;
  title: string;
  message: string;
  /**
   * Left out when the translated guidance is empty, so a reader tests for its presence and never
   * has to deal with an empty line.
   */
  guidance?: string;
}

/** Codes that say no more to the user than their category does. Each other code has texts of its own. */
const codesWithoutTexts = [
  'ambrel_delivery_missing',
  'browser_target_ambiguous',
  'browser_target_not_found',
  'direct_expand_invalid_dimensions',
  'direct_expand_invalid_placement',
  'direct_expand_source_unavailable',
  'direct_expand_target_changed',
  'direct_generation_invalid_batch',
  'direct_generation_invalid_target_count',
  'direct_generation_model_unavailable',
  'direct_generation_prompt_required',
  'direct_generation_reference_limit',
  'direct_generation_reference_unavailable',
  'direct_generation_source_unavailable',
  'direct_remove_background_invalid_color',
  'direct_remove_background_invalid_preset',
  'direct_remove_background_mask_unavailable',
  'direct_remove_background_source_unavailable',
  'direct_remove_background_target_changed',
  'direct_remove_background_unexpected_mask',
  'filesystem_checkpoint_transaction_conflict',
  'network_host_resolution_failed',
  'network_request_failed',
  'operation_aborted',
  'shell_host_path_restricted',
  'shell_host_read_path_not_found',
  'tool_result_identity_conflict',
  'tool_result_persistence_rejected',
] as const satisfies readonly RuntimeErrorCode[];
/**
 * What remains once the listed codes are taken out. `detailMessages` builds a message key and a
 * guidance key for each of these and types them as `MessageKey`, so a new code needs either both
 * texts or a place in the list above.
 */
type CodeWithTexts = Exclude<RuntimeErrorCode, (typeof codesWithoutTexts)[number]>;

/**
 * Takes `unknown` because a failure may come without a detail, and a stored code need not be one
 * that this version knows. Such codes get the texts of their category instead of a key that does
 * not exist.
 */
function hasTexts(code: unknown): code is CodeWithTexts {
  // The list is widened to strings because `includes` on the literal tuple would accept only the
  // codes that are in it, and here the question is whether the code is one of them.
  return isRuntimeErrorCode(code) && !(codesWithoutTexts as readonly string[]).includes(code);
}

/**
 * Keys that are still to be translated. Message and guidance are required, so a code with texts
 * never mixes its own message with the guidance of its category.
 */
interface DetailMessages {
  /** Where there is none, the title of the category stays. */
  title?: MessageKey;
  message: MessageKey;
  guidance: MessageKey;
}

/**
 * Builds the keys from the code alone. For `storage_full` all three exist. For `clipboard_empty`
 * there is no title entry, so only message and guidance come back, and `agentErrorCopy` takes the
 * title from the category.
 */
function detailMessages(code: CodeWithTexts): DetailMessages {
  // A plain string at this point, as the title is optional and the key may not exist. The check
  // below narrows it to a real key; where that gives `false`, the spread adds no property, and the
  // `??` in `agentErrorCopy` can fall back.
  const title = `agentError.detail.${code}.title`;
  return {
    ...(isErrorMessage(title) && { title }),
    message: `agentError.detail.${code}.message`,
    guidance: `agentError.detail.${code}.guidance`,
  };
}

/**
 * `Object.hasOwn` looks at the entries themselves and not at what every object inherits. The key
 * type in the result comes from the literal keys of `errorMessages`, so that object must keep its
 * `as const`.
 */
const isErrorMessage = (key: string): key is keyof typeof errorMessages => Object.hasOwn(errorMessages, key);

/** `unknown` says more when it is known who failed. */
function categoryStem({ category, source }: AgentFailureRef) {
  // An `unknown` failure of the source `tool` gives `agentError.unknown.tool`, while a `timeout`
  // of the same source gives `agentError.timeout`. The assistant has no stem of its own and uses
  // `agentError.unknown`. `as const` keeps the exact key types, so a new source needs a title, a
  // message and a guidance under its own stem.
  return category === 'unknown' && source !== 'assistant'
    ? (`agentError.unknown.${source}` as const)
    : (`agentError.${category}` as const);
}

/** Stored failures hold no text, so that they can be shown in any language. */
export function agentErrorCopy(failure: AgentFailureRef | ErrorCopy, translate: Translate): ErrorCopy {
  // Texts that are ready go back as the same object. They are not translated again, so they stay
  // in the language they were made in.
  if ('title' in failure) return failure;
  const stem = categoryStem(failure);
  // Without a detail both are undefined, and all three texts come from the category. The values
  // fill placeholders such as `{{program}}` or `{{path}}` and go to each of the three
  // translations, whichever key is chosen.
  const { code, values } = failure.detail ?? {};
  const detail = hasTexts(code) ? detailMessages(code) : undefined;
  // `??` replaces only a missing key. A key whose text is empty still counts as the guidance of
  // that code, so the guidance of the category does not come back in its place. The empty result
  // is then dropped from the answer below.
  const guidance = translate(detail?.guidance ?? `${stem}.guidance`, values);
  return {
    category: failure.category,
    title: translate(detail?.title ?? `${stem}.title`, values),
    message: translate(detail?.message ?? `${stem}.message`, values),
    ...(guidance && { guidance }),
  };
}
