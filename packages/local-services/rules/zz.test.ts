/*
 * Prints what `unknownIn` gives for each of some Chinese and English phrases; only a throw fails
 * the test.
 */
import { it } from 'vitest';
import { unknownIn } from '../media/illustrator/unknown-words.js';

it('x', () => {
  for (const w of [
    '一只在雪地里的狐狸',
    '一只在睡觉的猫',
    '一只正在跑的狗',
    '在海边的灯塔',
    '雪地里的狐狸',
    '一座在山上的小屋',
    '一只猫和一只在跑的狗',
    '两个在湖上的灯笼',
    '一只戴帽子的猫',
    '一只猫坐在窗台上',
    '海边的日落',
    'a fox in the snow',
    'a cat that sits on the moon',
  ])
    console.log(w, '|', unknownIn(w));
});
