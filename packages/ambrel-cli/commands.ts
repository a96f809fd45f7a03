export type MediaKind = 'image' | 'video';

/** What a model makes, under the name of its command. */
export interface GenerationCommand {
  name: string;
  kind: MediaKind;
}

const imageCommands = [
  'qwen-image-edit',
  'seedream',
  'z-image',
  'nano-banana-edit',
  'midjourney',
  'firered-image-edit',
  'grok-imagine',
  'gpt-image',
  'removebg',
  'expandimage',
];

const videoCommands = [
  'kling',
  'kling-motion-control',
  'kling-v3-omni',
  'kling-O1',
  'wan-ai',
  'seedance',
  'seedance-25',
  'grok-imagine-video',
  'video-watermark-remover',
  'ai-video-enhancer',
  'sulphur2',
  'vidu-ai',
  'veo-ai',
  'happyhorse',
  'minimax-h3',
  'hailuo-ai',
];

export const generationCommands: readonly GenerationCommand[] = [
  ...imageCommands.map((name) => ({ name, kind: 'image' as const })),
  ...videoCommands.map((name) => ({ name, kind: 'video' as const })),
];

/** Models come and go faster than this program: one that it does not know is taken for one that makes images. */
export function findCommand(name: string): GenerationCommand {
  return generationCommands.find((command) => command.name === name) ?? { name, kind: 'image' };
}
