/** What a title says, when it may be the name of a file. In "Shot 2. The market" and "Version 1.5" no ending follows the dot. */
export function withoutFileEnding(title: string): string {
  return title.replace(/\.(?!\d+$)[a-z\d]{1,10}$/i, '');
}
