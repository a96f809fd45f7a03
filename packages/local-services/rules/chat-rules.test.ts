/*
 * Plays conversations on a practice canvas and checks what the rules answer, which tools they call
 * and what lies on the canvas afterwards. A test sets up the canvas with cards, form answers,
 * interruptions or another maker of pictures, sends words through `say`, and then reads `calls`,
 * `turns`, `cards` and `edges`. This state lasts from one `say` to the next, so the order of
 * messages matters, and tests empty `calls` where only what follows is to count. Blocks that an
 * application would add to the words are built by `selection` and `shown` and simply appended to
 * the wish. One test goes round the canvas and hands the messages of a protocol to `answerByRules`
 * directly.
 */
import { describe, expect, it } from 'vitest';
import { type ChatProtocol, readChatRequest, records } from '../chat/chat-request.js';
import { forwardedPictures } from '../media/forwarded-pictures.js';
import { illustrator } from '../media/picture-maker.js';
import { PracticeCanvas } from '../testing/practice-canvas.js';
import { answerByRules } from './chat-rules.js';
import { boundsOf } from './lay-out-cards.js';

/**
 * Ids follow the position in the argument list: the first card is `n1`, the second `n2`. Cards on
 * a fresh canvas are numbered the same way, so tests that fill both select the first cards of the
 * canvas in their order; another order would point at the wrong cards. Called with nothing, it
 * still writes the block, with an empty list, which stands for a selection that has been cleared.
 */
const selection = (...cards: { title: string; description: string; assets?: object[]; draft?: object }[]) => {
  const inputs = cards.map((card, index) => ({ role: 'user_selected', nodeId: `n${index + 1}`, ...card }));
  const request = { contextVersion: 'ambrel.vevavi-request.v2', request: { scope: 'main' }, inputs };
  return `\n\n[AMBREL_VEVAVI_REQUEST]\n${JSON.stringify(request)}\n[/AMBREL_VEVAVI_REQUEST]`;
};
/**
 * The calls with their arguments, taken from the turns, while `canvas.calls` holds names alone.
 * Emptying `canvas.calls` does not shorten this list, since the turns stay.
 */
const callsOf = ({ turns }: PracticeCanvas) => turns.flatMap((turn) => (turn.role === 'assistant' ? turn.calls : []));
/**
 * Looks from the end, so after several orders it gives the latest. It is undefined as long as no
 * `ambrel_cli` call was made, and tests use that to show that nothing was paid for.
 */
const promptOf = (canvas: PracticeCanvas) => callsOf(canvas).findLast(({ name }) => name === 'ambrel_cli')?.arguments;
/** The steps of all plans that the user was asked about. */
const formsOf = (canvas: PracticeCanvas) => callsOf(canvas).flatMap((call) => records(call.arguments.steps));
/**
 * Appended to a wish, after the selection if there is one, to see whether the answer ends with a
 * title for the conversation.
 */
const titleRequest = '\n\n[AMBREL_SESSION_TITLE_REQUEST]\nrefine=true\n[/AMBREL_SESSION_TITLE_REQUEST]';

/** Pictures of a real model, which can show whatever was asked for. */
const ofModel = { ...illustrator, canChange: () => true, unknownIn: () => undefined };
/** One whose user has everything made at once. */
const automaticCanvas = (pictures = illustrator) =>
  Object.assign(new PracticeCanvas(), { pictures, answer: { executionMode: 'automatic', values: {} } });

describe('a board of ideas', () => {
  // The heading keeps just the subject. From "Make a board of 4 ideas for a birthday party" the
  // order and the number go, "a birthday party" stays, and the 4 shows up as the number of idea
  // cards.
  it.each([
    ['Make a board of 4 ideas for a birthday party', 'Ideas: a birthday party', 'The board is ready'],
    ['给我的咖啡店想4个点子', '创意：我的咖啡店', '创意板做好了'],
    ['Sammle 4 Ideen für ein Sommerfest!', 'Ideen: ein Sommerfest', 'Die Tafel steht'],
    ["Réunis 4 idées pour une fête d'été", "Idées : une fête d'été", 'Le tableau est prêt'],
    ['Reúne 4 ideas para una fiesta', 'Ideas: una fiesta', 'El tablero está listo'],
    ['夏のパーティーのアイデアを4つ出して', 'アイデア：夏のパーティー', '4個のアイデア'],
  ])('answers "%s" in its language', (wish, heading, answer) => {
    const canvas = new PracticeCanvas();
    // A card that was there before must stay at 0, 0, which the last line checks. It also shifts
    // the positions: the heading is `cards[1]`, and the total is this card, the heading and four
    // ideas.
    const old = canvas.add({ width: 900 });
    expect(canvas.say(wish)).toContain(answer);
    expect(canvas.calls.filter((name) => name === 'request_user_interaction')).toHaveLength(1);
    expect(canvas.cards[1]?.title).toBe(heading);
    expect(canvas.cards).toHaveLength(1 + 1 + 4);
    // All of them in one turn, so that the application puts them in rows at once, and nothing is moved later.
    expect(canvas.turns.filter(({ role }) => role === 'assistant')).toHaveLength(3);
    // Compared as a set, so the number of calls does not matter but any other tool would fail the
    // test, moving cards included.
    expect(new Set(canvas.calls)).toEqual(new Set(['request_user_interaction', 'vevavi_create_node']));
    expect(old).toMatchObject({ x: 0, y: 0 });
  });

  // Six, written as a word, is the size of the board and no order for six pictures: the heading
  // card is followed by six idea cards. The subject is found before or behind the number, and
  // without the comma that separates them.
  it.each([
    ['Make a mood board with six pictures for the bakery film', 'Ideas: the bakery film'],
    ['A mood board for our bakery, six pictures', 'Ideas: our bakery'],
    ['做一个情绪板，六张图，主题是面包店', '创意：面包店'],
    ['给面包店的短片做一个情绪板，六张图', '创意：面包店的短片'],
  ])('takes the number of pictures in "%s" for the size of the board', (wish, heading) => {
    const canvas = new PracticeCanvas();
    canvas.say(wish);
    expect(canvas.cards[0]?.title).toBe(heading);
    expect(canvas.cards).toHaveLength(1 + 6);
  });

  it('follows the form, and what the user says in between', () => {
    const canvas = new PracticeCanvas();
    // Values of a form are keyed by step and field, and numbers come as strings. This form asks
    // for three ideas about tea, although the wish names neither a number nor a topic.
    canvas.answer = { status: 'submitted', values: { 'board.topic': 'Tea', 'board.count': '3' } };
    // Said after the form was opened, this outranks its topic: the heading card reads "coffee" and
    // not "Tea", while the number from the form still holds.
    canvas.interruptions.set(1, 'Make them about coffee');
    canvas.interruptions.set(5, '[USER_STEERING]\nalso add the price\n[/USER_STEERING]');
    canvas.say('Ideas, please');
    const texts = canvas.cards.map(({ text }) => text);
    expect(texts[0]).toBe('coffee');
    // Position 0 is the heading and 1 to 3 are the ideas, so from 4 on there must be exactly one
    // card, the one that the second interruption asked for, without the tags around it.
    expect(texts.slice(4)).toEqual(['also add the price']);
  });

  // These words come at the same point as the wish for the price in the test before, but they
  // carry no content. They must not end up on a card: the heading and three ideas are all there
  // is.
  it.each([
    ['Make a board of 3 ideas for a film', 'Go on'],
    ['Sammle 3 Ideen für einen Film', 'Bitte weiter!'],
    ['给我的咖啡店想3个点子', '继续'],
  ])('adds nothing to "%s" after "%s"', (wish, words) => {
    const canvas = new PracticeCanvas();
    canvas.interruptions.set(5, words);
    canvas.say(wish);
    expect(canvas.cards).toHaveLength(3 + 1);
  });

  it.each([
    ['Add a card: milk', 'Thank you', 'Go on'],
    ['加一张卡片：牛奶', '谢谢', '继续'],
  ])('adds no card to that of "%s" after "%s" and "%s"', (...talk) => {
    // `talk` is the whole row, the wish and both replies, and each is a message of its own. The
    // wish is done after the first, so "Go on" finds nothing left to do and must not make the same
    // card again.
    const canvas = new PracticeCanvas();
    for (const words of talk) canvas.say(words);
    expect(canvas.cards).toHaveLength(1);
  });

  it('stops when told to, and turns to another wish', () => {
    const stopped = new PracticeCanvas();
    stopped.interruptions.set(1, 'Stop, please');
    // The stop comes before the first card is made, so nothing has to be cleared away and the
    // canvas stays empty.
    expect(stopped.say('Ideas for a film')).toContain('stopped');
    expect(stopped.cards).toHaveLength(0);

    const turned = new PracticeCanvas();
    // By now the board is there: a heading and five ideas, since the wish names no number. The new
    // wish takes over, so the answer speaks of tidying six cards and no longer of the board.
    turned.interruptions.set(7, 'Just tidy up the canvas');
    expect(turned.say('Ideas for a film')).toContain('6 cards are in order');
    expect(turned.overlaps()).toEqual([]);
  });

  it('says so when the user declines or a tool fails', () => {
    const canvas = new PracticeCanvas();
    // A refusal and a failure both come back as plain text in place of the values of the form, and
    // can be told apart by their words alone. The refusal is answered with calm words, the failure
    // is repeated to the user, and neither leaves a card.
    canvas.answer = 'The user declined the operation';
    expect(canvas.say('Ideas for a film')).toContain('leave everything');
    canvas.answer = 'The disk is full';
    expect(canvas.say('Ideas for a film')).toContain('The disk is full');
    expect(canvas.cards).toEqual([]);
  });

  it('uses only the tools that are offered', () => {
    // Without a tool for cards the ideas are still given, as a Markdown list in the answer. With
    // that tool but without the one for forms, the board is made at once, unasked; a form here
    // would be a call to something that was not offered.
    expect(new PracticeCanvas([]).say('Ideas for a film')).toContain('- **The mood**');
    const canvas = new PracticeCanvas(['vevavi_create_node']);
    expect(canvas.say('Ideas for a film')).toContain('The board is ready');
    expect(new Set(canvas.calls)).toEqual(new Set(['vevavi_create_node']));
  });
});

describe('a film', () => {
  it.each([
    ['Plan a 30-second film about a lighthouse keeper, with brief, script and eight shots', 'a lighthouse keeper'],
    ['A 30 second film about a baker who opens before dawn.', 'a baker who opens before dawn'],
    ['Plane einen Film über einen Leuchtturm', 'Leuchtturm'],
    ['Prépare un film sur un phare', 'un phare'],
    ['Planea una película sobre un faro', 'un faro'],
    ['做一个关于灯塔的分镜', '灯塔'],
    ['做一个关于灯塔的30秒短片', '灯塔'],
    ['灯台についての映画を考えて', '灯台'],
  ])('is planned in three answers, of which none moves a card: %s', (wish, topic) => {
    const canvas = new PracticeCanvas();
    expect(canvas.say(wish)).toMatch(/8/);
    // Eleven calls and the closing words fit into three answers only if the cards are ordered
    // together and not one by one.
    expect(canvas.turns.filter(({ role }) => role === 'assistant')).toHaveLength(3);
    // Eight shots and two more cards, then one call for the edges. The shots come first, so
    // `at(-2)` is the look, which names the topic, and `at(-1)` is the script. Other tests count
    // on this order when they take the shots with `slice(0, -2)`.
    expect(canvas.calls).toEqual([...Array(2 + 8).fill('vevavi_create_node'), 'vevavi_connect']);
    // The card may begin the topic with a capital, as in "A lighthouse keeper" for "a lighthouse
    // keeper", so both sides are compared in lower case.
    expect(canvas.cards.at(-2)?.text.toLowerCase()).toContain(`**${topic.toLowerCase()}**`);
    expect(canvas.edges).toHaveLength(6);
  });

  // A story of two events has to fill eight shots. The second shot shows a detail of the subject,
  // the third the first event and the last one the end. The second event has lost its subject
  // behind the comma, "comes to rest under a lantern", and gets it back: "A paper boat comes to
  // rest under a lantern."
  it.each([
    [
      '做一支 20 秒的短片：一只纸船在雨里漂过老街，最后停在灯笼下。要有音乐。',
      ['离得很近，先看到纸船的一个细节，还看不到全貌。', '一只纸船在雨里漂过老街。', '一只纸船最后停在灯笼下。'],
    ],
    [
      'A 20 second film: a paper boat drifts through the rain, and comes to rest under a lantern',
      [
        'Very close, a first detail of a paper boat. We do not see the whole yet.',
        'A paper boat drifts through the rain.',
        'A paper boat comes to rest under a lantern.',
      ],
    ],
  ])('tells the story that was told: %s', (wish, seen) => {
    const canvas = new PracticeCanvas();
    canvas.say(wish);
    // The first line of a shot says what is seen; what follows it, such as the length, is not
    // compared here.
    const shots = canvas.cards.slice(0, -2).map(({ text }) => text.split('\n')[0]);
    expect([shots[1], shots[2], shots[7]]).toEqual(seen);
  });

  it.each([
    '做一个分镜：一位客人走进茶馆。老板给他泡了一壶茶。月亮升起来了。',
    '一位客人走进茶馆。老板给他泡了一壶茶。月亮升起来了。请为这个故事做三个镜头的分镜',
    'Make a storyboard: a guest comes into the tea house. The host makes tea. The moon rises.',
    'A guest comes into the tea house. The host makes tea. The moon rises. Make a three-shot storyboard of it',
  ])('tells all of the story: %s', (wish) => {
    const canvas = new PracticeCanvas();
    canvas.say(wish);
    const script = canvas.cards.at(-1)?.text ?? '';
    // The script has a line for each shot, so the `s` flag lets `.*` run across line breaks. The
    // pattern asks for the three sentences in the order of the story, and its `$` for the last of
    // them to close the script, whatever was put in between.
    expect(script).toMatch(
      /一位客人走进茶馆。.*老板给他泡了一壶茶。.*月亮升起来了。$|A guest comes .*The host .*The moon rises\.$/s,
    );
    // Where the wish names three shots, the three sentences fill them exactly. Without a number
    // there are eight, and the story must still be told in full.
    expect(script.split('\n')).toHaveLength(/三个|three/.test(wish) ? 3 : 8);
  });

  it.each([
    ['Make a 20 second film', 'a lighthouse', 'A lighthouse'],
    ['做个20秒的短片吧', '关于我奶奶', '我奶奶'],
  ])('is about what was answered: %s', (wish, answer, topic) => {
    const canvas = new PracticeCanvas();
    canvas.say(wish);
    // Without a topic the first message leads to a question and to no card. The next message is
    // then the topic, even if it is two words with no order in them; "关于我奶奶" loses its "关于" on the
    // way.
    expect(canvas.cards).toEqual([]);
    canvas.say(answer);
    expect(canvas.cards.at(-2)?.text).toContain(`**${topic}**`);
  });

  it.each([
    ['为每个节点画一张图', '做一个分镜', /^这部短片讲什么/],
    ['Draw a hedgehog', 'Make a storyboard', /^What should the film be about/],
  ])('is not about an order of which nothing came: %s', (order, wish, question) => {
    // This order comes to nothing, so no call is made. Its words still stand in the conversation,
    // directly before a film without a topic, and must not be taken for that topic: the rules have
    // to ask.
    const canvas = new PracticeCanvas();
    canvas.say(order);
    expect(canvas.say(wish)).toMatch(question);
    expect(canvas.calls).toEqual([]);
  });

  // Sixty seconds are granted as they were asked for, but ten minutes are too much for eight
  // shots, and the film gets 30 seconds. The answer must name the length that was really planned.
  it.each([
    ['A 20 second film about a fox', 20],
    ['做一个关于灯塔的60秒短片', 60],
    ['A 10 minute film about a fox', 30],
  ])('lasts as long as was asked for, if so few shots can: %s', (wish, seconds) => {
    const canvas = new PracticeCanvas();
    expect(canvas.say(wish)).toContain(String(seconds));
    // The length closes the text of a shot, as in "4 s*" or "4 秒*". A shot without one gives
    // `NaN`, which spoils the whole sum, so the comparison below also proves that each shot has a
    // length.
    const shots = canvas.cards.slice(0, -2).map(({ text }) => Number(/(\d+) ?(?:s|秒)\*$/.exec(text)?.[1]));
    expect(shots.reduce((sum, length) => sum + length)).toBe(seconds);
  });

  // The number may be a digit or a word, in front of "shots" or joined to it as in "three-shot".
  // It is kept even if the story has more events, as with the fox and the hat, and it ends at
  // twelve: 40 shots become 12.
  it.each([
    ['A storyboard with 5 shots about a paper boat', 5, 'A paper boat'],
    [
      'a three-shot storyboard: a fox finds a hat, and loses it, and finds it again, and sleeps',
      3,
      'A fox finds a hat',
    ],
    ['做一个5个镜头的分镜，讲一只纸船', 5, '一只纸船'],
    ['做一个六格分镜，讲一封丢失的信', 6, '一封丢失的信'],
    ['20秒短片，十二个镜头：一只纸船在雨里漂过老街，最后停在灯笼下', 12, '一只纸船在雨里漂过老街'],
    ['A storyboard of 40 shots about a fox', 12, 'A fox'],
    ['Ein Storyboard mit fünf Einstellungen über einen Fuchs', 5, 'Fuchs'],
    ['Un storyboard de cinq plans sur un renard', 5, 'Un renard'],
    ['Un storyboard de 5 planos sobre un zorro', 5, 'Un zorro'],
    ['5カットの絵コンテ、雪の中のキツネ', 5, '雪の中のキツネ'],
  ])('has as many shots as were asked for, if there are so many: %s', (wish, count, topic) => {
    const canvas = new PracticeCanvas();
    expect(canvas.say(wish)).toContain(String(count));
    const [look, script] = canvas.cards.slice(-2);
    const shots = canvas.cards.slice(0, -2);
    // The closing stars are left out on purpose: the look may go on after the expected words, as
    // with the fox that also loses its hat.
    expect(look?.text).toContain(`**${topic}`);
    expect(shots).toHaveLength(count);
    // Each line of the script starts with something like a number; cutting it at the first blank
    // leaves the sentence. These must equal the first lines of the shots in number, order and
    // wording, so the script and the shot cards cannot drift apart.
    expect(shots.map(({ text }) => text.split('\n')[0])).toEqual(
      script?.text.split('\n').map((line) => line.slice(line.indexOf(' ') + 1)),
    );
  });

  it.each([
    ['A 20 second film about a fox with quiet piano and subtitles', 'A fox'],
    ['做一个20秒的短片：一只纸船在雨里漂过老街，配上安静的钢琴，加字幕', '一只纸船在雨里漂过老街'],
    ['做一个带字幕和配乐的20秒短片，讲一只狐狸', '一只狐狸'],
  ])('gets its music, and no subtitles into its shots: %s', (wish, topic) => {
    const canvas = new PracticeCanvas();
    expect(canvas.say(wish)).toContain('Morning Mist');
    expect(canvas.cards.map(({ text }) => text).join()).toContain(`**${topic}**`);
    // The last answer names the track, while the shots and the subtitles are spoken of earlier or
    // later in the talk, so what the assistant has said is joined before the search.
    const said = canvas.turns.map(({ role, text }) => (role === 'assistant' ? text : '')).join('');
    expect(said).toMatch(/8 (?:shots|个镜头).*(?:subtitles|字幕)/s);
    // Music and subtitles are wishes about the film as a whole. If they stayed in the topic, every
    // shot would show a piano, so the texts of the cards are searched for both.
    expect(canvas.cards.map(({ text }) => text).join()).not.toMatch(/piano|subtitle|钢琴|字幕/);
  });
});

describe('other wishes', () => {
  // The words behind the colon are the text. With three cards they are split at the commas, one
  // for each card; "Create a note about pricing" has no colon and keeps what follows "about".
  it.each([
    ['Add a card: sort the mail', ['sort the mail']],
    ['Add 3 cards: milk, eggs, bread', ['milk', 'eggs', 'bread']],
    ['添加卡片：给印刷厂打电话', ['给印刷厂打电话']],
    ['Create a note about pricing', ['pricing']],
  ])('%s', (wish, texts) => {
    const canvas = new PracticeCanvas();
    canvas.say(wish);
    expect(canvas.cards.map(({ text }) => text)).toEqual(texts);
  });

  // The last column counts cards: 10 are the eight shots, the look and the script of a film, 0
  // means that nothing was made. Changes to shots leave the 10 as they are and get advice on how
  // to do it by hand. Two rows point the other way: a film about "a lost picture" is no complaint
  // about a lost picture, and a sentence that begins as a question still ends as an order for a
  // film of 60 seconds.
  it.each([
    [['A film about a fox in the snow, 20 seconds', 'Make it 5 shots'], 'double-click its card', 10],
    [['做一个20秒的短片，讲一只狐狸', '改成5个镜头'], '双击节点', 10],
    [['A film about a fox in the snow, 20 seconds', 'Add two more shots'], 'yours to change', 10],
    [['做一个20秒的短片，讲一只狐狸', '把第三个镜头拉长一点'], '可以自己改', 10],
    [['A 20 second film about a lost picture'], '8 shots', 10],
    [['My picture disappeared'], 'lies on the canvas', 0],
    [['我的图片不见了'], '都在画布上', 0],
    [['The picture is blurry'], 'Select the picture', 0],
    [['图片有点模糊'], '请先在画布上选中', 0],
    [['谢谢你，画得真好'], '不客气', 0],
    [['Remove the music'], 'delete nothing', 0],
    [['关掉音乐'], '不会自己删除', 0],
    [['switch to dark mode'], 'Settings', 0],
    [['把语言换成英文'], '设置', 0],
    [["What's the best way to learn drawing?"], 'cannot answer', 0],
    [['分镜是什么意思？'], '回答不了', 0],
    [['为什么猫怕水，做成一分钟的短片'], '60 秒', 10],
    [['The picture is too small'], 'Drag a corner', 0],
    [['这些图片太大了'], '拖动节点的角', 0],
    [['Put the cards in one row'], 'still empty', 0],
    [['把图片排成一行'], '还是空的', 0],
  ])('takes no question, and no wish about shots and cards, for a new picture: %j', (talk, answer, cards) => {
    const canvas = new PracticeCanvas();
    // The messages are sent in their order, each knowing those before it, but only the answer to
    // the last is looked at.
    expect(talk.map((words) => canvas.say(words)).at(-1)).toContain(answer);
    expect(canvas.cards).toHaveLength(cards);
  });

  it.each([
    ['Align these two cards', 'Select them', '2 cards'],
    ['把这两张卡片对齐', '请先选中', '2 个节点'],
  ])('asks which cards are meant, where there are others: %s', (wish, question, done) => {
    const canvas = new PracticeCanvas();
    canvas.add({ x: 5 });
    canvas.add({ x: 9 });
    // With exactly two cards on the canvas "these two" needs no selection. The third card makes
    // the words unclear, so the same wish now gets a question.
    expect(canvas.say(wish)).toContain(done);
    canvas.add({ x: 14 });
    // A copy is needed because the canvas may change its cards in place; comparing them with
    // themselves would prove nothing.
    const before = structuredClone(canvas.cards);
    expect(canvas.say(wish)).toContain(question);
    expect(canvas.cards).toEqual(before);
  });

  it('arranges related cards from left to right, over several pages, and leaves an order alone', () => {
    const canvas = new PracticeCanvas();
    // With pages of four, nine cards take several reads. The answer must speak of nine, so
    // stopping after the first page would show.
    canvas.pageSize = 4;
    // Nine cards lie on one spot, and the first three are kept by name for the edges below.
    const [a, b, c] = Array.from({ length: 9 }, () => canvas.add({ x: 50, y: 50 }));
    // These edges form a ring: n2 to n1, n1 to n3, n3 back to n2. There is no first card in it,
    // yet the layout has to come to an end and give the three cards three different columns.
    canvas.edges.push({ source: 'n2', target: 'n1' }, { source: 'n1', target: 'n3' }, { source: 'n3', target: 'n2' });
    expect(canvas.say('Tidy up, please')).toContain('9 cards');
    expect(canvas.overlaps()).toEqual([]);
    expect(new Set([a?.x, b?.x, c?.x]).size).toBe(3);
    const before = structuredClone(canvas.cards);
    // Emptied so that the second tidying is judged by itself. It finds an order that the rules
    // have made and must not touch it, or each further wish would shift the cards again.
    canvas.calls.length = 0;
    canvas.say('Tidy up again');
    expect(canvas.calls).not.toContain('vevavi_move_nodes');
    expect(canvas.cards).toEqual(before);
  });

  it('leaves cards alone that stand clear of each other and in line', () => {
    const canvas = new PracticeCanvas();
    // The position is no round number on purpose: a single card is in its place wherever it is.
    canvas.add({ x: 1_181, y: 541 });
    expect(canvas.say('Tidy the canvas')).toBe('The card is in its place.');
    // Cards 400 apart to the right and below stand clear and in line with the first, whatever the
    // odd start. That is order enough, and moving them to another grid would only disturb the
    // user.
    canvas.add({ x: 1_581, y: 541 });
    canvas.add({ x: 1_181, y: 941 });
    expect(canvas.say('Tidy the canvas')).toBe('3 cards are in order.');
    expect(canvas.calls).not.toContain('vevavi_move_nodes');
    // Nine units right of and below the card before it, so the two overlap. That one pair is
    // enough for cards to be moved.
    canvas.add({ x: 1_190, y: 950 });
    canvas.say('Tidy the canvas');
    expect(canvas.calls).toContain('vevavi_move_nodes');
  });

  // A row keeps the group together: a at 0 and c at 348, then a wider step of 396 to b at 744, and
  // d at 1,092. The column does the same downwards: a at 0, c at 208, b at 464 and d at 672. In
  // two rows the four stand as they did, a and b above c and d, merely straightened.
  it.each([
    ['Put these four in one row', [0, 744, 348, 1_092], [0, 0, 0, 0]],
    ['把这四张排成一列', [0, 0, 0, 0], [0, 464, 208, 672]],
    ['Arrange these in two rows', [0, 396, 0, 396], [0, 0, 208, 208]],
  ])('lines up cards where they are, also those of a group, and says so of a line that is there: %s', (wish, x, y) => {
    const canvas = new PracticeCanvas();
    canvas.add({ title: 'a', groupId: 'group' });
    canvas.add({ title: 'b', x: 400, y: 10 });
    canvas.add({ title: 'c', x: 20, y: 300, groupId: 'group' });
    canvas.add({ title: 'd', x: 390, y: 310 });
    // This card is not selected. It must keep its place at 2,000, whatever happens to the four
    // others.
    canvas.add({ title: 'e', x: 2_000 });
    const cards = selection(...canvas.cards.slice(0, 4).map(({ title }) => ({ title, description: '' })));
    expect(canvas.say(wish + cards)).toMatch(/^4 (?:cards are in order|个节点都排好了)/);
    expect(canvas.cards.map((card) => card.x)).toEqual([...x, 2_000]);
    expect(canvas.cards.map((card) => card.y)).toEqual([...y, 0]);
    // The second time the line is there already, so looking at the canvas is the one call that
    // remains, and the answer still says that four cards are in order.
    canvas.calls.length = 0;
    expect(canvas.say(wish + cards)).toMatch(/^4 /);
    expect(canvas.calls).toEqual(['vevavi_inspect']);
  });

  // The photos and the caption need the height from y to y + 152. From 100 that is 252, clear of a
  // card at 600 but not of one at 240. At 40 the line ends at 192 and leaves 48 free above the
  // 240. If the user sees nothing above 90, the place at 40 is closer but out of sight, so the
  // line goes below the card at 440, to 648. Where the view is unknown, the nearest place wins.
  it.each([
    ['where they were', [600, 800, 1_000], { y: 0, height: 900 }, 100],
    ['above what is in the way', [240, 440, 640, 840], { y: 0, height: 900 }, 40],
    ['in sight, although there is closer room outside', [240, 440], { y: 90, height: 900 }, 648],
    ['on the nearest side, where nobody knows what the user sees', [240, 440], undefined, 40],
  ])('lines up photos with their captions %s', (_, board, seen, y) => {
    const canvas = new PracticeCanvas();
    // Without a view in the row this stays undefined, so the canvas has nothing to tell about what
    // the user sees.
    canvas.inSight = seen && { x: 0, width: 1_200, ...seen };
    const photo = { width: 120, height: 120, items: [{ kind: 'image' }] };
    const photos = [
      canvas.add({ ...photo, title: 'a', x: 100, y: 120 }),
      canvas.add({ ...photo, title: 'b', x: 330, y: 130 }),
      canvas.add({ ...photo, title: 'c', x: 700, y: 100 }),
    ];
    // Eight units below the first photo, which ends at 240, and within its width. It is not
    // selected, yet it belongs to that photo.
    const caption = canvas.add({ text: 'Lanterns', x: 110, y: 248, width: 100, height: 24 });
    const others = board.map((row) => canvas.add({ x: 60, y: row, width: 1_100 }));
    const before = structuredClone(others);
    const wish = `Arrange these in one row${selection(...photos.map(({ title }) => ({ title, description: '' })))}`;
    canvas.say(wish);
    // The order from left to right is kept, and each photo starts 168 after the one before: its
    // width of 120 and a gap of 48.
    expect(photos.map((card) => [card.x, card.y])).toEqual([100, 268, 436].map((x) => [x, y]));
    // The caption travels with its photo at the old offset: 110 − 100 = 10 to the right and 248 −
    // 120 = 128 down.
    expect([caption.x, caption.y]).toEqual([110, y + 128]);
    expect(others).toEqual(before);
    canvas.calls.length = 0;
    canvas.say(wish);
    expect(canvas.calls).toEqual(['vevavi_inspect']);
  });

  it('spreads out a pile of cards in a group, and leaves the other groups as they are', () => {
    const canvas = new PracticeCanvas();
    canvas.add({ x: 2_000 });
    // Four cards of one group, so close together that they cover each other: this is the part that
    // needs work.
    for (const x of [0, 40, 90, 120]) canvas.add({ x, groupId: 'pile' });
    // The second group is not quite level, 31 units off, but its two cards stand clear of each
    // other. That counts as an order of the user's own and has to survive.
    for (const [x, y] of [
      [0, 2_000],
      [407, 2_031],
    ])
      canvas.add({ x, y, groupId: 'order' });
    // Position 0 is the single card and 1 to 4 are the pile, so `slice(5)` is the tidy group. The
    // copy is taken before the wish, since the cards may be changed in place.
    const placed = structuredClone([canvas.cards[0], ...canvas.cards.slice(5)]);
    expect(canvas.say('Tidy the canvas')).toBe('7 cards are in order.');
    expect(canvas.overlaps()).toEqual([]);
    expect([canvas.cards[0], ...canvas.cards.slice(5)]).toEqual(placed);
  });

  // The second view cuts through the cards. What is out of sight belongs to the canvas all the
  // same, so both rows expect the same result.
  it.each([
    ['all of it in sight', { x: -100, y: -100, width: 2_000, height: 1_400 }],
    ['a part of it in sight', { x: 0, y: 0, width: 700, height: 500 }],
  ])('puts a whole canvas in order where it is, with its groups: %s', (_, inSight) => {
    const canvas = new PracticeCanvas();
    canvas.inSight = inSight;
    for (const [at, x] of [0, 310, 640, 900, 1_230, 1_500].entries()) canvas.add({ x, y: 20 * at });
    for (const x of [300, 700]) canvas.add({ x, y: 420, groupId: 'group' });
    for (const x of [10, 350, 720, 1_130]) canvas.add({ x, y: 750 + x / 20 });
    canvas.edges.push({ source: 'n1', target: 'n2' }, { source: 'n1', target: 'n3' });
    canvas.say('Tidy the canvas');
    expect(canvas.overlaps()).toEqual([]);
    const { x, y, width, height } = boundsOf(canvas.cards);
    // The new order starts at the corner where the old one started, so the user finds the cards
    // again.
    expect([x, y]).toEqual([0, 0]);
    // Neither the width may reach 1,800 nor the height 1,300; taking the larger of both shares
    // checks the two limits at once.
    expect(Math.max(width / 1_800, height / 1_300)).toBeLessThan(1);
    const [one, other] = canvas.cards.filter(({ groupId }) => groupId);
    // The group began with its cards 400 apart and level. It may be moved as a whole, but the
    // distance between its cards must be the same afterwards.
    expect([other!.x - one!.x, other!.y - one!.y]).toEqual([400, 0]);
  });

  it('sums up the selection, on a card too', () => {
    const canvas = new PracticeCanvas();
    // From "1. Green. Hot." the number of the list goes and the first sentence stays, so the line
    // reads "Green." A card without a description is named by its title alone.
    const cards = selection({ title: 'Tea', description: '1. Green. Hot.' }, { title: 'Cake', description: '' });
    expect(canvas.say(`Sum this up${cards}`)).toBe('2 cards in short:\n\n- **Tea**: Green.\n- **Cake**');
    canvas.say(`Add a card that sums this up${cards}`);
    // On a card the list stands without the opening "2 cards in short:", which belongs to the
    // chat.
    expect(canvas.cards.at(-1)?.text).toBe('- **Tea**: Green.\n- **Cake**');
  });

  it('sums up the whole canvas when nothing is selected, or when it is named', () => {
    const canvas = new PracticeCanvas();
    expect(canvas.say('Summarize this canvas')).toContain('still empty');
    canvas.add({ title: 'Tea' });
    canvas.add({ title: 'Cake' });
    for (const wish of ['Analyze this canvas', '分析当前画布，建议下一步做什么。']) {
      expect(canvas.say(wish)).toContain('- **Tea**\n- **Cake**');
      // With Tea selected the answer still has Cake in it: the words "this canvas" weigh more than
      // the selection.
      expect(canvas.say(wish + selection({ title: 'Tea', description: '' }))).toContain('- **Cake**');
    }
  });

  // "Driving" leads to one track, "quiet" to the other, and a wish without a mood gets the quiet
  // one. Exactly two calls are expected, the search and the use of what was found, so no form may
  // come in between.
  it.each([
    ['Put some driving music on the canvas', '“Night Train” is on the canvas.'],
    ['Add quiet piano', '“Morning Mist” is on the canvas.'],
    ['配上安静的钢琴', '《Morning Mist》已经放到画布上了。'],
    ['放一首音乐到画布上', '《Morning Mist》已经放到画布上了。'],
    ['给视频配上动感的音乐', '《Night Train》已经放到画布上了。'],
  ])('finds a track for "%s"', (wish, answer) => {
    const canvas = new PracticeCanvas();
    expect(canvas.say(wish)).toBe(answer);
    expect(canvas.calls).toEqual(['music_search', 'music_use']);
  });

  it.each([
    'Create a genuine new camera view of the same subject: Right 30° · High angle 10°.\nPreserve identity and colors.',
    'A blue swallow\nApply this edit only within the black mask area: the first image is the original.',
    '为同一主体换一个真实的新机位：右 30° · 俯 10°。\n保持身份和颜色不变。',
    '一只蓝色的燕子\n只在黑色蒙版区域内修改：第一张图片是原图。',
    '一只蓝色的燕子\n设置：3:2, 2K, high, auto, 1 个结果。',
  ])('takes "%s", which a dialog has written, for a wish for a picture', (wish) => {
    const canvas = new PracticeCanvas();
    // The form is answered without the choice to generate at once, so a draft is left on the
    // canvas and the user is told to press its button.
    expect(canvas.say(wish)).toMatch(/Press Generate|点击节点上的“生成”/);
    // The same conversation goes on with another answer to the form, so now the same words lead to
    // a paid order.
    canvas.answer = { executionMode: 'automatic', values: {} };
    const [boat, mask] = ['boat', 'mask'].map((id) => ({ kind: 'image', assetVersionId: id }));
    const selected = selection(
      { title: 'boat.png', description: '', assets: [boat!] },
      { title: 'mask.png', description: '', assets: [mask!] },
    );
    canvas.say(wish + selected);
    // The order of the ids matters: the sentence of the dialog calls the first image the original,
    // so the boat has to come before the mask.
    expect(promptOf(canvas)).toMatchObject({ assetVersionIds: ['boat', 'mask'] });
  });

  it.each([
    ['Make a web page about <tea>', '“<tea>” is on the canvas.'],
    ['做一个网页', '《A & B》已经放到画布上了。'],
  ])('makes a page of the canvas: %s', (wish, answer) => {
    const canvas = new PracticeCanvas();
    canvas.add({ title: 'A & B' });
    // The name has an apostrophe and a blank, and each needs its own treatment. The page is
    // written by a shell command in single quotes, which the apostrophe would end, so it becomes
    // `'\''`; inside the `src` the blank becomes `%20`.
    const projectFile = { projectRelativePath: "Ona's boat.png" };
    canvas.add({ x: 400, title: 'Boat', items: [{ kind: 'image', projectFile }] });
    canvas.add({ title: 'Look', text: '**Warm**\n- *calm*\n\n| who | what |\n|---|:-:|\n| Mei | tea |' });
    // A page without a subject in the wish is called after the card "A & B". In the chat the names
    // appear as they are, with `&` and `<tea>`; on the page `&` is written as `&#38;`, so that a
    // browser shows it as text.
    expect(canvas.say(wish)).toBe(answer);
    expect(canvas.calls).toEqual(['vevavi_inspect', 'bash', 'project_file_publish']);
    const [, bash] = callsOf(canvas);
    expect(bash?.arguments.command).toContain(`src="../Ona'\\''s%20boat.png"`);
    expect(bash?.arguments.command).toContain('<p>A &#38; B</p>');
    // Markdown is turned into simple HTML: stars become tags, the dash of a list becomes a dot,
    // and the head of the table becomes a bold line. The line of dashes below it disappears, with
    // no cell of its own.
    expect(bash?.arguments.command).toContain(
      '<p><strong>Warm</strong>\n• <em>calm</em>\n\n<strong>who · what</strong>\nMei · tea</p>',
    );
  });

  it('shows all pictures on a page, each with the note below it', () => {
    const canvas = new PracticeCanvas();
    // The long path makes the page large: it is repeated for each of the 80 pictures, and with
    // encoded blanks it grows further, so the page does not fit into one command.
    const items = [{ kind: 'image', projectFile: { projectRelativePath: `${'bowl '.repeat(20)}.png` } }];
    for (let x = 0; x < 24_000; x += 300) canvas.add({ x, title: `Bowl ${x}`, items });
    // The note lies below the picture at x = 600, and the last line expects it inside the `figure`
    // of that very picture.
    canvas.add({ x: 600, y: 184, title: '28 euros' });
    canvas.say('Make a web page');
    // Takes out what stands between `printf %s '` and `' >`, the part of the page that one command
    // writes. Calls without a command turn into the text "undefined", do not match and are dropped
    // by the empty list.
    const pieces = callsOf(canvas).flatMap(
      ({ arguments: { command } }) => /(?<=printf %s ').*(?=' >)/s.exec(`${command}`) ?? [],
    );
    expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThan(11_000);
    // The pieces are joined before the search, as a tag may be cut in two at the border between
    // them. Eighty pictures from x = 0 in steps of 300 must all be there.
    expect(pieces.join('').match(/<img /g)).toHaveLength(80);
    expect(pieces.join('')).toContain('<figcaption>Bowl 600</figcaption><p>28 euros</p></figure>');
  });

  // A subject in the wish comes first, and further demands such as "要有价格" do not get into it.
  // Words that merely point, such as "these", name nothing, so the title of the selected card
  // steps in.
  it.each([
    ['Make a web page about our tea house', 'Our tea house'],
    ['做个网页介绍我的茶馆，要有价格', '我的茶馆'],
    ['Make a web page about this boat', 'Boat'],
    ['make a web page of these', 'Boat'],
    ['用这些做一个网页', 'Boat'],
    ['做一个网页', 'Boat'],
  ])('calls a page after its subject, or else after the selected card: %s', (wish, title) => {
    const boat = selection({ title: 'Boat', description: 'At night' });
    expect(new PracticeCanvas().say(wish + boat)).toContain(title);
  });

  it('calls a page after what was selected for it, plays films and sounds, and names what it cannot show', () => {
    const canvas = new PracticeCanvas();
    // An earlier wish with another subject. Removing the cards leaves the talk as it is, so the
    // page could still be called after the cat, and must not be.
    canvas.say('Draw a cat with a hat');
    canvas.cards.length = 0;
    const fileCard = (kind: string, name: string, size = 1000) =>
      canvas.add({ y: 400, title: name, items: [{ kind, size, projectFile: { projectRelativePath: name } }] });
    const cards = [
      canvas.add({ x: 600, title: 'Prices', text: 'Decaf 10' }),
      canvas.add({ y: 4, title: 'Opening', text: '# We open on **Saturday**\n\nCome by.' }),
      fileCard('video', 'film.mp4'),
      fileCard('audio', 'tune.mp3'),
      fileCard('file', 'plan.pdf'),
      fileCard('video', 'long.mp4', 40 * 1024 ** 2),
    ];
    const these = selection(...cards.map(({ title, text }) => ({ title, description: text })));
    expect(canvas.say(`Make a web page from these${these}`)).toBe(
      '“We open on Saturday” is on the canvas. The page cannot show: plan.pdf, long.mp4.',
    );
    const page = String(callsOf(canvas).findLast(({ name }) => name === 'bash')?.arguments.command);
    expect(page).toContain('<h1>We open on Saturday</h1>\n<p>Come by.</p>');
    expect(page).toContain('<video controls src="../film.mp4"></video>');
    expect(page).toContain('<audio controls src="../tune.mp3"></audio>');
  });

  it('does what the menu of a picture asks for', () => {
    const canvas = new PracticeCanvas();
    const boat = { title: 'Boat', description: 'A boat at night', assets: [{ kind: 'image', assetVersionId: 'v1' }] };
    const ask = (wish: string) => canvas.say(wish + selection(boat));
    expect(ask('Add “Boat” to the library')).toBe('That is done.');
    // The last turn is the answer and the one before it the result of the tool, so the call is
    // found in the third from the end. After two calls there are two results, and the call moves
    // to `at(-4)`.
    expect(canvas.turns.at(-3)).toMatchObject({ calls: [{ arguments: { versionId: 'v1' } }] });
    for (const wish of [
      'Analyze the selected image and write an English generation prompt. Do not add anything.',
      '分析选中的图片，写出一段英文提示词。不要生成任何内容。',
    ]) {
      // The description of the card is the answer itself, word for word. The sentence of the menu
      // speaks of generating and of an image but forbids adding anything, so no tool is called.
      expect(ask(wish)).toBe('A boat at night');
    }
    expect(canvas.calls).toEqual(['asset_catalog_collect']);
  });

  // Sentences of menus and dialogs, English at 0 and Chinese at 1, so tests can pick them by
  // language. The titles in this pair contain "film" and "短片": if a title were read as an order, a
  // film would be planned.
  const collect = ['Add “A film of a boat” to the library', '把“短片 3”存入素材库'];
  const derive = [
    'Analyze the selected image and write an English generation prompt that reproduces its subject.',
    '分析选中的图片，写出一段英文提示词，要能重现它的主体。',
  ];
  const turn = [
    'Create a genuine new camera view of the same subject: from above.',
    '为同一主体换一个真实的新机位：俯视。',
  ];
  const mask = [
    'A hat\nApply this edit only within the black mask area: the first image is the original.',
    '一顶帽子\n只在黑色蒙版区域内修改：第一张图片是原图。',
  ];
  // The first message leaves something open, such as the topic of a storyboard or the purpose of a
  // skill. Then four sentences of menus and dialogs arrive, and after them the real reply. None of
  // the four may use up the open question, and the reply must still find it.
  it.each([
    ['Make a storyboard', 'a baker rises early', '8 shots'],
    ['A fox wearing a raincoat', 'plan a film about it', '8 shots'],
    ['/skill:create-custom-skill', 'Write invitations for tea houses', 'The skill is ready'],
    ['做一个分镜', '村里的面包店', '8 个镜头'],
    ['一只穿雨衣的狐狸', '做一个短片', '8 个镜头'],
    ['/skill:create-custom-skill 新建一个', '给茶馆写邀请函', '/skill:给茶馆写邀请函'],
  ])('takes nothing that a menu or dialog sends for a reply to "%s", but "%s"', (wish, reply, answer) => {
    const boat = { title: 'Boat', description: 'A boat', assets: [{ kind: 'image', assetVersionId: 'v1' }] };
    const canvas = new PracticeCanvas();
    canvas.system = 'CUSTOM=/skills';
    const language = /\p{Script=Han}/u.test(reply) ? 1 : 0;
    canvas.say(wish);
    // The first message may have made calls already, so only those after this point are compared.
    const before = canvas.calls.length;
    for (const sentences of [collect, derive, turn, mask]) canvas.say(sentences[language] + selection(boat));
    const edit = ['request_user_interaction', 'vevavi_create_node'];
    // Adding to the library is one call, and describing the picture none. The new camera view and
    // the change within a mask each open a form and leave a draft.
    expect(canvas.calls.slice(before)).toEqual(['asset_catalog_collect', ...edit, ...edit]);
    // The empty selection takes the boat away again, so the reply has to be understood from the
    // conversation alone.
    expect(canvas.say(reply + selection())).toContain(answer);
  });

  it.each([0, 1])('does what a menu sends in the middle of other work, and goes on with that', (language) => {
    const canvas = new PracticeCanvas();
    const boat = { title: 'Boat', description: 'A boat', assets: [{ kind: 'image', assetVersionId: 'v1' }] };
    // Changes both the opening and the closing tag, which turns the block of a request into the
    // one for a selection that changes during the work.
    const update = selection(boat).replaceAll('VEVAVI_REQUEST', 'VEVAVI_SELECTION_UPDATE');
    canvas.interruptions.set(1, collect[language] + update);
    canvas.interruptions.set(2, derive[language] + update);
    const wish = ['Make a board of 3 ideas for a tea house', '给茶馆想3个点子'][language]!;
    // The board is finished as it was ordered, with the heading and three ideas. The two sentences
    // of the menu were dealt with on the way: one call for the library, and no card for the
    // description.
    expect(canvas.say(wish)).toContain(['with 3 ideas', '3 个'][language]);
    expect(canvas.calls.filter((name) => name === 'asset_catalog_collect')).toHaveLength(1);
    expect(canvas.cards).toHaveLength(1 + 3);
  });

  it.each([
    ['Generate them', 'Press Generate'],
    ['生成它们', '点击节点上的“生成”'],
  ])('sends whoever wants selected drafts to be made to their cards: %s', (wish, answer) => {
    // The selected cards are drafts that wait for the user, so the answer points to the button on
    // the card instead of preparing the same picture once more.
    const draft = { requestedKind: 'image', prompt: 'A red poster' };
    const drafts = ['One', 'Two'].map((title) => ({ title, description: '', draft }));
    expect(new PracticeCanvas().say(wish + selection(...drafts))).toContain(answer);
  });

  // The prefix decides what is done, and the words behind it are the order; the last check keeps
  // the prefix out of the cards. A skill without words, or one for changing pictures without a
  // picture selected, makes no card, so `title` is undefined there.
  it.each([
    ['/skill:generate-image A fox in the snow', 'A fox in the snow', 'Press Generate'],
    ['/skill:generate-image 雪地里的狐狸', '雪地里的狐狸', '生成'],
    ['/skill:storyboard A fox who is afraid of snow', '1 · The place', '8'],
    ['/skill:generate-image', undefined, 'not sure what you mean'],
    ['/skill:edit-image make it night', undefined, 'Select the picture'],
  ])('does what the skill is for: %s', (wish, title, answer) => {
    const canvas = new PracticeCanvas();
    expect(canvas.say(wish)).toContain(answer);
    expect(canvas.cards[0]?.title).toBe(title);
    expect(JSON.stringify(canvas.cards)).not.toContain('/skill:');
  });

  it.each([
    ['/skill:generate-video Let the waves roll in', 'grok-imagine-video'],
    ['/skill:edit-image Make it night', 'qwen-image-edit'],
    ['Create a genuine new camera view of the same subject: Right 30°.', 'qwen-image-edit'],
  ])('goes by the selected picture: %s', (wish, model) => {
    const canvas = automaticCanvas();
    const assets = [{ kind: 'image', assetVersionId: 'v1' }];
    expect(canvas.say(wish + selection({ title: 'Sea', description: '', assets }))).toContain('on the canvas');
    // Cuts off the name of the skill with its blank, if there is one. The third row has none and
    // stays whole, as a dialog has written it.
    const prompt = wish.replace(/^\/\S+ /, '');
    // The selected picture is found in two places: a placeholder among the arguments and its
    // version in `assetVersionIds`. Dropping either would leave the order without its picture.
    expect(canvas.turns.at(-3)).toMatchObject({
      calls: [{ arguments: { args: [model, '--prompt', prompt, '--image', '{{asset:0}}'], assetVersionIds: ['v1'] } }],
    });
  });

  it('generates what the form asks for, whatever the user has done on the canvas meanwhile', () => {
    const canvas = new PracticeCanvas();
    const changes = '[AMBREL_VEVAVI_CHANGES]\nThe user has moved "Tea"\n[/AMBREL_VEVAVI_CHANGES]';
    // The values of the form are followed by a note on what the user has done meanwhile. The
    // string as a whole is no JSON, so reading it in one go would fail and the choice to generate
    // at once would be lost.
    canvas.answer = `${JSON.stringify({ status: 'submitted', executionMode: 'automatic', values: {} })}\n${changes}`;
    canvas.say('Draw a cat');
    expect(canvas.calls).toContain('ambrel_cli');
  });

  it.each([
    'make a film of it',
    'animate this',
    'turn the photo of my cat into a short film',
    'Mach aus dem Foto der Katze ein kurzes Video',
    '做成视频',
    '把它变成动画',
    '把猫的照片做成短视频',
  ])('makes a clip of the selected picture: %s', (wish) => {
    const canvas = automaticCanvas();
    // Puts an earlier picture into the conversation, which "it" and "this" could also mean. The
    // selected cat has to win over the dog.
    canvas.say('Draw a dog');
    const assets = [{ kind: 'image', assetVersionId: 'v1' }];
    // `selection` calls its first card `n1`, but on this canvas that is the card of the dog. The
    // other name keeps the two apart.
    canvas.say(wish + selection({ title: 'Cat', description: 'a cat', assets }).replace('"n1"', '"other"'));
    expect(promptOf(canvas)).toMatchObject({ args: expect.arrayContaining(['--image']), assetVersionIds: ['v1'] });
    expect(promptOf(canvas)?.args).not.toContain('a dog');
  });

  // A subject of its own comes first: the introduction is about the tea house even right after a
  // cat. Where the wish names none, the text is about the picture that was made last.
  it.each([
    ['写一段茶馆介绍', '茶馆介绍'],
    ['写一段旁白', '一只猫'],
    ['Write a short text', 'A cat'],
  ])('after a picture of a cat writes for %j about %s', (wish, title) => {
    const canvas = new PracticeCanvas();
    canvas.say(wish.startsWith('写') ? '画一只猫' : 'Draw a cat');
    canvas.say(wish);
    expect(canvas.cards.at(-1)?.title).toBe(title);
  });

  it('makes as many drafts as were asked for, without a form, for whoever generates by hand', () => {
    const canvas = new PracticeCanvas();
    const mode = 'Execution mode stated by the user: manual. Prepare the drafts and stop.';
    const block = `[AMBREL_GENERATION_MODE]\n${mode}\n[/AMBREL_GENERATION_MODE]`;
    expect(canvas.say(`画三张茶壶的海报，只做草稿\n\n${block}`)).toBe('已在画布上添加 3 个节点。');
    // Three drafts and no form. The user has said that generating is done by hand, so there is no
    // mode left to ask for.
    expect(canvas.calls).toEqual(Array(3).fill('vevavi_create_node'));
    expect(canvas.cards.map(({ title }) => title)).toEqual(Array(3).fill('茶壶的海报'));
    // This message comes without the block about the mode. The drafts stay drafts all the same,
    // and the answer points to their button.
    expect(canvas.say('生成它们')).toBe('节点准备好了，想生成时点击节点上的“生成”。');
    canvas.say(`Draft two pictures of a lighthouse for me, do not generate them\n\n${block}`);
    // Skips the three posters. The titles of the new drafts contain neither the number nor "for
    // me" nor the words that forbid generating.
    expect(canvas.cards.slice(3).map(({ title }) => title)).toEqual(['A lighthouse', 'A lighthouse']);
    // Covers the whole conversation of three messages: drafts were made, and at no point a form
    // was opened or a picture ordered.
    expect(new Set(canvas.calls)).toEqual(new Set(['vevavi_create_node']));
  });

  it('generates a picture without a form when the user has said so', () => {
    const canvas = new PracticeCanvas();
    const mode = 'Execution mode stated by the user: automatic. Generate without asking for a mode.';
    const said = `Draw a lighthouse\n\n[AMBREL_GENERATION_MODE]\n${mode}\n[/AMBREL_GENERATION_MODE]`;
    expect(canvas.say(said)).toContain('on the canvas');
    // The block has already answered what a form would ask, so the draft is followed directly by
    // the order.
    expect(canvas.calls).toEqual(['vevavi_create_node', 'ambrel_cli']);
  });

  // The second column is what the card says now. "Make it shorter" cannot be done by rules where
  // there is a text, and must not replace it; on an empty card the same words may fill it. A poem
  // asked for by name and a text given word for word are written over the old one, while a
  // greeting or a new title writes nothing.
  it.each([
    ['make it shorter', 'He rows.', []],
    ['make it shorter', '', ['vevavi_fill_node_text']],
    ['A haiku about the sea', 'He rows.', ['vevavi_fill_node_text']],
    ['把故事改短一点', 'He rows.', []],
    ['Change the title to “Rowing”', 'He rows.', []],
    ['Change the text to: He sails.', 'He rows.', ['vevavi_fill_node_text']],
    ['hello', '', []],
  ])('writes no outline over a text: %s, on a card with "%s"', (wish, description, calls) => {
    const canvas = new PracticeCanvas();
    const request = { generation: { kind: 'text' } };
    // Here the block names one card as the target, in place of the list of selected ones that
    // `selection` writes.
    const block = JSON.stringify({ request, target: { nodeId: 'n1', title: 'Voice-over', description } });
    canvas.answers.set('vevavi_fill_node_text', '{}');
    canvas.say(`${wish}\n\n[AMBREL_VEVAVI_REQUEST]\n${block}\n[/AMBREL_VEVAVI_REQUEST]`);
    expect(canvas.calls).toEqual(calls);
  });

  it.each([
    [['Draw a poster for a tea house', 'Change the title to Spring Tea'], 2],
    [['画一张茶馆海报', '把标题改成春茶'], 2],
    [['画一张茶馆海报', '把故事改短一点'], 1],
    [['画一张茶馆海报', '写一首关于秋天的诗', '再短一点'], 1],
    [['Draw a poster for a tea house', 'Write a poem about autumn', 'Make it shorter'], 1],
    [['Write a story about a fox, then translate it into French'], 0],
  ])('changes words in a picture, and no others: %j', (talk, pictures) => {
    // These pictures accept any change, so where nothing is changed it is because of the words and
    // not of what can be drawn.
    const canvas = automaticCanvas(ofModel);
    const answer = talk.map((words) => canvas.say(words)).at(-1);
    // Counts all orders of the talk. 1 is the first picture alone, 2 means that its change was
    // ordered too, and 0 is a talk in which text was all that was wanted. "The title" belongs to
    // the poster, "the story" does not, and after a poem "shorter" means the poem.
    expect(canvas.calls.filter((name) => name === 'ambrel_cli')).toHaveLength(pictures);
    if (pictures < 2) expect(answer).toMatch(/double-click its card|双击节点/);
  });

  it.each([
    ['Draw a lighthouse', 'make it bigger', /^I cannot make that change/],
    ['Draw a lighthouse', 'can you make it portrait instead', /^I cannot make that change/],
    ['Draw a cat', 'make it home safely tonight', /^I cannot make that change/],
    ['Draw a cat', 'the picture is for my dog’s birthday', /^I cannot make that change/],
    ['Draw a cat', 'put the kids to bed', /^I cannot make that change/],
    ['Draw a cat', 'Paint the town red', /^I cannot make that change/],
    ['画一只猫', '换成竖的', /^这个我改不了/],
    ['画一只猫', '这张图片有点像我家的狗', /^这个我改不了/],
    ['画一只猫', '把标题改成春茶', /^这个我改不了/],
  ])('sells no change that nobody can make: %s, %s', (wish, change, answer) => {
    const canvas = automaticCanvas();
    canvas.say(wish);
    expect(canvas.say(change)).toMatch(answer);
    // The same words are said again with another maker of pictures. Both times the answer is a
    // refusal, and the count below stays at the one order for the first picture.
    canvas.pictures = forwardedPictures('http://localhost');
    expect(canvas.say(change)).toMatch(answer);
    expect(canvas.calls.filter((name) => name === 'ambrel_cli')).toHaveLength(1);
  });

  // The first picture counts as one, so 2 means that the change was ordered as well. Words that
  // name something in the picture or its background are a change. "Give it a rest" has the form of
  // one, but it names nothing to be changed and costs nothing.
  it.each([
    ['Draw a cat', 'make the cat smile', 2],
    ['Draw a cat', 'give it a rest', 1],
    ['画一只猫', '背景换成埃菲尔铁塔', 2],
    ['画一只猫', '换个话题', 1],
    ['Zeichne eine Katze', 'Mach mal Pause', 1],
  ])('has a model of the user change only what the words call by its name: %s, %s', (wish, change, paid) => {
    const canvas = automaticCanvas(forwardedPictures('http://localhost'));
    canvas.say(wish);
    canvas.say(change);
    expect(canvas.calls.filter((name) => name === 'ambrel_cli')).toHaveLength(paid);
  });

  it('knows what has come into a picture since it was drawn', () => {
    const canvas = automaticCanvas();
    // The last message speaks of a dog that the first wish did not have. It came with the second,
    // so the rules must remember each change as well as the drawing; four messages make four
    // orders.
    for (const words of ['Draw a cat', 'add a dog', 'put it on the beach', 'make the dog black']) canvas.say(words);
    expect(canvas.calls.filter((name) => name === 'ambrel_cli')).toHaveLength(4);
  });

  it.each([
    ['make the car red', 0],
    ['make the background blue', 0],
    ['make it autumn', 0],
    ['Make an autumn poster with this photo', 0],
    ['用这张照片做一张秋季海报', 0],
    ['把天空换成红色', 0],
    ['blur the background', 1],
    ['add a red balloon', 1],
    ['make it warmer', 1],
  ])('sells only such changes of a photo as need no knowledge of what it shows: %s', (change, paid) => {
    const canvas = automaticCanvas();
    const assets = [{ kind: 'image', assetVersionId: 'v1' }];
    // The title is the bare name of a file and the description is empty, so nothing tells what the
    // photo shows. Blurring, warming or adding something can be done regardless, while a red car
    // or another sky needs to know what is there.
    canvas.say(change + selection({ title: 'IMG_2041', description: '', assets }));
    expect(canvas.calls.filter((name) => name === 'ambrel_cli')).toHaveLength(paid);
  });

  // Single words that the rules know are not enough: there may be a house, but no house plan, and
  // "a yellow one" names no thing at all. The picture is also refused in Spanish, with words that
  // say which languages the pictures understand.
  it.each([
    ['Draw a dargon', 'I know no shape'],
    ['Draw a yellow one', 'I know no shape'],
    ['Draw one in the snow', 'I know no shape'],
    ['再来一张在雪地里的', '没有对应的剪纸'],
    ['Draw a house plan', 'I know no shape'],
    ['Poster of the moon landing', '“the moon landing”'],
    ['Draw a dragon, but tell me first what it costs', 'I know no shape'],
    ['画一张关于量子力学的图', '没有对应的剪纸'],
    ['Dibuja un gato', 'solo entienden inglés y chino'],
  ])('asks for no points for what nobody can draw, unless the user insists: %s', (wish, note) => {
    const canvas = new PracticeCanvas();
    expect(canvas.say(wish)).toContain(note);
    expect(canvas.calls).toEqual([]);
    // The name of the skill in front counts as insisting. Now a form is opened, but its
    // description carries the same note, so the user reads it before paying.
    canvas.say(`/skill:generate-image ${wish}`);
    expect(formsOf(canvas)[0]?.description).toContain(note);
  });

  it.each([
    [
      'Draw a cat on a skateboard at night',
      '“a skateboard”',
      'what I know: cat, night?',
      'Sure, go ahead',
      'no, thanks',
    ],
    ['I need a clip of waves and a skateboard', '“a skateboard”', 'what I know: waves?', 'yes', 'lol'],
    [
      'A poster with a fox. It plays chess.',
      '“It plays chess”',
      'what I know: fox?',
      'draw it',
      'ok, I ask my brother',
    ],
    ['画一只刺猬，旁边有一只猫', '“一只刺猬”', '我认得的：猫？', '画吧', '好奇怪'],
  ])('asks whether to draw the known part of an order: %s', (wish, missing, known, yes, other) => {
    const canvas = new PracticeCanvas();
    // The wish leads to a question, `other` is no consent to it, and then the wish is said again.
    // Repeating it twice more below gives the same question each time, and up to here no call has
    // been made.
    for (const answer of [wish, other, wish]) canvas.say(answer);
    expect(canvas.say(wish)).toContain(missing);
    expect(canvas.say(wish)).toContain(known);
    expect(canvas.calls).toEqual([]);
    canvas.say(yes);
    // Consent opens one form, and it says that the step costs something. The prompt has to be a
    // part of the wish, so nothing was added that the user did not say.
    expect(formsOf(canvas)).toMatchObject([{ cost: 'paid' }]);
    expect(wish).toContain(formsOf(canvas)[0]?.prompt);
  });

  it('knows a season by its longer name', () => {
    const canvas = new PracticeCanvas();
    canvas.say('画一张秋季海报：桂花和茶壶');
    expect(formsOf(canvas)).toMatchObject([{ prompt: '秋季海报：桂花和茶壶' }]);
  });

  // With pictures that are passed on to a model, an unknown thing is no reason to refuse. The
  // rules offer a picture first and open the form after a yes, whether that is a plain one, the
  // name of the offer or its number.
  it.each([
    ['Draw a Tesla', /^I can make a picture of it/, ['yes', 'a picture', 'the first'], 'a Tesla'],
    ['画一辆特斯拉', /^我可以把它画成一张图片/, ['好的', '画成图片', '第一个'], '一辆特斯拉'],
  ])('offers a picture by the model of the user where no rule knows the thing: %s', (wish, offer, answers, prompt) => {
    for (const answer of answers) {
      // Each answer needs a canvas of its own: on a shared one the offer would already be taken,
      // and the next answer would mean something else.
      const canvas = new PracticeCanvas();
      canvas.pictures = forwardedPictures('http://localhost');
      expect(canvas.say(wish)).toMatch(offer);
      expect(canvas.calls).toEqual([]);
      canvas.say(answer);
      expect(formsOf(canvas)).toMatchObject([{ cost: 'paid', prompt }]);
    }
  });

  it('orders what was set in a dialog, and names what cannot be had', () => {
    const canvas = new PracticeCanvas();
    const boat = { title: 'Boat', description: 'A boat', assets: [{ kind: 'image', assetVersionId: 'v1' }] };
    // The line with the settings is split up: shape, size, quality and number become fields of the
    // form. There is no field for "transparent", so it is named in the description instead of
    // being dropped silently. The prompt is the first line alone.
    canvas.say(`A boat at night\nSettings: 9:16, 2K, high, transparent, 2 result(s).${selection(boat)}`);
    const [step] = formsOf(canvas);
    // Makes pairs of id and value, so that the fields can be compared as one object, without
    // regard to their order. The comparison is complete: a further field would show.
    const chosen = records(step?.fields).map(({ id, value }) => [id, value]);
    expect(Object.fromEntries(chosen)).toEqual({
      model: 'gpt-image',
      'aspect-ratio': '9:16',
      'image-size': '2K',
      quality: 'high',
      batch: '2',
    });
    expect(step).toMatchObject({ prompt: 'A boat at night', description: expect.stringContaining('transparent') });

    // The mode is stated here, so no form is needed and the settings go straight into the order as
    // options. "Auto" in the place of "transparent" asks for nothing special and adds no option.
    const mode = '[AMBREL_GENERATION_MODE]\nExecution mode stated by the user: automatic.\n[/AMBREL_GENERATION_MODE]';
    canvas.say(`A boat at night\nSettings: 9:16, 2K, high, auto, 2 result(s).${selection(boat)}\n\n${mode}`);
    const options = '--aspect-ratio 9:16 --image-size 2K --quality high --batch 2'.split(' ');
    expect(promptOf(canvas)?.args).toEqual([
      ...['gpt-image', '--prompt', 'A boat at night', '--image', '{{asset:0}}'],
      ...options,
    ]);
  });

  it('writes as many lines as were asked for', () => {
    const canvas = new PracticeCanvas();
    canvas.say('帮我写三句茶馆海报的标语');
    // One card with three lines, as the wish has "三句". The word "海报" in it tells what the lines
    // are for and must not lead to a picture.
    expect(canvas.cards.map(({ text }) => text.split('\n'))).toEqual([
      ['- 茶馆，就该是这样。', '- 茶馆，来过就会再来。', '- 今天，适合茶馆。'],
    ]);
  });

  // A shape in the wish comes first. Otherwise a poster is upright, 3:4, and other pictures are
  // square, even if several posters are ordered at once.
  it.each([
    ['Draw a lighthouse', '1:1'],
    ['给茶馆做两张海报', '3:4'],
    ['Make a poster for a tea house in 16:9', '16:9'],
  ])('offers the shape that such a picture has: %s', (wish, shape) => {
    const canvas = new PracticeCanvas();
    canvas.say(wish);
    // The first call is the form, and its first step holds the fields of the picture.
    const [form] = callsOf(canvas);
    const fields = records(records(form?.arguments.steps)[0]?.fields);
    expect(fields.find(({ id }) => id === 'aspect-ratio')?.value).toBe(shape);
  });

  it('generates a picture only when the user chose so', () => {
    const canvas = new PracticeCanvas();
    // The unchanged answer of the canvas does not choose to generate at once, so the work ends
    // with a draft.
    expect(canvas.say('Draw a lighthouse')).toContain('Press Generate');
    expect(canvas.calls).toEqual(['request_user_interaction', 'vevavi_create_node']);
    // The shape that was chosen in the form is added to the order. The wish does not mention it,
    // so it can come from nowhere else.
    canvas.answer = { executionMode: 'automatic', values: { 'picture.aspect-ratio': '16:9' } };
    expect(canvas.say('Draw a lighthouse')).toContain('on the canvas');
    expect(canvas.turns.at(-3)).toMatchObject({
      calls: [{ arguments: { args: ['z-image', '--prompt', 'a lighthouse', '--aspect-ratio', '16:9'] } }],
    });
  });
});

describe('the material library', () => {
  // `more` comes last and so replaces the defaults, which describe a material that is no favorite
  // and lies in no collection.
  const material = (name: string, kind: string, totalBytes: number, more = {}) => {
    return { name, kind, totalBytes, favorite: false, collectionIds: [], ...more };
  };
  const boat = material('Boat', 'image', 10);
  const tea = material('Tea', 'video', 900, { favorite: true, collectionIds: ['c1'] });
  // By default the list is complete and unfiltered. `more` can replace the view, say that more
  // lies further down, or add the selected items and the open collection.
  const shown = (visibleItems: object[], more = {}) => {
    const context = { type: 'material_library', view: { sort: 'newest' }, visibleItems, hasMore: false, ...more };
    return `\n\n[AMBREL_WORKSPACE_CONTEXT]\n${JSON.stringify({ context })}\n[/AMBREL_WORKSPACE_CONTEXT]`;
  };
  const inventory =
    'Inventory the current materials, identify naming, duplication, and classification issues, and propose an organization plan.';
  const duplicates = 'Find duplicate or similar materials in the current library and list them by priority.';

  it('is counted, with what may lie there twice', () => {
    const canvas = new PracticeCanvas();
    // The third Boat has 11 bytes and not 10, so it counts among the pictures but not among the
    // duplicates: "Boat: 2". Only Tea lies in a collection, which leaves three in none.
    expect(canvas.say(inventory + shown([boat, tea, boat, material('Boat', 'image', 11)]))).toBe(
      'I looked at 4 materials.\n\n- Pictures: 3\n- Videos: 1\n- Favorites: 1\n- In no collection: 3\n\n' +
        'These have the same name and size, so they may be duplicates:\n\n- Boat: 2',
    );
    expect(canvas.say(`盘点当前的素材，找出命名、重复和分类上的问题，并提出整理方案。${shown([tea])}`)).toBe(
      '我看了 1 个素材。\n\n- 视频：1\n- 已收藏：1\n- 不在任何收藏集中：0\n\n没有找到重复：没有名称和大小都相同的素材。',
    );
    expect(canvas.calls).toEqual([]);
  });

  // Tea comes before Boat although there are more of the latter: 900 bytes weigh more than 10. The
  // patterns for the other languages look at the start of one line, hence the `m` flag.
  it.each([
    [duplicates, /^I looked at 5 materials\.\n\nThese have.*\n\n- Tea: 2\n- Boat: 3$/],
    [
      '找出当前素材库中重复或相似的素材，按优先级列出来。',
      /^我看了 5 个素材。\n\n下面的素材.*\n\n- Tea：2\n- Boat：3$/,
    ],
    ['Was liegt hier doppelt?', /^Diese haben/m],
    ['Y a-t-il des doublons dans la bibliothèque ?', /^Ceux-ci ont/m],
    ['¿Qué archivos están duplicados?', /^Estos tienen/m],
    ['重複している素材を探して', /^名前とサイズが同じ/m],
  ])('is searched for duplicates, the largest first: %s', (wish, answer) => {
    expect(new PracticeCanvas().say(wish + shown([boat, tea, boat, tea, boat]))).toMatch(answer);
  });

  // Words such as "pictures" and "图片" occur in a search as well as in an order. Looking for
  // something or sorting it is answered with a hint at the magnifier; the last two rows show that
  // a picture can still be ordered from here.
  it.each([
    ['Show me all green pictures', 'The magnifier'],
    ['Put the tall one into a collection called Plants', 'The magnifier'],
    ['找一下有灯笼的图片', '放大镜'],
    ['把这张图放进收藏集', '放大镜'],
    ['Draw a green boat', 'Press Generate'],
    ['画一只绿色的船', '生成'],
  ])('is no place to order a picture when one is looked for: %s', (wish, answer) => {
    expect(new PracticeCanvas().say(wish + shown([boat]))).toContain(answer);
  });

  it('is only what is selected there, if anything is, and can be put on the canvas', () => {
    const canvas = new PracticeCanvas();
    const selectedItems = [boat, tea].map((item) => ({ ...item, versionId: `version of ${item.name}` }));
    // Three Boats are visible but one is selected, so there are two materials to look at and no
    // duplicates. The answer does not say that there may be more either, though `hasMore` is set:
    // the selection is complete in itself.
    const selected = shown([boat, boat, boat, tea], { selectedItems, hasMore: true });
    expect(canvas.say(duplicates + selected)).toBe(
      'I looked at 2 materials.\n\nI found no duplicates: no two materials have the same name and size.',
    );
    for (const wish of ['Put these two on the canvas', '把它们放到画布上', 'Leg die beiden auf die Leinwand']) {
      expect(canvas.say(wish + selected)).toMatch(/2/);
      // One turn has both calls, followed by two results and the answer, so it is the fourth from
      // the end.
      expect(canvas.turns.at(-4)).toMatchObject({
        calls: [{ arguments: { versionId: 'version of Boat' } }, { arguments: { versionId: 'version of Tea' } }],
      });
    }
    // The canvas is named here too, but to take something away from it. Neither this nor the
    // refusal below may put the materials there.
    expect(canvas.say(`Delete these from the canvas${selected}`)).toContain('Select some');
    expect(canvas.say(`Don't put them on the canvas${selected}`)).toContain('Select some');
    expect(canvas.say(`Move them to the board${selected}`)).toContain('2');
  });

  it.each([
    ['more lies further down', { hasMore: true }, true],
    ['a collection is open', { activeCollection: { id: 'c1' } }, true],
    ['only videos are shown', { view: { kind: 'video', sort: 'newest' } }, true],
    ['all of it is shown', {}, false],
  ])('tells whether only a part was looked at: %s', (_, more, isPart) => {
    // An empty list has to be handled as well: with nothing in view, the hint that there may be
    // more matters just as much.
    for (const items of [[], [tea]]) {
      const answer = new PracticeCanvas().say(duplicates + shown(items, more));
      expect(answer.includes('There may be more in the library')).toBe(isPart);
    }
  });
});

describe('in a conversation', () => {
  it('answers after a stop, and goes on only when told to', () => {
    const canvas = new PracticeCanvas();
    // A greeting in place of an answer to the plan stops the work. The questions after it are
    // answered, but none of them takes the board up again.
    canvas.interruptions.set(1, 'Hi');
    expect(canvas.say('A board of 4 ideas for a sailor')).toContain('What shall we make');
    expect(canvas.cards).toHaveLength(0);
    expect(canvas.say('What can you do?')).toContain('simple rules');
    expect(canvas.say('I like boats')).toContain('Which one');
    expect(canvas.cards).toHaveLength(0);
    const stopped = new PracticeCanvas();
    stopped.interruptions.set(1, '你好');
    stopped.say('给我的咖啡店想4个点子');
    // Said on a canvas where the work was stopped in the same way, this one word brings the board
    // back: the heading and the four ideas of the wish before the stop.
    expect(stopped.say('继续')).toContain('创意板做好了');
    expect(stopped.cards).toHaveLength(5);
  });

  it.each([
    ['make it blue', 'make it blue'],
    ['draw a cat', 'a cat'],
  ])('makes what was said while the last picture was made: %s', (words, prompt) => {
    const canvas = automaticCanvas();
    canvas.interruptions.set(3, `[USER_STEERING]\n${words}\n[/USER_STEERING]`);
    expect(canvas.say('Draw a boat')).toContain('picture is on the canvas');
    // The boat and what was said meanwhile are two orders. Whether the words change the picture or
    // ask for a new one, they must not be lost when the first is done.
    expect(canvas.calls.filter((name) => name === 'ambrel_cli')).toHaveLength(2);
    expect(promptOf(canvas)?.args).toContain(prompt);
  });

  it('answers what is said in the middle of the work, and goes on', () => {
    const canvas = new PracticeCanvas();
    canvas.interruptions.set(1, '[USER_STEERING]\nThanks!\n[/USER_STEERING]');
    expect(canvas.say('4 ideas for a sailor')).toContain('The board is ready');
    expect(canvas.cards).toHaveLength(5);
    // The thanks are answered once and do not end the work, which goes on to the heading and four
    // ideas.
    expect(canvas.turns.filter(({ text }) => text.startsWith('You are welcome'))).toHaveLength(1);
  });

  it.each([
    ['ideas', 'Ideas: a trip to Japan'],
    ['The second one, please', 'Ideas: a trip to Japan'],
    ['a film', 'Look'],
    ['Picture', 'A trip to Japan'],
    ['my first day', undefined],
    ['I already have a picture', undefined],
    ['a dog', undefined],
  ])('does what it has offered, and only when that is chosen: %s', (choice, title) => {
    const canvas = new PracticeCanvas();
    canvas.pictures = ofModel;
    canvas.say('Help me plan a trip to Japan');
    canvas.say(choice);
    expect(canvas.cards.map((card) => card.title)).toEqual(title ? expect.arrayContaining([title]) : []);
  });

  // The talk ends with an order that does not say what to draw. The subject has to come from the
  // right place before it: the last picture, poem, card or chosen idea, past any small talk in
  // between. A chosen idea adds its name, as in "a tea house, the mood".
  it.each([
    [['Help me plan a trip to Japan', 'Draw a cat'], 'a cat'],
    [['a red fox in the snow', 'a picture'], 'a red fox in the snow'],
    [['帮我计划去日本旅行', '画一只猫'], '一只猫'],
    [
      ['Draw a boat', 'undo that', 'ok', 'add music', 'I like it a lot', 'write the voice-over', 'a picture of it'],
      'a boat',
    ],
    [['Draw a boat', 'my photo of Rome is too dark', 'a picture of it'], 'a boat'],
    [['Zeichne einen Fuchs', 'mach ein Bild davon'], 'einen Fuchs'],
    [['Write a poem about autumn', 'Turn the poem into a picture'], 'autumn'],
    [['Write a poem about autumn', 'draw it'], 'autumn'],
    [['写一首关于秋天的诗', '把它画出来'], '秋天'],
    [['Add a card: a red fox in the snow', 'draw it'], 'a red fox in the snow'],
    [['写一首关于秋天的诗', '为这首诗配一张图'], '秋天'],
    [['写一个关于狐狸的故事', '把这个故事画成一幅画'], '狐狸'],
    [['5 ideas for a tea house', 'The second one', 'a picture'], 'a tea house, the mood'],
    [['给茶馆想5个点子', '我们继续第三个', '图片'], '茶馆，开场'],
  ])('pays for no picture of something else than was meant: %j', (talk, prompt) => {
    const canvas = automaticCanvas(ofModel);
    for (const words of talk) canvas.say(words);
    expect(promptOf(canvas)).toMatchObject({ args: ['z-image', '--prompt', prompt] });
  });

  // The second column lists the prompts of the plans that were shown. What is said to the first
  // plan either extends it, replaces it or leaves it as it is, and then a plan is shown again
  // before anything is paid for. "No" ends it after the first.
  it.each([
    ['in blue, please', ['a boat', 'a boat, in blue, please'], 'a boat, in blue, please'],
    ['No, draw a cat', ['a boat', 'a cat'], 'a cat'],
    ['yes', ['a boat', 'a boat'], 'a boat'],
    ['Give me a minute', ['a boat', 'a boat'], 'a boat'],
    ['What is Z-Image?', ['a boat', 'a boat'], 'a boat'],
    ['换成狗', ['a boat', 'a boat'], 'a boat'],
    ['no', ['a boat'], undefined],
  ])('pays for nothing by what is said to a plan, but changes the plan: %s', (message, plans, paid) => {
    const canvas = automaticCanvas();
    canvas.replies.push(message);
    canvas.say('Draw a boat');
    const calls = callsOf(canvas);
    const asked = calls.flatMap(({ arguments: { steps } }) => records(steps).map(({ prompt }) => prompt));
    expect(asked).toEqual(plans);
    // `paid &&` gives undefined for the row in which nothing was paid for, and that is what
    // `promptOf` gives without an order.
    expect(promptOf(canvas)?.args).toEqual(paid && ['z-image', '--prompt', paid]);
  });

  it.each([
    [
      ['Draw a house in the snow', 'Draw an owl at night'],
      ['a house in the snow', 'an owl at night'],
    ],
    [
      ['画一个茶杯', '画一座雪山'],
      ['茶杯', '一座雪山'],
    ],
    [
      ['Draw a boat', 'Make a clip of waves on a beach'],
      ['a boat', 'waves on a beach'],
    ],
    [['Draw a boat', 'Draw a cat', 'no'], ['a boat', 'a cat'], ['a cat']],
  ])('forgets no plan for what is ordered while it waits: %j', ([first = '', ...replies], planned, paid = planned) => {
    const canvas = automaticCanvas(ofModel);
    canvas.replies.push(...replies);
    canvas.say(first);
    // A new order given to the first plan must wait: the first plan is shown once more, then the
    // second, hence `planned[0]` twice. In the last row "no" answers the repeated plan for the
    // boat, so the cat alone is paid for.
    expect(formsOf(canvas).map(({ prompt }) => prompt)).toEqual([planned[0], ...planned]);
    const orders = callsOf(canvas).filter(({ name }) => name === 'ambrel_cli');
    // The arguments begin with the model and `--prompt`, so the prompt is at position 2.
    expect(orders.map(({ arguments: { args } }) => (args as string[])[2])).toEqual(paid);
  });

  it('asks again before it pays when it goes on after a stop', () => {
    const canvas = automaticCanvas();
    canvas.interruptions.set(2, 'go on');
    expect(canvas.say('Draw a boat')).toContain('picture is on the canvas');
    const ask = 'request_user_interaction';
    // The form was answered before the stop, but the order was not yet given. After "go on" the
    // form comes a second time, and the money is spent only after that.
    expect(canvas.calls).toEqual([ask, 'vevavi_create_node', ask, 'ambrel_cli']);
  });

  it('takes up nothing that was stopped because of other words', () => {
    const canvas = new PracticeCanvas();
    canvas.say('Draw a boat');
    canvas.turns.length = 2; // stopped while the form was open
    canvas.calls.length = 0;
    // These words explain the wish but do not ask to go on, so neither the form nor the draft may
    // come back.
    canvas.say('It was for my mum');
    expect(canvas.calls).toEqual([]);
  });

  it('offers nothing again that was refused', () => {
    const canvas = new PracticeCanvas();
    expect(canvas.say('No pictures, please, just tell me about Rome')).not.toContain('picture');
    expect(canvas.say('No, thanks')).toContain('leave everything');
    expect(canvas.calls).toEqual([]);
  });

  // Each sentence names pictures in order to refuse them, some with a wish for something else
  // behind it. Looking for the word alone would read them as orders, so neither a form nor a new
  // offer of a picture may follow.
  it.each([
    "Don't draw a picture but write a poem about autumn",
    'I do not want any pictures of my cat',
    'Please do not paint anything, I only have a question',
    '不要画图只要一首关于秋天的诗',
    '别生成图片，跟我聊聊猫',
    '絵は描かないで、猫の話をして',
    'Ich will kein Bild, erzähl mir etwas über Katzen',
    "Ne fais pas d'image, parle-moi de Paris",
    'No quiero ninguna imagen, cuéntame algo de Roma',
  ])('makes nobody an offer that costs and was refused: %s', (words) => {
    const canvas = new PracticeCanvas();
    canvas.say(words);
    expect(canvas.calls).not.toContain('request_user_interaction');
    expect(canvas.turns.at(-1)?.text).not.toMatch(
      /make a picture|画成一张|絵にする|ein Bild davon|en faire une image|hacer una imagen/,
    );
  });

  // `n1` and `n2` are the pictures of the talk in their order. Without sources the picture is made
  // anew, as with "再来一张", which repeats the last prompt. Where no prompt is given, the wish itself
  // is expected.
  it.each([
    [['画一只猫', '画一条船'], '把第一张图换成夜晚', 'qwen-image-edit', '把第一张图换成夜晚', ['n1']],
    [['画一只猫', '画一条船'], '再来一张但更暖', 'qwen-image-edit', '再来一张但更暖', ['n2']],
    [['画一只猫', '画一条船'], '再来一张', 'z-image', '船', undefined],
    [['画一只猫', '画一条船'], '整个视频出来', 'grok-imagine-video', '船', ['n2']],
    [['Draw a cat'], 'Make a clip of waves on a beach', 'grok-imagine-video', 'waves on a beach', undefined],
    [['Draw a cat'], 'a quick film about it', 'grok-imagine-video', 'a cat', ['n1']],
    [['Draw a cat'], 'make it red and add a hat', 'qwen-image-edit', undefined, ['n1']],
    [['Draw a cat', 'Draw a boat'], 'Turn the first picture into night', 'qwen-image-edit', undefined, ['n1']],
    [['Zeichne eine Katze', 'Zeichne ein Boot'], 'Mach das erste Bild blau', 'qwen-image-edit', undefined, ['n1']],
  ])('after %j, “%s” pays for what was meant', (talk, wish, model, prompt, sources) => {
    const canvas = automaticCanvas(ofModel);
    for (const words of [...talk, wish]) canvas.say(words);
    expect(promptOf(canvas)).toMatchObject({ args: expect.arrayContaining([model, prompt ?? wish]) });
    // One order for each picture of the talk and one for the wish, so a wish with two parts, "make
    // it red and add a hat", is paid for once.
    expect(canvas.calls.filter((name) => name === 'ambrel_cli')).toHaveLength(talk.length + 1);
    expect(promptOf(canvas)?.sourceNodeIds).toEqual(sources);
  });

  // There is one picture, so the fifth does not exist. The others ask to take away, cut out, save,
  // group, rename or undo, or say nothing much. All of them get an answer that is neither an order
  // nor the question which offer is meant.
  it.each([
    '把第五张图换成夜晚',
    '去掉猫',
    '去掉河',
    '下载图片',
    '把图片抠出来',
    '把图片分组',
    '把图片名字改成“封面”',
    '撤消',
    '嗯嗯',
  ])('pays for nothing: %s', (words) => {
    const canvas = automaticCanvas();
    canvas.say('画一只猫');
    canvas.calls.length = 0;
    expect(canvas.say(words)).not.toContain('你想要哪一个');
    expect(canvas.calls).toEqual([]);
  });

  it('knows what “it” is, and which picture is meant', () => {
    const canvas = automaticCanvas();
    canvas.say('Draw a lighthouse');
    expect(canvas.say('Make the sky red')).toContain('picture is on the canvas');
    // The change starts from the first picture and puts its result on a new card. That card is the
    // latest now, so "it" in the next message is `n2` and no longer `n1`.
    expect(promptOf(canvas)).toMatchObject({ assetVersionIds: ['version of n1'], sourceNodeIds: ['n1'] });
    canvas.say('Now make a film of it');
    expect(promptOf(canvas)).toMatchObject({ args: expect.arrayContaining(['--image']), sourceNodeIds: ['n2'] });
  });

  it.each([
    [
      'A storyboard about a baker',
      'A picture of shot 3',
      'The same for shot 1',
      'Now we see a baker, whole and quiet.',
    ],
    ['A storyboard about a baker', 'Draw shot 3', 'Do the same for shot 1', 'Now we see a baker, whole and quiet.'],
    ['做一个关于面包师的分镜', '为第三个镜头画一张图', '镜头1也要', '现在看清了面包师，完整而安静。'],
    ['做一个关于面包师的分镜', '为镜头 3 画一张图', '镜头 1', '现在看清了面包师，完整而安静。'],
    ['做一个关于面包师的分镜', '画镜头3', '再画镜头1', '现在看清了面包师，完整而安静。'],
  ])('%s: draws what a shot is to show, in the shape of a film', (film, wish, other, prompt) => {
    const canvas = automaticCanvas();
    canvas.say(film);
    canvas.say(wish);
    expect(canvas.cards.at(-1)?.title).toMatch(/^3 · /);
    // The second wish leaves out what to do or repeats it briefly; it takes the picture over from
    // the one before and changes just the number of the shot.
    canvas.say(other);
    expect(canvas.cards.at(-1)?.title).toMatch(/^1 · /);
    // Going back to the third shot must give its own words again, not those of the shot drawn in
    // between.
    canvas.say(wish);
    expect(promptOf(canvas)).toMatchObject({ args: ['z-image', '--prompt', prompt] });
    // Pictures are square by default, but a shot belongs to a film, so the form offers 16:9.
    expect(JSON.stringify(canvas.turns)).toContain('"value":"16:9","options"');
  });

  it.each([
    ['A storyboard about a baker', 'Replace the third shot with ', 'A gull that steals a roll', 'Draw shot 3'],
    ['A storyboard about a baker', 'Shot 3: ', 'A gull that steals a roll', 'Make a clip of the third shot'],
    [
      'Ein Storyboard über einen Bäcker',
      'Ersetze die dritte Einstellung durch ',
      'Eine Möwe, die ein Brötchen stiehlt',
      'Zeichne Einstellung 3',
    ],
    ['Do a storyboard of a baker', 'Change shot 3: ', 'A gull that steals a roll', 'A picture of the third shot'],
    ['做一个关于面包师的分镜', '把第三个镜头换成', '一只偷面包的海鸥', '为第三个镜头画一张图'],
  ])('%s: draws a shot as it has been rewritten', (film, change, seen, wish) => {
    const canvas = automaticCanvas();
    canvas.say(film);
    // The new content stands in the middle of a sentence here, so it starts with a small letter.
    // The card is to start with a capital again.
    canvas.say(change + seen.charAt(0).toLowerCase() + seen.slice(1));
    // The shots are the first cards of a film, so the third shot is at position 2.
    const card = canvas.cards[2]!;
    // The first line is replaced, while the line in italics at the end of the shot stays.
    expect(card.text).toMatch(new RegExp(`^${seen}\n\n\\*.+\\*$`));
    // The prompt has to be read from the card when the picture is ordered. If it came from the
    // conversation, "2 ×" would be missing from it.
    card.text = `2 × ${card.text}`; // by the user's own hand
    canvas.say(wish);
    expect(promptOf(canvas)).toMatchObject({
      args: [expect.anything(), '--prompt', `2 × ${seen}`],
      sourceNodeIds: [card.id],
    });
  });

  it('finds the shots of an earlier conversation, and pays for none that is not there', () => {
    const canvas = automaticCanvas();
    canvas.say('A storyboard about a baker');
    // Without its turns the conversation is a new one, but the cards are still there, and the
    // shots must be found on them.
    canvas.turns.length = 0;
    canvas.say('A picture of shot 3');
    expect(promptOf(canvas)).toMatchObject({
      args: [expect.anything(), '--prompt', 'Now we see a baker, whole and quiet.'],
    });
    canvas.turns.length = 0;
    // The storyboard has eight shots. The ninth is named as missing, and the count below stays at
    // the one picture of shot 3.
    expect(canvas.say('A clip of shot 9')).toMatch(/^I find no shot 9 on this canvas/);
    expect(canvas.calls.filter((name) => name === 'ambrel_cli')).toHaveLength(1);
  });

  // A change goes out in the user's own words, together with the picture. Variations and a clip
  // need to know what is shown, so they repeat the prompt of the teapot.
  it.each([
    ['Same but at night', 'qwen-image-edit', 'Same but at night'],
    ['a bit warmer, please', 'qwen-image-edit', 'a bit warmer, please'],
    ['now as a poster', 'qwen-image-edit', 'now as a poster'],
    ['Add a hat', 'qwen-image-edit', 'Add a hat'],
    ['Make three variations', 'z-image', 'a teapot'],
    ['Animate the picture', 'grok-imagine-video', 'a teapot'],
  ])('“%s” is about the picture just made', (wish, model, prompt) => {
    const canvas = automaticCanvas(ofModel);
    canvas.say('Draw a teapot');
    canvas.say(wish);
    expect(promptOf(canvas)).toMatchObject({ args: expect.arrayContaining([model, '--prompt', prompt]) });
  });

  it('says how a page can be changed, in place of changing an earlier picture', () => {
    const canvas = automaticCanvas();
    canvas.say('Draw a boat');
    canvas.say('Make a landing page for our tea house “Rain & Leaf” with these pictures');
    // The page is the latest thing that was made, so the headline is meant to be on it. The boat
    // before it must not be changed in its place.
    expect(canvas.say('Change the headline to “Come in”')).toMatch(/^I cannot change a page/);
    canvas.say('Draw a boat');
    // A new picture after the page makes a picture the latest thing again, and the change goes
    // through.
    expect(canvas.say('Make the background blue')).toContain('picture is on the canvas');
  });

  it('says in plain words that points are missing', () => {
    const canvas = automaticCanvas();
    // The code is translated into plain words. The next refusal has none that the user could make
    // use of, so the answer merely says that it did not work. The third carries its reason in
    // brackets, and just that reason is repeated.
    canvas.answers.set('ambrel_cli', 'Ambrel API request failed (code=INSUFFICIENT_QUOTA, status=402)');
    expect(canvas.say('Draw a boat')).toMatch(/^You have too few points left/);
    const refusal = 'Ambrel API request failed (code=X, status=400, retryable=false): Not this. (ambrel_invalid_input)';
    canvas.answers.set('ambrel_cli', refusal);
    expect(canvas.say('画一条船')).toBe('没有成功。');
    canvas.answers.set('ambrel_cli', 'No media: Image item 1: failed (本地服务做不了这个修改).');
    expect(canvas.say('画一条船')).toBe('没有成功：本地服务做不了这个修改');
  });

  it.each([
    ['This card asks for something else now: "A red \\"boat\\"" n1. Read it again', ['--prompt', 'A red "boat"']],
    ['The user has confirmed aspect-ratio 16:9. Order it with --aspect-ratio 16:9, or change the card', ['16:9']],
  ])('asks anew, and once, for what the card says since the user has changed it: %s', (refusal, changed) => {
    const canvas = automaticCanvas();
    // The refusal is set for every order, so the second one fails as well. Two calls in all mean
    // one new attempt with what the card says now, and no loop.
    canvas.answers.set('ambrel_cli', refusal);
    canvas.say('Draw a boat');
    expect(canvas.calls.filter((name) => name === 'ambrel_cli')).toHaveLength(2);
    // The new text is given in quotes with escaped quotes inside. The order must have it as A red
    // "boat", without the backslashes.
    expect(promptOf(canvas)).toMatchObject({ targetNodeId: 'n1', args: expect.arrayContaining(changed) });
  });

  it('keeps to itself what tools tell models alone', () => {
    const canvas = automaticCanvas();
    const refusal = 'This card shows something else now: 541a8a5d-4ab3-4c3b-a523-c0a9041df0d4. Read it again';
    const news =
      '\n\n[AMBREL_VEVAVI_CHANGES]\nSince you last looked the user has\n- moved "A"\n[/AMBREL_VEVAVI_CHANGES]';
    canvas.answers.set('ambrel_cli', refusal);
    // The refusal names an id, which tells the user nothing, so the answer stays general. With the
    // note about changes behind it, the reason is clear and can be told: the user has changed
    // something meanwhile.
    expect(canvas.say('Draw a boat')).toBe('That did not work.');
    canvas.answers.set('ambrel_cli', refusal + news);
    expect(canvas.say('Draw a boat')).toMatch(/^You have changed something there meanwhile/);
    expect(canvas.say('画一条船')).toMatch(/^你刚才改动了/);
    canvas.answers.set('ambrel_cli', `The disk is full${news}`);
    // A reason that people understand is repeated, but the block behind it is cut off.
    expect(canvas.say('Draw a boat')).toBe('That did not work: The disk is full');
  });

  it('says where music can be had', () => {
    const canvas = new PracticeCanvas();
    canvas.answers.set('music_search', 'Use [Open Music Package Settings](#ambrel-settings-music-package)');
    // The words of the link are in the user's language, while its target is taken over unchanged,
    // or the link would lead nowhere.
    expect(canvas.say('来点音乐')).toContain('[音乐设置](#ambrel-settings-music-package)');
  });
});

// "OK" belongs to no language in particular, so its answer stays in German, the language of the
// message before. The next words show one again, and the talk changes with them.
it('talks in the language of the latest words that show one, and gives a title when asked', () => {
  const canvas = new PracticeCanvas();
  const talk = ['Hello!', 'Wie geht es dir?', 'OK', 'Merci !', '谢谢'].map((words) => canvas.say(words));
  expect(talk.map((answer) => answer.slice(0, 9))).toEqual(
    ['Hello! Wh', 'Sehr gut,', 'Alles kla', 'Avec plai', '不客气！接下来想做'].map((start) =>
      expect.stringContaining(start),
    ),
  );
  // The title stands in a comment on a last line of its own and holds the subject, not the whole
  // wish.
  expect(canvas.say(`Ideas for a tea house${titleRequest}`)).toMatch(/\n<!--AMBREL_SESSION_TITLE:A tea house-->$/);
});

// `[^1]` and `[^2]` point at the selected photos, whose names and descriptions tell no story, so
// they are no topic for a film. The answers are compared in full, which shows that no title is
// added although one was asked for.
it.each([
  ['用 [^1] 和 [^2] 写一个六个镜头的分镜', '这部短片讲什么？一句话就够了，比如“一只纸船在雨里漂过老街”。'],
  [
    'Make a storyboard with [^1] and [^2]',
    'What should the film be about? One sentence is enough, such as “a paper boat drifts through the rain”.',
  ],
])('asks what is to be told of the cards that "%s" names, and leaves the title to the application', (wish, answer) => {
  const photos = ['dough.jpg', 'oven.jpg'].map((title) => ({ title, description: 'Local file' }));
  expect(new PracticeCanvas().say(wish + selection(...photos) + titleRequest)).toBe(answer);
});

// In one protocol the result lies in a message of the user and can be marked as an error; in the
// other it has a role of its own and no such mark here. Both must lead to the same closing words,
// although the `write` call was not begun by a rule in this conversation.
it.each<[ChatProtocol, result: string, isError: boolean, answer: string]>([
  ['anthropic-messages', 'Successfully wrote 5 bytes to notes.txt', false, 'That is done.'],
  ['anthropic-messages', 'The disk is full', true, 'That did not work: The disk is full'],
  ['openai-completions', 'Successfully wrote 5 bytes to notes.txt', false, 'That is done.'],
])('knows over %s what has come of a call that a script has made: %s', (protocol, result, isError, answer) => {
  const wish = { role: 'user', content: 'Write down my notes' };
  const messages =
    protocol === 'anthropic-messages'
      ? [
          { role: 'assistant', content: [{ type: 'tool_use', id: '1', name: 'write', input: {} }] },
          { role: 'user', content: [{ type: 'tool_result', tool_use_id: '1', content: result, is_error: isError }] },
        ]
      : [
          { role: 'assistant', tool_calls: [{ id: '1', function: { name: 'write', arguments: '{}' } }] },
          { role: 'tool', tool_call_id: '1', content: result },
        ];
  expect(answerByRules(readChatRequest(protocol, { messages: [wish, ...messages] }))).toEqual([{ text: answer }]);
});

describe('a skill of the user', () => {
  it('is checked, completed and installed from files', () => {
    const canvas = new PracticeCanvas();
    canvas.files.set('/in/voice/SKILL.md', '---\nname: voice\ndescription: Warm words.\n---\n\n# Voice\n\nBe brief.');
    const call = 'custom_skill_intake({ action: "check", intakePath: "/in/voice", name: "voice" })';
    expect(canvas.say(`/skill:create-custom-skill Take this in with ${call}`)).toContain('/skill:voice');
    const [check, install] = ['custom_skill_intake', 'custom_skill_intake'];
    // The file is checked, read and completed, and then checked again before it is installed, as
    // it has changed since the first check. Both names stand for the same tool.
    expect(canvas.calls).toEqual([check, 'read', 'write', check, install]);
    // Completing must keep what the user has written: the description and the text below it are
    // still there, in that order.
    expect(canvas.files.get('/in/voice/SKILL.md')).toMatch(/description: Warm words\..*Be brief\./s);
  });

  it('is written from an idea', () => {
    const canvas = new PracticeCanvas();
    // Tells where the skills of the user are kept. The path of the new file below starts with it.
    canvas.system = '<path_aliases>\n    CUSTOM=/skills\n</path_aliases>';
    expect(canvas.say('/skill:create-custom-skill I want to create a skill')).toContain('What should it do');
    // The reply to the question is the idea. It becomes the name in small letters with hyphens,
    // which is also the name of the folder.
    expect(canvas.say('Turn notes into posts')).toContain('/skill:turn-notes-into-posts');
    expect([...canvas.files.keys()]).toEqual(['/skills/turn-notes-into-posts/SKILL.md']);
    // The skill is done, so these words are thanks and not the idea for another one.
    expect(canvas.say('Thanks!')).toContain('welcome');
  });

  it('is called in Chinese what it does', () => {
    const canvas = new PracticeCanvas();
    canvas.system = '<path_aliases>\n    CUSTOM=/skills\n</path_aliases>';
    canvas.say('/skill:create-custom-skill 我想从零创建一个自定义 Skill。');
    // Chinese words cannot be turned into small Latin letters with hyphens, so the name keeps them
    // as they are, and the file shows the same name to the user.
    expect(canvas.say('把产品笔记写成文案')).toContain('/skill:把产品笔记写成文案');
    const [written = ''] = canvas.files.values();
    expect(written).toContain('- Display name: 把产品笔记写成文案\n');
  });
});
