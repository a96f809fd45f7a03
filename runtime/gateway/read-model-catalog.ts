/*
 * Turns the gateway's untyped answer about its models into a typed catalog. Small readers check
 * each value and give an empty or undefined result for a wrong one, so a bad field costs a default
 * and not the catalog. The protocol is settled first, since a model without one is dropped before
 * the rest of its record is read. Reading fails as a whole when the vision model is missing or no
 * model remains.
 */
import type { WireProtocol } from '../../packages/agent-loop/index.js';
import type { ModelOption } from '../../shared/contracts/application.js';
import { isThinkingLevel } from '../../shared/contracts/thinking-levels.js';
import { tovinModelFallbackProtocol } from './packaged-models.js';

export interface CatalogCapability {
  label: string;
  protocol: WireProtocol;
  inputModalities: string[];
  outputModalities: string[];
  contextWindow?: number;
  maxOutputTokens?: number;
  thinking?: ModelOption['thinking'];
  toolUse: boolean;
}

export interface ModelCatalog {
  /** The model to ask about pictures. */
  visionModel: string;
  /** The capabilities by model id, in the catalog's order. */
  capabilities: Map<string, CatalogCapability>;
}

type JsonRecord = Record<string, unknown>;

const mostModalities = 8;

/**
 * Reads the gateway's answer. What a record lacks or has wrong gets a default; a model whose protocol we cannot speak
 * is left out.
 */
export function readModelCatalog(answer: unknown): ModelCatalog {
  const { data, models, vision_model } = recordOf(answer);
  const visionModel = textOf(vision_model);
  if (!visionModel) throw new Error('Tovin model catalog is missing a vision model');
  // The first of the two that is an array wins, even when it is empty: an empty `data` hides a
  // filled `models`.
  const records = [data, models].find(Array.isArray) ?? [];
  const capabilities = new Map<string, CatalogCapability>();
  for (const record of records.map(recordOf)) {
    const id = textOf(record.id);
    // A record without an id yields an empty string here and is skipped by the next line.
    const protocol = id && readProtocol(id, record.protocol);
    // For a repeated id the later record wins, but the model keeps the place of the first.
    if (protocol) capabilities.set(id, readCapability(id, { record, protocol }));
  }
  if (capabilities.size === 0) throw new Error('Tovin model catalog has no available models');
  return { visionModel, capabilities };
}

function readCapability(
  id: string,
  { record, protocol }: { record: JsonRecord; protocol: WireProtocol },
): CatalogCapability {
  const contextWindow = readCount(record.context_window);
  const maxOutputTokens = readCount(record.max_output_tokens);
  const thinking = readThinking(recordOf(record.thinking));
  return {
    label: textOf(record.display_name ?? record.name) || id,
    protocol,
    inputModalities: readTexts(record.input_modalities) ?? ['text'],
    outputModalities: readTexts(record.output_modalities) ?? ['text'],
    ...(contextWindow ? { contextWindow } : {}),
    ...(maxOutputTokens ? { maxOutputTokens } : {}),
    ...(thinking ? { thinking } : {}),
    toolUse:
      protocol === 'anthropic-messages' ||
      (readTexts(record.supported_protocols) ?? []).includes('openai_chat_completions'),
  };
}

function readProtocol(id: string, protocol: unknown): WireProtocol | undefined {
  if (protocol === undefined || protocol === null || protocol === '') return tovinModelFallbackProtocol(id);
  // Only a missing protocol is filled in by id. One that is named but unknown, say 'grpc',
  // excludes the model instead.
  return protocol === 'openai-completions' || protocol === 'anthropic-messages' ? protocol : undefined;
}

/** Half of the data would let a run ask for a level without a budget, so it is all or nothing. */
function readThinking(record: JsonRecord): ModelOption['thinking'] {
  const named: unknown[] = Array.isArray(record.supported_levels) ? record.supported_levels : [];
  // Duplicates and unknown names go; the order of the answer stays.
  const supportedLevels = [...new Set(named)].filter(isThinkingLevel);
  const defaultLevel = supportedLevels.find((level) => level === record.default_level);
  const given = recordOf(record.budgets);
  const budgets = Object.fromEntries(
    supportedLevels.flatMap((level) => {
      // A budget of 0, a fraction or a numeric string counts as not given.
      const budget = readCount(given[level]);
      return budget ? [[level, budget]] : [];
    }),
  );
  // Levels low and high with default low and a budget for high alone give undefined. The default
  // 'off' needs no budget.
  if (!defaultLevel || (defaultLevel !== 'off' && !(defaultLevel in budgets))) return undefined;
  return { defaultLevel, supportedLevels, budgets };
}

function readTexts(value: unknown): string[] | undefined {
  if (!Array.isArray(value)) return undefined;
  // [' text ', 'text', 5] becomes ['text']: trimming comes before the removal of duplicates, and
  // what is no text drops out as empty.
  const texts = [...new Set(value.map(textOf).filter(Boolean))].slice(0, mostModalities);
  // Undefined rather than an empty list, so that the caller's `??` default applies.
  return texts.length > 0 ? texts : undefined;
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

const readCount = (value: unknown): number | undefined =>
  Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : undefined;

/**
 * Arrays pass as well; the named fields are then simply undefined.
 */
const recordOf = (value: unknown): JsonRecord =>
  typeof value === 'object' && value !== null ? (value as JsonRecord) : {};
