// Requests that the menu of a card makes to the agent. They are English whatever the language of the window is.

export const reversePrompt = [
  'Analyze the selected image and write an English generation prompt that reproduces its subject, composition, camera, lighting, materials, and colors.',
  'Return only the analysis and prompt. Do not generate, transform, delete, or add anything to the asset library.',
].join('\n');

export function collectPrompt(versionId: string): string {
  return [
    'Save the selected image to the personal asset library.',
    `Process only this exact Asset Version ID: ${versionId}.`,
    'Use asset_catalog_collect. Do not regenerate, modify, or delete the source Vevavi asset, and preserve existing approval behavior.',
  ].join('\n');
}
