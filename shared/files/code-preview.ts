/** The largest file that gets a preview text; HTML files get one at any size. */
export const MAX_CODE_PREVIEW_BYTES = 2 * 1024 * 1024;

const languages: ReadonlyMap<string, string> = new Map([
  ['.py', 'Python'],
  ['.pyw', 'Python'],
  ['.html', 'HTML'],
  ['.htm', 'HTML'],
  ['.js', 'JavaScript'],
  ['.mjs', 'JavaScript'],
  ['.cjs', 'JavaScript'],
  ['.jsx', 'JSX'],
  ['.ts', 'TypeScript'],
  ['.mts', 'TypeScript'],
  ['.cts', 'TypeScript'],
  ['.tsx', 'TSX'],
  ['.css', 'CSS'],
  ['.scss', 'SCSS'],
  ['.json', 'JSON'],
  ['.md', 'Markdown'],
  ['.sh', 'Shell'],
  ['.bash', 'Shell'],
  ['.zsh', 'Shell'],
  ['.sql', 'SQL'],
  ['.yaml', 'YAML'],
  ['.yml', 'YAML'],
  ['.txt', 'TXT'],
  ['.csv', 'CSV'],
]);

export function codePreviewLanguage(fileName: string): string | undefined {
  const name = fileName.slice(Math.max(fileName.lastIndexOf('/'), fileName.lastIndexOf('\\')) + 1);
  const dot = name.lastIndexOf('.');
  // A leading dot hides a file, it does not begin an extension: ".zshrc" has none.
  return dot > 0 ? languages.get(name.slice(dot).toLowerCase()) : undefined;
}

export function isCodePreviewFile(fileName: string): boolean {
  return codePreviewLanguage(fileName) !== undefined;
}
