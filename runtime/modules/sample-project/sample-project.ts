/** Of the project and its folder, in every language: the home page finds it by that. */
export const sampleProjectName = 'Sample Workflows';

/** Beside the folder of the packaged sample; changes with its content. */
export const sampleReleaseFile = 'release.txt';

/** The first canvas of a sample that has no package. */
export const firstSampleVevaviTitle = 'Product Ad Video';
