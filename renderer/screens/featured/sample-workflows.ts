import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { IconName } from '../../app/ui/icon.js';

export interface SampleWorkflow {
  id: 'product' | 'casting' | 'ad';
  icon: IconName;
  /** The title of its canvas in the sample project, the same in every language. */
  vevaviTitle: string;
  title: MessageKey;
  detail: MessageKey;
  steps: readonly [MessageKey, MessageKey, MessageKey];
}

export const sampleWorkflows: readonly SampleWorkflow[] = [
  workflow('product', 'image', 'Product Scenes'),
  workflow('casting', 'agent', 'Casting'),
  workflow('ad', 'image', 'Product Ad Video'),
];

function workflow(id: SampleWorkflow['id'], icon: IconName, vevaviTitle: string): SampleWorkflow {
  const key = `projects.workflow.${id}` as const;
  return {
    id,
    icon,
    vevaviTitle,
    title: `${key}.title`,
    detail: `${key}.detail`,
    steps: [`${key}.step1`, `${key}.step2`, `${key}.step3`],
  };
}

const vevaviTitlesOfSkills: Readonly<Partial<Record<string, string>>> = {
  'organize-vevavi': 'Tidy the canvas',
  storyboard: 'Storyboard',
  'ai-product': 'Product Scenes',
  'generate-image': 'Casting',
  'generate-video': 'Product Ad Video',
};

/** The canvas of the sample project on which the skill can be tried. */
export function sampleVevaviOfSkill({ name, title }: { name: string; title: string }): string {
  return vevaviTitlesOfSkills[name] ?? title;
}
