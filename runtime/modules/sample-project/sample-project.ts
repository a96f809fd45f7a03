/** The name of the project and its folder in every language: the home page finds the sample by it. */
export const SAMPLE_PROJECT_FOLDER_NAME = 'Sample Workflows';

/** The name of a file beside the folder of the packaged sample; its text changes with the sample's content. */
export const sampleReleaseFile = 'release.txt';

/** The canvases that the home page and the featured skills open, by their titles. */
export const sampleVevaviTitles = [
  'Product Ad Video',
  'Product Scenes',
  'Casting',
  'Storyboard',
  'Tidy the canvas',
] as const;
