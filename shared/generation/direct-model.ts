export const generationOptionNames = [
  'aspect-ratio',
  'image-size',
  'video-size',
  'resolution',
  'quality',
  'output-format',
  'tool',
  'duration',
  'generate-audio',
  'batch',
] as const;
export type GenerationOptionName = (typeof generationOptionNames)[number];

/** All values are texts, numbers and booleans too: they become arguments of a command line. */
export interface DirectModelOption {
  readonly name: GenerationOptionName;
  readonly values: readonly string[];
  readonly defaultValue: string;
}

/** A model that generates media on the canvas without the agent, by one subcommand of the Ambrel CLI. */
export interface DirectModel {
  readonly id: string;
  readonly label: string;
  readonly descriptionKey: string;
  readonly command: string;
  readonly modelValue?: string;
  /** Absent for images. */
  readonly mediaType?: 'video';
  readonly acceptsImages: boolean;
  readonly maxImages: number;
  readonly acceptsVideos?: boolean;
  readonly maxVideos?: number;
  readonly acceptsAudios?: boolean;
  readonly maxAudios?: number;
  /** Absent means required. */
  readonly promptRequired?: false;
  /** The options in the order in which the user sees them. */
  readonly options: readonly DirectModelOption[];
}

type DirectModelEntry = Omit<DirectModel, 'descriptionKey' | 'acceptsImages' | 'acceptsVideos' | 'acceptsAudios'>;

/** Completes a catalog entry with what follows from it. */
export function directModel(entry: DirectModelEntry): DirectModel {
  const { id, maxImages, maxVideos, maxAudios } = entry;
  return {
    ...entry,
    descriptionKey: `directModel.${id}.description`,
    acceptsImages: maxImages > 0,
    ...(maxVideos !== undefined && { acceptsVideos: maxVideos > 0 }),
    ...(maxAudios !== undefined && { acceptsAudios: maxAudios > 0 }),
  };
}

/** An option whose default is its first value, unless another one is named. */
export function choice(
  name: GenerationOptionName,
  values: readonly [string, ...string[]],
  defaultValue = values[0],
): DirectModelOption {
  return { name, values, defaultValue };
}

const wholeNumbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => from + index);

/** "4s", "5s" and so on. */
export const seconds = (from: number, to: number) => wholeNumbers(from, to).map((second) => `${second}s`);

export const duration = (from: number, to: number, defaultSeconds: number): DirectModelOption => ({
  name: 'duration',
  values: seconds(from, to),
  defaultValue: `${defaultSeconds}s`,
});

/** How many results one run makes. */
export const batch: DirectModelOption = { name: 'batch', values: wholeNumbers(1, 16).map(String), defaultValue: '1' };
