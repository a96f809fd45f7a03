import type { VevaviNodeWork } from '../../../shared/contracts/agent-commands.js';
import { cloneToolJson } from '../../kernel/tool-json.js';
import type { PendingVevaviExecution } from '../../modules/vevavi-agent/pending-vevavi-execution.js';
import type { VevaviReferenceContext, VevaviTargetContext } from '../../modules/vevavi-agent/vevavi-agent-context.js';

/** How many UTF-16 units the texts of cards may take in one prompt. */
export const vevaviAgentSemanticContextCharacterBudget = 100_000;

/** What a run is about. The model reads the members in this order. */
export interface VevaviRequest {
  contextVersion: 'ambrel.vevavi-request.v2';
  request: {
    scope: 'node' | 'main';
    action: string;
    description: string;
    requestedKind?: VevaviNodeWork['requestedKind'];
    generation?: VevaviNodeWork['generation'];
  };
  target?: VevaviTargetContext;
  inputs: ({ role: 'direct_reference' | 'user_selected' } & VevaviReferenceContext)[];
  pendingExecutions?: PendingVevaviExecution[];
}

export interface VevaviContextBudget {
  semanticCharacterLimit: number;
  semanticCharactersAvailable: number;
  semanticCharactersIncluded: number;
  truncated: boolean;
  truncatedFields?: string[];
}

/** A text of a card, with the place that it has in the request. */
interface SemanticField {
  path: string;
  text: string;
  replace(text: string): void;
}

/** A copy in which long texts are cut, so that none crowds out the others. */
export function applyVevaviSemanticTextBudget(
  request: VevaviRequest,
  semanticCharacterLimit = vevaviAgentSemanticContextCharacterBudget,
): VevaviRequest & { contextBudget: VevaviContextBudget } {
  const copy = cloneToolJson(request);
  const fields = semanticFields(copy);
  const lengths = fields.map(({ text }) => text.length);
  const allocations = semanticTextAllocations(lengths, semanticCharacterLimit);
  const cut = fields.filter((field, index) => {
    const isCut = allocations[index]! < field.text.length;
    if (isCut) field.replace(truncateSemanticText(field.text, allocations[index]!));
    return isCut;
  });
  const available = sum(lengths);
  return {
    ...copy,
    contextBudget: {
      semanticCharacterLimit,
      semanticCharactersAvailable: available,
      semanticCharactersIncluded: Math.min(available, semanticCharacterLimit),
      truncated: cut.length > 0,
      ...(cut.length > 0 && { truncatedFields: cut.map(({ path }) => path) }),
    },
  };
}

function semanticFields({ target, inputs }: VevaviRequest): SemanticField[] {
  const generation = target?.currentContent.previousGeneration;
  const generationPath = 'target.currentContent.previousGeneration';
  return [
    ...textField('target', target, 'description'),
    ...inputs.flatMap((input, index) => [
      ...textField(`inputs[${index}]`, input, 'description'),
      ...textField(`inputs[${index}].draft`, input.draft, 'prompt'),
    ]),
    ...textField(generationPath, generation, 'userIntent'),
    ...textField(generationPath, generation, 'effectivePrompt'),
  ];
}

function textField<Name extends string>(
  path: string,
  holder: { [K in Name]?: string } | undefined,
  name: Name,
): SemanticField[] {
  const text = holder?.[name];
  if (!holder || !text) return [];
  const replace = (next: string) => {
    holder[name] = next;
  };
  return [{ path: `${path}.${name}`, text, replace }];
}

/** How much each text gets. Short ones are kept whole; what they leave is shared by the long ones. */
export function semanticTextAllocations(lengths: readonly number[], budget: number): number[] {
  const allocations = lengths.map(() => 0);
  let remaining = Math.max(0, budget);
  let open = lengths.map((_, index) => index);
  while (open.length > 0 && remaining > 0) {
    const share = Math.floor(remaining / open.length);
    const fitting = open.filter((index) => lengths[index]! <= share);
    if (fitting.length === 0) {
      const rest = remaining - share * open.length;
      open.forEach((index, position) => {
        allocations[index] = share + (position < rest ? 1 : 0);
      });
      break;
    }
    for (const index of fitting) allocations[index] = lengths[index]!;
    remaining -= sum(fitting.map((index) => lengths[index]!));
    open = open.filter((index) => lengths[index]! > share);
  }
  return allocations;
}

/** Cuts from the middle: a text says most at its beginning, and often what it wants at its end. */
export function truncateSemanticText(value: string, limit: number): string {
  if (value.length <= limit) return value;
  if (limit <= 0) return '';
  const marker = `\n…[${value.length - limit} characters omitted; use vevavi_inspect if needed]…\n`;
  if (marker.length >= limit) return value.slice(0, limit);
  const available = limit - marker.length;
  const head = Math.ceil(0.7 * available);
  return `${value.slice(0, head)}${marker}${value.slice(value.length - (available - head))}`;
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
