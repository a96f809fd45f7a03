// What a film is to have besides its pictures, in all languages: "with quiet piano and subtitles".

const instruments =
  'music|soundtrack|score|piano|guitar|violin|cello|strings|drums|\\p{L}*musik|klavier|gitarre|geige|musique|guitare|violon|música|guitarra|violín';
const texts = 'subtitles|captions|voice-?over|narration|untertiteln?|sous-titres|subtítulos';
/** "A man with a guitar" is seen in the film. */
const articles =
  'an|a(?! (?:soundtrack|score|voice))|the|his|her|its|their|my|our|no|ein\\p{L}*|une?|les?|una?|el|su|son|mon';
const thing = `(?:(?!(?:${articles})\\s)[\\p{L}'’-]+\\s+){0,3}?(?:${instruments}|${texts}|brief|script)(?: \\p{L}+(?=$|[.,]))?(?!\\p{L})`;
const joined = '(?:with|plus|add|set to|accompanied by|mit|avec|con|and|und|et|y)';

export const company = new RegExp(
  [
    `(?:(?:[,;.]\\s*(?:${joined}\\s+)?|\\s+${joined}\\s+)${thing})+`,
    '(?:^|[，,。！；、\\s])(?:请|最好|还|也|再|并)*(?:(?:需?要有?|带有?|配有?|加入?|添加|有|用)上?[^，,。！；、]{0,16}(?:音乐|配乐|[琴舞]曲|BGM|字幕|旁白|配音)|配上?[^，,。！；、]{0,6}(?:琴|吉他|古筝|二胡|笛子))(?:声|伴奏)?(?=[，,。！；、\\s]|$)|(?:带有?|配有?|有)[^，,。的]{0,12}(?:音乐|配乐|字幕|旁白)的',
    '[、。]?[^、。の]{0,12}(?:音楽|BGM|ピアノ|ギター|字幕|ナレーション)(?:付き|つき|入り)(?:[での])?',
  ].join('|'),
  'giu',
);
export const music = new RegExp(`${instruments}|音[乐楽]|配乐|曲|BGM|琴|吉他|古筝|二胡|笛子|ピアノ|ギター`, 'iu');
export const spokenOrWritten = new RegExp(`${texts}|字幕|旁白|配音|ナレーション`, 'iu');
