import type { ChatPart } from '../service-script.js';
import { type LibraryView, type Material, materialKinds } from './application-blocks.js';
import type { Language } from './languages/english.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

/** Puts the selected materials on the canvas. Other words get `undefined`. */
export function placeMaterials(task: Task, words: string): ChatPart[] | undefined {
  const { library, language } = task;
  if (!library?.isSelection || !language.wishes.place.test(words) || language.grammar.refusal.test(words)) {
    return undefined;
  }
  const placed = resultsOf(task, tools.place).length;
  if (placed > 0) return [{ text: language.say.cardsDone(placed) }];
  return library.materials.flatMap(({ versionId }) => callTool(task, tools.place, { versionId }) ?? []);
}

/**
 * Counts what the user has selected or sees in the material library, or finds what may lie there twice. Words about other work
 * get `undefined`.
 */
export function takeStock({ library, language }: Task, words: string): string | undefined {
  const { wishes, say } = language;
  const wantsStock = wishes.stock.test(words);
  if (!library) return undefined;
  if (!wantsStock && !wishes.duplicates.test(words)) return wishes.materials.test(words) ? say.inLibrary : undefined;
  const found = library.materials.length > 0 ? describe(library, wantsStock, language) : [say.noMaterials];
  return [...found, ...(library.isPart ? [say.mayHoldMore] : [])].join('\n\n');
}

function describe({ materials }: LibraryView, wantsStock: boolean, language: Language): string[] {
  const { say, colon } = language;
  const list = (lines: [name: string, count: number][]) =>
    lines.map(([name, count]) => `- ${name}${colon}${count}`).join('\n');
  const duplicates = duplicatesIn(materials).map((same): [string, number] => [same[0]!.name, same.length]);
  const about = duplicates.length > 0 ? [say.duplicates, list(duplicates)] : [say.noDuplicates];
  const looked = say.materials(materials.length);
  if (!wantsStock) return [looked, ...about];
  const counts = materialKinds.map((kind): [string, number] => [
    say.kinds[kind],
    materials.filter((material) => material.kind === kind).length,
  ]);
  const stock = list([
    ...counts.filter(([, count]) => count > 0),
    [say.favorites, materials.filter(({ isFavorite }) => isFavorite).length],
    [say.uncollected, materials.filter(({ isCollected }) => !isCollected).length],
  ]);
  return [looked, stock, ...about];
}

/** Materials of equal name and size, first those that take up most for nothing. */
function duplicatesIn(materials: readonly Material[]): Material[][] {
  const wasted = (same: Material[]) => (same.length - 1) * same[0]!.bytes;
  const groups = new Map<string, Material[]>();
  for (const material of materials) {
    const key = `${material.bytes} ${material.name}`;
    groups.set(key, [...(groups.get(key) ?? []), material]);
  }
  return [...groups.values()].filter(({ length }) => length > 1).sort((one, other) => wasted(other) - wasted(one));
}
