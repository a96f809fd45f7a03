/*
 * Answers wishes about the material library, either with tool calls that place selected materials
 * on the canvas or with a text of counts and likely duplicates. Regular expressions for several
 * languages decide what the words want, and `undefined` hands them back to the caller. Placing
 * takes two rounds, first the calls and then closing words drawn from their results. The text
 * needs no tool, as it is made from the materials that the task holds.
 */
import type { ChatPart } from '../service-script.js';
import { type LibraryView, type Material, materialKinds } from './application-blocks.js';
import { groupsBy } from './groups-by.js';
import type { Language } from './languages/english.js';
import type { Task } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, tools } from './tool-results.js';

// What people want of a library, in all languages.
const stock =
  /inventory|take stock|overview|review|how many|盘点|清点|统计|多少|几[个张段]|棚卸し|一覧|いくつ|何[個枚本]|bestand|inventur|übersicht|überblick|wie viele|inventaire|aperçu|combien|inventario|recuento|cuánt/i;
const duplicates = /duplic|duplikat|twice|重复|相同|重複|同じ|doppelt|dublette|doublon|en double|repetid/i;
/**
 * In the European languages the preposition may stand anywhere before the canvas on the same line,
 * "put these on my canvas"; in Chinese it stands directly before it, in Japanese directly after.
 */
const toCanvas =
  /\b(?:on|onto|to|auf|sur|en|al)\b.*(?:canvas|board|leinwand|canevas|lienzo)|[到在]画布|キャンバス[にへ]/i;
/**
 * The lookbehind keeps "input" from counting as "put". Word ends stay open, so that "zeig" finds
 * "zeigen" too.
 */
const tending =
  /(?<!\p{L})(?:show|see|get|find|search|look for|which|where|put|move|rename|delete|remove|zeig|such|welche|verschieb|lösch|montre|trouve|cherche|quel|où|mets|déplace|supprime|muestra|busca|encuentra|cuál|dónde|mueve|borra)|[ck]ollec[ct]|favou?rit|sammlung|colecci|找|搜|显示|看看|哪|放[进到入]|移[到动]|改名|删|收藏|見せ|探|検索|ど[のれ]|入れ|移し|消し|削除|コレクション|お気に入り/iu;

/** Puts the selected materials on the canvas. Other words get `undefined`. */
export function placeMaterials(task: Task, words: string): ChatPart[] | undefined {
  const { library, language } = task;
  if (!library?.isSelection || !toCanvas.test(words) || language.grammar.refusal.test(words)) return undefined;
  // Any result means that the calls were made in an earlier round. The number told is that of the
  // results, not of the selected materials.
  const placed = resultsOf(task, tools.place).length;
  if (placed > 0) return [{ text: language.say.cardsDone(placed) }];
  return library.materials.flatMap(({ versionId }) => callTool(task, tools.place, { versionId }) ?? []);
}

/**
 * Counts what the user has selected or sees in the material library, or finds what may lie there twice. Words about other work
 * get `undefined`.
 */
export function takeStock({ library, language }: Task, words: string): string | undefined {
  const { say } = language;
  const wantsStock = stock.test(words);
  if (!library) return undefined;
  // Asking for duplicates alone is enough to go on, but then `describe` leaves out the counts by
  // kind.
  if (!wantsStock && !duplicates.test(words)) return tending.test(words) ? say.inLibrary : undefined;
  const found = library.materials.length > 0 ? describe(library, wantsStock, language) : [say.noMaterials];
  return [...found, ...(library.isPart ? [say.mayHoldMore] : [])].join('\n\n');
}

function describe({ materials }: LibraryView, wantsStock: boolean, language: Language): string[] {
  const { say, colon } = language;
  const list = (lines: [name: string, count: number][]) =>
    lines.map(([name, count]) => `- ${name}${colon}${count}`).join('\n');
  // The number is that of all copies, not of the spare ones: three files alike give 3.
  const found = duplicatesIn(materials).map((same): [string, number] => [same[0]!.name, same.length]);
  const about = found.length > 0 ? [say.duplicates, list(found)] : [say.noDuplicates];
  const looked = say.materials(materials.length);
  if (!wantsStock) return [looked, ...about];
  const counts = materialKinds.map((kind): [string, number] => [
    say.kinds[kind],
    materials.filter((material) => material.kind === kind).length,
  ]);
  // Kinds without materials are left out, while the last two lines stand even at 0. A favorite is
  // counted under its kind as well, so the lines need not add up to the total.
  const counted = list([
    ...counts.filter(([, count]) => count > 0),
    [say.favorites, materials.filter(({ isFavorite }) => isFavorite).length],
    [say.uncollected, materials.filter(({ isCollected }) => !isCollected).length],
  ]);
  return [looked, counted, ...about];
}

/** Materials of equal name and size, first those that take up most for nothing. */
function duplicatesIn(materials: readonly Material[]): Material[][] {
  // One copy is worth its space: three of 2 MB waste 4 MB and come before two of 3 MB, which waste
  // 3.
  const wasted = (same: Material[]) => (same.length - 1) * same[0]!.bytes;
  // The size comes first because a number holds no space, so a name with spaces cannot make two
  // different pairs look equal.
  const groups = groupsBy(materials, ({ bytes, name }) => `${bytes} ${name}`);
  return groups.filter(({ length }) => length > 1).sort((one, other) => wasted(other) - wasted(one));
}
