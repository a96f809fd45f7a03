/*
 * Says opening sentences to a practice canvas and compares what comes of them with what is
 * expected. `outcomeOf` boils a whole exchange down to one string: the things made, joined by
 * commas, or else the answer, so that a table can pair a sentence with a plain string or a
 * pattern. The big table `firstSentences` is run last, with pictures of which nothing is unknown;
 * the lists before it hold sentences that must make nothing, or at least no picture or clip. Every
 * case starts from a canvas of its own, so the order of the tests does not matter.
 */
import { describe, expect, it } from 'vitest';
import { records } from '../chat/chat-request.js';
import { illustrator, type PictureMaker } from '../media/picture-maker.js';
import { PracticeCanvas } from '../testing/practice-canvas.js';

/** Draws whatever is said. */
const ofModel = { ...illustrator, unknownIn: () => undefined };

/**
 * The word for each model that a form can have chosen, so that the expectations speak of a picture
 * or a clip and not of models. A model that is not listed here comes out as "undefined: " before
 * the prompt, which matches no expected string. A further model therefore needs its line here
 * first.
 */
const kinds: Record<string, string> = {
  'z-image': 'picture',
  'qwen-image-edit': 'edit',
  'grok-imagine-video': 'clip',
};

/**
 * What comes of the words on a new canvas, when the user agrees to everything: what was ordered, written or planned, with its topic,
 * or else the answer.
 */
function outcomeOf(sentence: string, pictures?: PictureMaker): string {
  // New for each sentence: the number of cards decides below whether a text or a film was made,
  // and cards left from an earlier sentence would falsify it.
  const canvas = new PracticeCanvas();
  // Set before anything is said, so that the whole exchange runs with the same pictures. Without
  // the argument the canvas keeps its own.
  canvas.pictures = pictures ?? canvas.pictures;
  // The answer is kept for the end. The turns and cards are read only after this call, when the
  // exchange is over.
  const answer = canvas.say(sentence);
  // User turns bring no calls and drop out. The order of the turns stays, and with it the order of
  // what was made: "Paint a cat in a boat, then make a short film of it" must give the picture
  // before the clip.
  const calls = canvas.turns.flatMap((turn) => (turn.role === 'assistant' ? turn.calls : []));
  // One call can give one entry, several or none, which `flatMap` evens out. The arguments of all
  // tools are taken apart in the same way, though each tool uses only some: a card has a title and
  // text, a form has steps.
  const made = calls.flatMap(({ name, arguments: { steps, title, text } }) => {
    // Only the fact that a page was ordered counts here. Nothing of the command is compared, so an
    // expected "page" says nothing of what the page is about.
    if (name === 'bash') return 'page';
    if (name === 'music_use') return 'music';
    // A card counts as a text only if it has text and the finished canvas holds fewer than three
    // cards. The count is taken after the exchange, so it is the same for each of these calls. A
    // film plan puts ten or more cards on the canvas: their creation gives nothing here, and the
    // film is named once, further down. A story with its illustration stays under the limit and is
    // still named.
    if (name === 'vevavi_create_node') return text && canvas.cards.length < 3 ? `text: ${title}` : [];
    // Each step of a form becomes an entry of its own. Calls with names other than those above
    // also come here, and add nothing where no steps are found in them.
    return records(steps).map(({ id, prompt, fields }) => {
      // The fields are looked up by their id, so their order in the form does not matter. If an id
      // came twice, the later value would count.
      const chosen = new Map(records(fields).map((field) => [field.id, field.value]));
      // The step for ideas is known by its id and needs no model: its number and topic stand in
      // fields. A count of 5 with the topic "a YouTube channel about gardening" reads "5 ideas: a
      // YouTube channel about gardening".
      if (id === 'board') return `${chosen.get('count')} ideas: ${chosen.get('topic')}`;
      // What counts is that the field is there, not its value: four pictures of a robot read "4 ×
      // picture: a robot", and a batch of 1 would still show "1 × ". An order without the field
      // has no number before it.
      const copies = chosen.has('batch') ? `${chosen.get('batch')} × ` : '';
      // The prompt belongs to the step itself, the model to its fields. The prompt goes in
      // unchanged, so the tests also pin its wording and its capitals: "a dragon", not "A dragon".
      return `${copies}${kinds[String(chosen.get('model'))]}: ${prompt}`;
    });
  });
  // A film has eight shots unless the user names another number, and two more cards for look and
  // script, which makes ten. Nine shots give eleven cards. A film of seven shots would give nine:
  // too few for this branch and too many for a text, so its cards would not be named at all.
  // Expectations that begin with "film: " therefore need sentences that ask for no fewer than
  // eight shots.
  if (canvas.cards.length >= 10) {
    // The look is the card whose text begins in bold. The text of a shot begins with what is seen,
    // and the script with "1. ", so neither is taken for it.
    const look = canvas.cards.find(({ text }) => text.startsWith('**'));
    // The first line without its asterisks is the topic. The plan capitalizes it for this card,
    // hence "film: A car advert" for "a storyboard for a car advert", while a picture keeps its
    // small letter. The film is put before everything else that was made, whatever the order of
    // the calls, so music is expected after it: "film: A fox in the snow, music".
    return [`film: ${look?.text.split('\n')[0]?.replaceAll('*', '')}`, ...made].join(', ');
  }
  // The answer shows only where nothing was counted above. A pattern that fits an answer thus also
  // proves that no picture, clip, page, music or idea board was ordered.
  return made.length > 0 ? made.join(', ') : answer;
}

/**
 * What is said to a mere subject without an order, such as "a red fox in the snow": nothing is
 * made, and the user may choose.
 */
const offer = /^I can make a picture of it, collect ideas for it, or plan a film about it\. Which one/;
/**
 * The same offer after the user has ruled out pictures, as in "no pictures please, just three
 * names for my bakery". It must not name them again.
 */
const offerWithoutPicture = /^I can collect ideas for it or plan a film about it\. Which one/;
const selectFirst = /^Select the picture/;
/**
 * The answers that make nothing because the words were not understood, cannot be answered, or name
 * something that cannot be drawn. They stand together because the tests that use this care only
 * that nothing was ordered, not which of these reasons was given. Each alternative needs its own
 * `^`, since an anchor holds only for the alternative it stands in. A new language needs its
 * beginnings added here.
 */
const unsure =
  /^I cannot answer|^这个我回答不了|^Eso no lo puedo contestar|^I am not sure what you mean|^我没有完全听懂|^Ich bin nicht sicher|^ここでは簡単なルール|^Je ne suis pas sûr|^No estoy seguro|^I know no shape|^“.+”没有对应的剪纸图形|^Die Bilder hier|^Les images d’ici|^Las imágenes de aquí/;
/**
 * Narrower than the pattern above: for questions such as the one about the weather, being unsure
 * is not enough.
 */
const cannotAnswer = /^I cannot answer that/;
/**
 * Not bound to the beginning, unlike most of the others: the hint to double-click may stand
 * anywhere in the answer. One alternative for each of the six languages.
 */
const notRewritten =
  /double-click its card|双击节点|Doppelklick auf die Karte|double-clique sur sa carte|doble clic en la tarjeta|ダブルクリックすると/;
/**
 * Expected for sentences in Russian, Portuguese, Korean and Italian, even where the wish itself is
 * plain: the answer names the languages that are understood and makes nothing.
 */
const sixLanguages = /English, Chinese, Japanese, German, French and Spanish/;

/**
 * Each key names a group of tests, each pair one test in it. A string must equal the whole
 * outcome, so anything made beyond it fails: "picture: a ferry, music" allows no third entry. A
 * pattern is for answers, and fits only their beginning where it is anchored, so that the rest of
 * their wording can change freely. Sentences that differ in little stand here for different
 * readings: a "10 second clip" is a clip, a "20 second film" a film.
 */
const firstSentences: Record<string, [sentence: string, outcome: string | RegExp][]> = {
  'of newcomers': [
    ['Hi', /^Hello! What shall we make/],
    ['What can you do?', /^I follow a few simple/],
    ['Draw a dragon', 'picture: a dragon'],
    ['5 ideas for a YouTube channel about gardening', '5 ideas: a YouTube channel about gardening'],
    ['a website for my dog grooming business', 'page'],
    ['a picture of a sunset over the sea in watercolor style', 'picture: a sunset over the sea in watercolor style'],
    ['a storyboard for a car advert', 'film: A car advert'],
    ['Plan a film about an old fox: a storyboard with nine shots', 'film: An old fox'],
    ['Summarize this canvas', /^The canvas is still empty\./],
    ['画一只在雪地里的狐狸', 'picture: 一只在雪地里的狐狸'],
    ['画一只正在睡觉的猫', 'picture: 一只正在睡觉的猫'],
    ['生成一只在月球上的兔子', 'picture: 一只在月球上的兔子'],
    ['做一张咖啡店的海报', 'picture: 咖啡店的海报'],
    ['Draw two cats playing', 'picture: two cats playing'],
    ['Draw a cat that sits on the moon', 'picture: a cat that sits on the moon'],
    ['你好', /^你好！今天想做点/],
    ['你能做什么？', /^我按几条简单的规/],
    ['给我五个关于端午节的创意', '5 ideas: 端午节'],
    ['Male ein Bild von einem Leuchtturm im Sturm', 'picture: Leuchtturm im Sturm'],
    ['Dessine un chat avec un chapeau', 'picture: un chat avec un chapeau'],
    ['桜の木の下の猫を描いて', 'picture: 桜の木の下の猫'],
    ["Don't make a picture, just tell me a joke", /^Why did the picture go/],
    ['Paint a cat in a boat, then make a short film of it', 'picture: a cat in a boat, clip: a cat in a boat'],
    ['画一只坐在船上的猫，然后把它做成短片', 'picture: 一只坐在船上的猫, clip: 一只坐在船上的猫'],
    ['做一张海报，主题是音乐节', 'picture: 海报，主题是音乐节'],
    ['Make 4 different pictures of a robot', '4 × picture: a robot'],
    ['Write a poem about autumn', 'text: Autumn'],
    ['写一首关于秋天的诗', 'text: 秋天'],
    [
      'Write a story about a lighthouse keeper and illustrate it',
      'text: A lighthouse keeper, picture: a lighthouse keeper',
    ],
    ['帮我写一篇小红书文案，推广我的奶茶店', 'text: 我的奶茶店'],
    ['做一个30秒的产品宣传视频', 'film: 产品宣传'],
    ['a video for Instagram about my bakery', 'clip: my bakery'],
    ['a logo for my coffee shop', 'picture: a logo for my coffee shop'],
    ['a birthday invitation', 'picture: a birthday invitation'],
    ['a red fox in the snow', offer],
    ['Draw a red fox in the snow', 'picture: a red fox in the snow'],
    ['Make the background blue', selectFirst],
    ['a song about the rain', 'text: The rain'],
    ['Delete everything', /^I delete nothing on my/],
    ['Turn this photo into a cartoon', selectFirst],
    ['Poster for a jazz concert', 'picture: Poster for a jazz concert'],
    ['a slogan for a shoe brand', 'text: A shoe brand'],
    ['test', offer],
    ['a presentation about climate change', offer],
    ['生成一张赛博朋克风格的城市夜景', 'picture: 赛博朋克风格的城市夜景'],
    ['帮我设计一个logo', unsure],
    ['一只可爱的小狗', /^我可以把它画成一张图片/],
    ['帮我把这张照片的背景换成海边', /^请先在画布上选中/],
    ['Hazme un cartel para una fiesta', 'picture: un cartel para una fiesta'],
    ['Нарисуй кота в лодке', sixLanguages],
    ['Faça um vídeo sobre o mar', sixLanguages],
    ['고양이 그림 그려줘', sixLanguages],
    ['Disegna un gatto su una barca', sixLanguages],
    ['Can you make a comic strip about two mice?', 'picture: a comic strip about two mice'],
    ['How do I add a picture?', /^Drag the file onto the/],
    ['How much does a picture cost?', /^A picture costs 10 points/],
    ['the capital of France', offer],
    ['un gato', /^Puedo hacer una imagen/],
    ['la playa', /^Puedo hacer una imagen/],
    ['la plage', /^Je peux en faire une image/],
    ['Draw the dog sleeping on a sofa', 'picture: the dog sleeping on a sofa'],
    ['Help me plan a trip to Japan', offer],
  ],
  'in English': [
    ['a cute cat sticker for my laptop', 'picture: a cute cat sticker for my laptop'],
    ['I need a flyer for our garage sale on Saturday', 'picture: a flyer for our garage sale on Saturday'],
    ['no pictures please, just three names for my bakery', offerWithoutPicture],
    ['Turn my notes into a website', 'page'],
    ['Write a haiku about my cat', 'text: My cat'],
    ['How can I save my work?', /^Everything is saved by itself,/],
    ['Make a 10 second clip of waves at night', 'clip: waves at night'],
    ['Can you change the colour of the car to green?', selectFirst],
    ["What's the weather like today?", cannotAnswer],
    ['What is this app?', /^I follow a few simple/],
    ['Paint an old harbour and then write a poem about it', 'picture: an old harbour, text: An old harbour'],
    ['A 20 second film about a fox in the snow, with music', 'film: A fox in the snow, music'],
    ['Hello, can you draw a cat for me please?', 'picture: a cat'],
    ['Can I use my own pictures?', /^Drag the file onto the/],
    ["I'm bored", /^How about “a red fox in/],
    ['can u make me a pitcure of a boat', offer],
    ['can u make me a pic of a boat', 'picture: a boat'],
    ['I want to make a 1 minute film about a ferry keeper, can you help', 'film: A ferry keeper'],
    ['a picture of a lantern and a picture of a boat', 'picture: a lantern, picture: a boat'],
    ['no i mean a picture of a boat', 'picture: a boat'],
    ['pictures of all shots', /^I make one shot after the other/],
    ['what is on this canvas?', /^The canvas is still empty/],
    ['draw a cat and make it blue', 'picture: a cat and make it blue'],
    ['make a picture of a ferry and add music', 'picture: a ferry, music'],
    ['draw a boat, draw a lantern', 'picture: a boat, picture: a lantern'],
    ['60 sec spot for a ferry museum', 'film: A ferry museum'],
    ['group the pictures', /^That is quicker by hand/],
    ['crop it to a square', /^Select the picture: the buttons/],
    ['export the film', /^Everything is saved/],
    ['undo that', /^The arrow above the canvas/],
    ['ok', /^All right! Just say/],
    [
      'Make a 20-second film: a paper boat drifts through the rain, and comes to rest under a lantern. With music.',
      'film: A paper boat drifts through the rain, and comes to rest under a lantern, music',
    ],
    [
      'A lighthouse keeper finds a bottle on the beach. Can you turn that into a short film?',
      'clip: A lighthouse keeper finds a bottle on the beach',
    ],
    ['60 sec TikTok, subject: why my cat hates Mondays', 'film: Why my cat hates Mondays'],
    ['"The Last Bus", a one-minute animation with no dialogue', 'film: The Last Bus'],
    ['Create a 9:16 reel for our bakery, 15 seconds, no text please', 'clip: our bakery'],
    ['film, 45 seconds, two brothers build a raft', 'film: Two brothers build a raft'],
    ['An ad for my lemonade stand, 20 seconds', 'film: My lemonade stand'],
    ['A 2 minute documentary about the bees on our roof', 'film: The bees on our roof'],
    ['a 10 second clip, 9:16: waves rolling over black sand', 'clip: waves rolling over black sand'],
    ['A dragon that is afraid of fire, as a 30-second animation', 'film: A dragon that is afraid of fire'],
    ['Can you make a promo for our new coffee machine, 30 seconds, for Instagram?', 'film: Our new coffee machine'],
    [
      "My son built a treehouse this summer. I'd love a one minute video about it.",
      'film: My son built a treehouse this summer',
    ],
    ['Make a film', /^What should the film be about/],
    ['Can you storyboard this for me? A boy loses his kite.', 'film: A boy loses his kite'],
    ['Can you help me with a logo?', unsure],
    ['Good evening, could I get a drawing of a penguin?', 'picture: a penguin'],
    ['Retouch this photo', selectFirst],
    ['5 names for a tea house', offer],
    ['Make three logo ideas for “Northwind Bakery”, then make a landing page', '3 ideas: Northwind Bakery, page'],
    ['Turn my storyboard into a film', /^What should the film be about/],
    ['A 30 second spot for our tea house: a woman waits in the rain.', 'film: A woman waits in the rain'],
    ['A 12-second loop for our window: steam rises from a cup', 'clip: steam rises from a cup'],
    ['Animate the picture', /^What should the film be about/],
    [
      'Storyboard for a 30 second commercial: an old lighthouse keeper trains a seagull to deliver letters',
      'film: An old lighthouse keeper trains a seagull to deliver letters',
    ],
    ['Tell me a story', 'text: Something new'],
    ['Draw me and my dog', 'picture: me and my dog'],
    ['Put text on the picture', selectFirst],
    ['Upload my photo', /^Drag the file onto the/],
    ['Make a new canvas', /^Canvases are listed on the left/],
    ['Make the video slower', /^I cannot change a clip/],
    ['Make the video', /^What should the film be about/],
    ['Where do I start?', /^I follow a few simple/],
    ['Write a bedtime story. The hero is a snail who wants to be fast.', 'text: A snail who wants to be fast'],
  ],
  'in Chinese': [
    ['我想要一张生日贺卡', 'picture: 生日贺卡'],
    ['来一段海浪的视频', 'clip: 海浪'],
    ['不要图片，给我三个奶茶店的名字', /^我可以收集相关的/],
    ['帮我想一句咖啡店的广告语', 'text: 咖啡店'],
    ['雪山下的一座小木屋', /^我可以把它画成一张图片/],
    ['怎么把图片导出来？', /^所有内容都会自动/],
    ['画一个太空里的宇航员，再写一首诗', 'picture: 太空里的宇航员, text: 太空里的宇航员'],
    ['今天天气怎么样', /^这个我回答不了，/],
    ['我要做一个旅行攻略的网页', 'page'],
    ['把猫变成狗', /^请先在画布上选中/],
    ['给我的新书设计封面', 'picture: 给我的新书设计封面'],
    ['做一个介绍我们公司的短视频', 'clip: 介绍我们公司'],
    ['我家孩子满月，做张请帖', 'picture: 我家孩子满月，做张请帖'],
    ['做一个20秒的关于狐狸的短片，要有配乐', 'film: 狐狸, music'],
    ['给我女儿画一本绘本', 'picture: 给我女儿画一本绘本'],
    ['可以免费用吗？', /^一张图片 10 算力点/],
    ['为“春茶上市”策划一支 30 秒的短片，要有分镜', 'film: 春茶上市'],
    ['写一个春茶上市的分镜脚本', 'film: 春茶上市'],
    ['做一个品牌宣传片', 'clip: 品牌'],
    ['给安吉白茶写三句广告语', 'text: 安吉白茶'],
    ['为安吉白茶设计三张竖版海报', '3 × picture: 为安吉白茶设计三张竖版海报'],
    ['设计一张“春茶上市”的海报', 'picture: “春茶上市”的海报'],
    [
      '帮我做一支 20 秒的短片：一只纸船在雨里漂过老街，最后停在灯笼下。要有音乐。',
      'film: 一只纸船在雨里漂过老街，最后停在灯笼下, music',
    ],
    ['做一个30秒的短片，讲一个小女孩找到丢失的风筝', 'film: 一个小女孩找到丢失的风筝'],
    ['来个一分钟的动画，主角是一只怕黑的猫头鹰', 'film: 一只怕黑的猫头鹰'],
    ['帮我拍一条小红书视频，主题是周末露营，竖屏9:16', 'clip: 周末露营'],
    ['请帮我制作一段关于环保的公益宣传片，时长45秒，风格温暖', 'film: 环保'],
    ['我想给奶奶的八十大寿做个短片，大概一分钟，要温馨一点', 'film: 奶奶的八十大寿'],
    ['一只猫在屋顶上看月亮。做成10秒的视频。', 'clip: 一只猫在屋顶上看月亮'],
    ['我们公司下个月上市新款咖啡机，需要一支 30 秒的广告片', 'film: 我们公司下个月上市新款咖啡机'],
    ['“夏天的最后一天”，做一个两分钟的短片', 'film: 夏天的最后一天'],
    ['帮我做一个 20 秒的短片。', /^这部短片讲什么？/],
    ['生成一段8秒视频：海边日落，一个人慢慢走远，16:9', 'clip: 海边日落，一个人慢慢走远'],
    ['视频，10秒，下雪的北京胡同', 'clip: 下雪的北京胡同'],
    ['麻烦您帮忙做一个婚礼开场视频，谢谢！', 'clip: 婚礼开场'],
    ['帮我策划一个三十秒的广告，产品是竹子做的牙刷', 'film: 竹子做的牙刷'],
    ['拍一部讲外卖小哥雨夜送餐的微电影', 'clip: 外卖小哥雨夜送餐'],
    ['一条十五秒的视频广告，卖的是手工皂，发在朋友圈', 'clip: 手工皂'],
    ['20秒，纸飞机飞过教室，最后落在老师的讲台上，做成短片', 'film: 纸飞机飞过教室，最后落在老师的讲台上'],
    ['我女儿第一次学骑车，想做成一分钟的短片，暖一点，不要字幕', 'film: 我女儿第一次学骑车'],
    ['能做一个视频吗？我家的猫总是偷鱼吃。', 'clip: 我家的猫总是偷鱼吃'],
    ['做一个关于狐狸的视频，配上欢快的音乐，30秒左右。', 'film: 狐狸, music'],
    ['一只纸船在雨里漂过老街，最后停在灯笼下，做成20秒的短片', 'film: 一只纸船在雨里漂过老街，最后停在灯笼下'],
    ['做一个以“家”为主题的短片，30秒', 'film: 家'],
    ['老板让我做个宣传片，我们是做家具的', unsure],
    ['《西游记》风格的短片，孙悟空在火锅店打工', unsure],
    ['来张图，赛博朋克风格的重庆', 'picture: 赛博朋克风格的重庆'],
    ['麻烦画一幅江南水乡的水墨画，谢谢', 'picture: 江南水乡的水墨画'],
    ['想要一张给朋友的生日贺卡，上面有气球和小狗', 'picture: 给朋友的生日贺卡，上面有气球和小狗'],
    ['写一首诗，关于外婆的院子', 'text: 外婆的院子'],
    ['写个睡前故事，主角是一只不想睡觉的小兔子，三分钟能讲完', 'text: 一只不想睡觉的小兔子'],
    ['帮我写个100字的产品介绍，产品是可折叠的茶杯', 'text: 可折叠的茶杯'],
    ['写一段旁白，15秒，讲一条河的一生', 'text: 一条河的一生'],
    ['小兔子和月亮的故事，写短一点', 'text: 小兔子和月亮'],
    ['给我的短片配一段钢琴曲，安静一点', 'music'],
    ['给我十个短视频的点子，主题是办公室午餐', '5 ideas: 办公室午餐'],
    ['画一个整理书架的女孩', 'picture: 整理书架的女孩'],
    ['画一只猫，暖一点', 'picture: 一只猫，暖一点'],
    ['给图书馆设计海报', 'picture: 给图书馆设计海报'],
    ['打印店的传单', unsure],
    ['讲恢复高考的故事', 'text: 恢复高考'],
    ['我想拍个抖音，教大家包粽子，1分钟以内', 'film: 教大家包粽子'],
    ['把我的故事做成漫画', 'picture: 把我的故事做成漫画'],
    ['能做表情包吗', /^我按几条简单的规/],
    ['没看到图片', /^新的内容都在画布上/],
    ['搞个龙舟的短片，二十秒', 'film: 龙舟'],
    ['整一张晚上的海', 'picture: 晚上的海'],
    ['化一只猫', /^我可以把它画成一张图片/],
    ['写一句广告语，给端午节粽子礼盒', 'text: 端午节粽子礼盒'],
    ['画布上都有啥', /^画布还是空的/],
    ['侬好', /^你好！/],
    ['谢啦', /^不客气/],
    ['太暗啦，调亮些', /^请先在画布上选中/],
    ['导出成 mp4', /^所有内容都会自动/],
    ['取消刚才的操作', /^点画布上方的箭头/],
    ['帮我写个短视频脚本，卖茶叶的', 'film: 茶叶'],
    ['给公众号文章配图，主题是秋天', 'picture: 给公众号文章配图，主题是秋天'],
    ['设计一个T恤图案', 'picture: T恤图案'],
    ['生成一个角色：戴眼镜的小龙', 'picture: 角色：戴眼镜的小龙'],
    ['写一个关于茶的小红书笔记', 'text: 茶'],
    ['能帮我画一张全家福吗', 'picture: 全家福'],
    ['给我画一只猫好吗？', 'picture: 一只猫'],
    ['写一个更长的茶馆故事', 'text: 茶馆'],
    ['给我讲一个睡前故事', 'text: 新的尝试'],
    ['一个关于雨伞的点子', '5 ideas: 雨伞'],
    ['给我一个灵感', '5 ideas: 新的尝试'],
    ['给我一些奶茶店的灵感', '5 ideas: 奶茶店'],
    ['讲一个小女孩的故事', 'text: 小女孩'],
    ['做个30秒短片，讲一个小女孩的故事', 'film: 小女孩'],
    ['做个30秒短片，宝宝走出了第一步', 'film: 宝宝走出了第一步'],
    ['题目是《2026年度工作总结》', /^我可以把它画成一张图片/],
    ['写得真好！', /^好的！/],
    ['修改图片', /^请先在画布上选中/],
    ['把我的照片放进来', /^把文件拖到画布上/],
    ['把视频剪短一点', /^做好的视频我改不了/],
    ['给视频配音', /^字幕和旁白我做不了/],
    ['新建画布', /^画布都在左侧/],
    ['从哪里开始', /^我按几条简单的规/],
    ['我开了一家猫咖，帮我想几个宣传点子', '5 ideas: 我开了一家猫咖'],
  ],
  'in Japanese': [
    ['雪の中の小さな家', /^それを絵にする/],
    ['カフェのロゴを作って', 'picture: カフェのロゴ'],
    ['海の動画を作ってください', 'clip: 海'],
    ['秋についての俳句を書いて', 'text: 秋'],
    ['新しいパン屋の名前のアイデアをください', '5 ideas: 新しいパン屋の名前'],
    ['画像はいらないので、アイデアだけください', '5 ideas: 新しいこと'],
    ['この写真の背景を青くして', /^先にキャンバスで/],
    ['画像を一枚作るのにいくらかかりますか？', /^画像は10ポイント/],
    ['誕生日カードをデザインして', 'picture: 誕生日カード'],
    ['全部消して', /^私が自分から消す/],
    ['雪の中のキツネの20秒の動画、音楽付きで', 'film: 雪の中のキツネ, music'],
    [
      '20秒の短い映画を作って：紙の船が古い通りを流れて、最後に提灯の下で止まる。音楽付きで。',
      'film: 紙の船が古い通りを流れて、最後に提灯の下で止まる, music',
    ],
    ['動画、45秒：兄弟がいかだを作る', 'film: 兄弟がいかだを作る'],
    ['「最後のバス」というタイトルで1分のアニメーション', 'film: 最後のバス'],
    ['うちのパン屋の15秒のCM、縦型9:16', 'clip: うちのパン屋'],
    ['ヨガ教室のウェブページを作って、料金と写真も', 'page'],
    ['10秒の動画、黒い砂浜の波', 'clip: 黒い砂浜の波'],
  ],
  'in German': [
    ['Ein Logo für meine Bäckerei', 'picture: Ein Logo für meine Bäckerei'],
    ['Können wir die Farben im Foto etwas wärmer machen?', /^Wähle zuerst das Bild auf/],
    ['Mach ein Video von Wellen am Strand', 'clip: Wellen am Strand'],
    ['Ein kurzes Gedicht zum Geburtstag meiner Oma', 'text: Geburtstag meiner Oma'],
    ['Bitte kein Bild, nur ein paar Ideen für den Garten', '5 ideas: Garten'],
    ['Wie lösche ich eine Karte?', /^Von mir aus lösche ich/],
    ['Was kostet das?', /^Ein Bild kostet 10 Punkte/],
    ['Einladung zum Kindergeburtstag', 'picture: Einladung zum Kindergeburtstag'],
    ['Ich plane meine Hochzeit und brauche Hilfe', /^Ich kann ein Bild davon/],
    ['Zeichne eine Katze und mach dann ein kurzes Video daraus', 'picture: eine Katze, clip: eine Katze'],
    ['Ein 20-Sekunden-Film über einen Fuchs im Schnee, mit Musik', 'film: Fuchs im Schnee, music'],
    [
      'Mach einen 20 Sekunden langen Film: Ein Papierboot treibt im Regen durch eine alte Gasse. Mit Musik.',
      'film: Ein Papierboot treibt im Regen durch eine alte Gasse, music',
    ],
    ['Ich hätte gern ein 30-sekündiges Video für Instagram über meine Töpferei, bitte.', 'film: Meine Töpferei'],
    [
      'Ein kleiner Fuchs sucht seine Mutter. Mach daraus einen kurzen Film.',
      'clip: Ein kleiner Fuchs sucht seine Mutter',
    ],
    ['„Der letzte Bus“, ein Film von einer Minute', 'film: Der letzte Bus'],
    ['Werbespot für unsere Bäckerei, 15 Sekunden, 9:16', 'clip: unsere Bäckerei'],
    ['Ruhige Klaviermusik für einen Film', 'music'],
  ],
  'in French': [
    ['Une affiche pour un concert de jazz', 'picture: Une affiche pour un concert de jazz'],
    ['un renard roux dans la neige', /^Je peux en faire une image/],
    ["Crée une petite vidéo d'un train sous la pluie", 'clip: un train sous la pluie'],
    ['Un slogan pour ma marque de chaussures', 'text: Ma marque de chaussures'],
    ["Pas d'image, juste des idées pour mon jardin", '5 ideas: mon jardin'],
    ["C'est payant ?", /^Une image coûte 10 points/],
    ['Comment importer une photo ?', /^Fais glisser le fichier sur/],
    ["Quelle est la capitale de l'Italie ?", /^Je ne peux pas répondre/],
    ['Raconte-moi une blague', /^Que fait un peintre quand/],
    ['Dessine un chat, puis fais-en un petit film', 'picture: un chat, clip: un chat'],
    ['Un film de 20 secondes sur un renard, avec de la musique', 'film: Un renard, music'],
    [
      'Fais un film de 20 secondes : un bateau en papier dérive sous la pluie. Avec de la musique.',
      'film: Un bateau en papier dérive sous la pluie, music',
    ],
    [
      "Je voudrais une vidéo de 30 secondes pour Instagram sur mon atelier de poterie, s'il vous plaît.",
      'film: Mon atelier de poterie',
    ],
    ["Un court métrage d'une minute sur un gardien de phare", 'film: Un gardien de phare'],
    ['Un petit renard cherche sa mère. Fais-en un petit film.', 'clip: Un petit renard cherche sa mère'],
    ["Écris une histoire pour endormir ma fille. L'héroïne est un escargot pressé.", 'text: Un escargot pressé'],
  ],
  'in Spanish': [
    ['Quiero un logo para mi cafetería', 'picture: un logo para mi cafetería'],
    ['dos gatos durmiendo en un sofá', /^Puedo hacer una imagen de/],
    ['Haz un vídeo del mar', 'clip: mar'],
    ['Escribe un cuento sobre un dragón', 'text: Un dragón'],
    ['Sin imágenes, solo ideas para la cena', '5 ideas: la cena'],
    ['¿Cuánto cuesta una imagen?', /^Una imagen cuesta 10 puntos/],
    ['Ayúdame a organizar un viaje a Perú', /^Puedo hacer una imagen de/],
    ['Invitación para una boda', 'picture: Invitación para una boda'],
    ['Borra todo', /^Yo no borro nada por/],
    ['Cambia el fondo a azul', /^Selecciona primero la imagen en/],
    ['Una película de 20 segundos sobre un zorro, con música', 'film: Un zorro, music'],
    [
      'Haz una película de 20 segundos: un barco de papel navega bajo la lluvia. Con música.',
      'film: Un barco de papel navega bajo la lluvia, music',
    ],
    [
      'Quisiera un vídeo de 30 segundos para Instagram sobre mi taller de cerámica, por favor.',
      'film: Mi taller de cerámica',
    ],
    ['Un corto de un minuto sobre un farero', 'film: Un farero'],
    ['«El último autobús», una animación de un minuto', 'film: El último autobús'],
  ],
};

// Orders to change a text, said on an empty canvas. They share words with orders to write one,
// which is where the two could be confused: "写一个更长的茶馆故事" is expected to write a story,
// "把茶馆的故事写得更长一点" only to explain how to change it.
it.each([
  '把茶馆的故事写得更长一点',
  '把故事改短一点',
  '把标题改成春茶',
  '把这段文字缩短',
  '这段话太长了，精简一下',
  '帮我润色一下这段文案',
  '给故事加一个结尾',
  '翻译成英文',
  '检查错别字',
  '把“茶”改成“咖啡”',
  'Make the story of the tea house longer',
  'Rewrite the story, shorter',
  'Can you make my slogan catchier?',
  'Change the title to Spring Tea',
  'Translate the poem to German',
  'Fix the spelling',
  'Make it more formal',
  'The story is too long',
  'Mach die Geschichte länger',
  'Übersetze das Gedicht ins Englische',
  'Ändere den Titel in Frühling',
  "Rends l'histoire plus longue",
  'Traduis le poème en anglais',
  'Haz el cuento más largo',
  'Reescribe la historia',
  '物語をもっと長くして',
  'タイトルを春茶に変えて',
])('says how to change a text that is there, and makes nothing: %s', (sentence) => {
  // Had a text been made, the outcome would be "text: " and its title, which does not have the
  // hint. One check thus covers both that nothing is made and that the way to do it is told.
  expect(outcomeOf(sentence)).toMatch(notRewritten);
});

// Near neighbours of sentences that are carried out. "Draw a cat that sits on the moon" makes a
// picture; "Draw a cat or a dog", "Draw a cat? No, thanks" and "Can you find a picture of a cat?"
// must not, since a choice is open, the order is taken back, or something else is asked for.
it.each([
  'which of these pictures is the best for a poster?',
  '先写个故事，再配三张图',
  '我们公司下个月发布一款降噪耳机，想请你帮忙准备一套宣传内容，包括主视觉、倒计时海报和一条15秒的短片，风格要安静、高级',
  "We're launching a water bottle in May. I need a mood board, a tagline and a hero image, and don't use any people",
  'Before you draw anything, ask me what my shop sells',
  'Could you paint a clearer picture of what this costs per month?',
  'Please create a picture of a robot. It should hold an umbrella.',
  'Video call with grandma at 5',
  '画龙点睛',
  '给我一张猫的价目表',
  '周五要交一份关于垃圾分类的手抄报，帮我排一下版面，再配点插图',
  'Ich brauche bis morgen ein Plakat, einen Flyer und einen Text für unser Straßenfest',
  "Il me faut une affiche, mais demande-moi d'abord la date du concert",
  '¿Cuál de estas fotos pongo en la portada?',
  'Show me pictures of last summer',
  'Can you find a picture of a cat?',
  'Sell pictures of cats',
  'Make a list from this picture of a cat',
  'Draw a cat? No, thanks',
  'Create a video with my photos of the beach',
  'Turn a photo of my grandma into a painting',
  'Draw a house without windows',
  'Draw a cat or a dog',
  '再画一张夜晚的',
  '给我看看小猫的图片',
  '给我发一张你画的猫',
  '拍一张猫的照片要用什么相机',
])('opens no form that costs points for what it is not sure of: %s', (sentence) => {
  // Runs with the pictures that the canvas has by itself, so an answer that no shape is known for
  // the words passes too.
  expect(outcomeOf(sentence)).toMatch(unsure);
});

// Here the pictures report nothing as unknown, so a missing shape cannot be what prevents the
// order: the reading of the words alone has to. Among them are idioms ("Draw conclusions"),
// conditions ("If it rains, make a poster for our party") and questions about making.
it.each([
  'Draw conclusions',
  "Let's draw a line under it",
  'A video game for my son',
  'An icon for my desktop is missing',
  '来一张发票',
  '画风突变，笑死',
  '配个轻松点的背景音乐，做早餐vlog用',
  '画一张要多久，我赶时间',
  'Can you tell me how long a picture of a cat takes?',
  'If it rains, make a poster for our party',
  'Whenever you have time, draw a cat',
  '等文案写完，做一张咖啡店的海报',
  '你能做多长的视频？',
  'Turn the photo of my dog into a short video',
  'Mach aus dem Foto vom Hund ein kurzes Video',
  '招待状の文面を考えて',
  '絵に描いた餅',
])('opens no form that costs points for making alone, whatever could be drawn: %s', (sentence) => {
  // Only a picture or a clip is ruled out. The sentence about background music or the one about
  // the wording of an invitation may still make something else, and plain answers pass as well.
  expect(outcomeOf(sentence, ofModel)).not.toMatch(/^(?:picture|clip): /);
});

it.each([
  'The music is too loud',
  'my website is down',
  'Can you read my poem?',
  'these ideas are boring',
  'I read a poem yesterday',
  'this film makes no sense',
  '音乐怎么关不掉',
  '我昨天写了一首诗',
  '帮我把网页关掉',
  '这个想法不错',
  'Die Musik ist zu laut',
  "J'aime bien ton poème",
  'La música no funciona',
  'この詩は好きです',
  'I need to organize my life',
  'To sum up, I am tired',
  'Give me a minute',
  'I had 3 shots of tequila',
  '帮我整理一下思路',
  '等我两分钟',
])('makes nothing of what is only spoken of: %s', (sentence) => {
  const canvas = new PracticeCanvas();
  canvas.add({ title: 'Tea' });
  canvas.say(sentence);
  // Stricter than an outcome, which leaves out calls it has no word for: here even a call that
  // only reads or arranges cards would fail. What is answered does not matter.
  expect(canvas.calls).toEqual([]);
});

// The second sentence orders a thing but not what it shows. The fox from before must not be taken
// for its subject. In the second pair the fox was only offered, not drawn, and the same holds.
it.each([
  ['Draw a fox', 'i need a logo'],
  ['a red fox', 'make a poster'],
  ['画一只狐狸', '做张海报'],
])('after “%s” asks what “%s” is to show', (first, second) => {
  // Both sentences need the same canvas, since the point is what the first leaves behind.
  // `outcomeOf` would start a new one for each.
  const canvas = new PracticeCanvas();
  canvas.say(first);
  expect(canvas.say(second)).toMatch(unsure);
});

// One group for each key of the table, whose name fills the `%s`. Only the sentence of a pair goes
// into the title of its test.
describe.each(Object.entries(firstSentences))('first sentences %s', (_, sentences) => {
  it.each(sentences)('%s', (sentence, outcome) => {
    // Nothing is unknown to these pictures, so the table tests how the words are read and not
    // which shapes exist. Where it still expects an unsure answer, as for "帮我设计一个logo", the words
    // themselves are the reason. Patterns have to be wrapped, because `toEqual` would otherwise
    // compare the outcome with the pattern itself.
    expect(outcomeOf(sentence, ofModel)).toEqual(
      typeof outcome === 'string' ? outcome : expect.stringMatching(outcome),
    );
  });
});
