import { describe, expect, it } from 'vitest';
import { records } from '../chat/chat-request.js';
import { PracticeCanvas } from '../testing/practice-canvas.js';

const kinds: Record<string, string> = {
  'z-image': 'picture',
  'qwen-image-edit': 'edit',
  'grok-imagine-video': 'clip',
};

/**
 * What comes of the words on a new canvas, when the user agrees to everything: what was ordered, written or planned, with its topic,
 * or else the answer.
 */
function outcomeOf(sentence: string): string {
  const canvas = new PracticeCanvas();
  const answer = canvas.say(sentence);
  const calls = canvas.turns.flatMap((turn) => (turn.role === 'assistant' ? turn.calls : []));
  const made = calls.flatMap(({ name, arguments: { steps, title, text } }) => {
    if (name === 'bash') return 'page';
    if (name === 'music_use') return 'music';
    if (name === 'vevavi_create_node') return text && canvas.cards.length < 3 ? `text: ${title}` : [];
    return records(steps).map(({ id, prompt, fields }) => {
      const chosen = new Map(records(fields).map((field) => [field.id, field.value]));
      if (id === 'board') return `${chosen.get('count')} ideas: ${chosen.get('topic')}`;
      const copies = chosen.has('batch') ? `${chosen.get('batch')} × ` : '';
      return `${copies}${kinds[String(chosen.get('model'))]}: ${prompt}`;
    });
  });
  if (canvas.cards.length === 10) return `film: ${canvas.cards[0]?.text.split('\n')[0]?.replaceAll('*', '')}`;
  return made.length > 0 ? made.join(', ') : answer;
}

const offer = /^I can make a picture of it, collect ideas for it, or plan a film about it\. Which one/;
const offerWithoutPicture = /^I can collect ideas for it or plan a film about it\. Which one/;
const selectFirst = /^Select the picture/;
const cannotAnswer = /^I cannot answer that/;
const sixLanguages = /English, Chinese, Japanese, German, French and Spanish/;

const firstSentences: Record<string, [sentence: string, outcome: string | RegExp][]> = {
  'of newcomers': [
    ['Hi', /^Hello! What shall we make/],
    ['What can you do?', /^I follow a few simple/],
    ['Draw a dragon', 'picture: a dragon'],
    ['5 ideas for a YouTube channel about gardening', '5 ideas: a YouTube channel about gardening'],
    ['a website for my dog grooming business', 'page'],
    ['a picture of a sunset over the sea in watercolor style', 'picture: a sunset over the sea in watercolor style'],
    ['a storyboard for a car advert', 'film: A car advert'],
    ['Summarize this canvas', /^The canvas is still empty\./],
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
    ['a red fox in the snow', 'picture: a red fox in the snow'],
    ['Make the background blue', selectFirst],
    ['a song about the rain', 'text: The rain'],
    ['Delete everything', /^I delete nothing on my/],
    ['Turn this photo into a cartoon', selectFirst],
    ['Poster for a jazz concert', 'picture: Poster for a jazz concert'],
    ['a slogan for a shoe brand', 'text: A shoe brand'],
    ['test', offer],
    ['a presentation about climate change', offer],
    ['生成一张赛博朋克风格的城市夜景', 'picture: 赛博朋克风格的城市夜景'],
    ['帮我设计一个logo', 'picture: logo'],
    ['一只可爱的小狗', 'picture: 一只可爱的小狗'],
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
    ['A 20 second film about a fox in the snow, with music', 'film: A fox in the snow'],
    ['Hello, can you draw a cat for me please?', 'picture: a cat'],
    ['Can I use my own pictures?', /^Drag the file onto the/],
    ["I'm bored", /^How about “a red fox in/],
    ['can u make me a pitcure of a boat', 'picture: a boat'],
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
  ],
  'in Chinese': [
    ['我想要一张生日贺卡', 'picture: 生日贺卡'],
    ['来一段海浪的视频', 'clip: 海浪'],
    ['不要图片，给我三个奶茶店的名字', /^我可以收集相关的/],
    ['帮我想一句咖啡店的广告语', 'text: 咖啡店'],
    ['雪山下的一座小木屋', 'picture: 雪山下的一座小木屋'],
    ['怎么把图片导出来？', /^所有内容都会自动/],
    ['画一个太空里的宇航员，再写一首诗', 'picture: 太空里的宇航员, text: 太空里的宇航员'],
    ['今天天气怎么样', /^这个我回答不了，/],
    ['我要做一个旅行攻略的网页', 'page'],
    ['把猫变成狗', /^请先在画布上选中/],
    ['给我的新书设计封面', 'picture: 给我的新书设计封面'],
    ['做一个介绍我们公司的短视频', 'clip: 介绍我们公司'],
    ['我家孩子满月，做张请帖', 'picture: 我家孩子满月，做张请帖'],
    ['做一个20秒的关于狐狸的短片，要有配乐', 'film: 狐狸'],
    ['给我女儿画一本绘本', 'picture: 给我女儿画一本绘本'],
    ['可以免费用吗？', /^一张图片 10 算力点/],
    ['为“春茶上市”策划一支 30 秒的短片，要有分镜', 'film: 春茶上市'],
    ['写一个春茶上市的分镜脚本', 'film: 春茶上市'],
    ['做一个品牌宣传片', 'clip: 品牌'],
    ['给安吉白茶写三句广告语', 'text: 安吉白茶'],
    ['为安吉白茶设计三张竖版海报', '3 × picture: 为安吉白茶设计三张竖版海报'],
    ['设计一张“春茶上市”的海报', 'picture: “春茶上市”的海报'],
  ],
  'in Japanese': [
    ['雪の中の小さな家', 'picture: 雪の中の小さな家'],
    ['カフェのロゴを作って', 'picture: カフェのロゴ'],
    ['海の動画を作ってください', 'clip: 海'],
    ['秋についての俳句を書いて', 'text: 秋'],
    ['新しいパン屋の名前のアイデアをください', '5 ideas: 新しいパン屋の名前'],
    ['画像はいらないので、アイデアだけください', '5 ideas: 新しいこと'],
    ['この写真の背景を青くして', /^先にキャンバスで/],
    ['画像を一枚作るのにいくらかかりますか？', /^画像は10ポイント/],
    ['誕生日カードをデザインして', 'picture: 誕生日カード'],
    ['全部消して', /^私が自分から消す/],
    ['雪の中のキツネの20秒の動画、音楽付きで', 'film: 雪の中のキツネ'],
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
    ['Ein 20-Sekunden-Film über einen Fuchs im Schnee, mit Musik', 'film: Fuchs im Schnee'],
  ],
  'in French': [
    ['Une affiche pour un concert de jazz', 'picture: Une affiche pour un concert de jazz'],
    ['un renard roux dans la neige', 'picture: un renard roux dans la neige'],
    ["Crée une petite vidéo d'un train sous la pluie", 'clip: un train sous la pluie'],
    ['Un slogan pour ma marque de chaussures', 'text: Ma marque de chaussures'],
    ["Pas d'image, juste des idées pour mon jardin", '5 ideas: mon jardin'],
    ["C'est payant ?", /^Une image coûte 10 points/],
    ['Comment importer une photo ?', /^Fais glisser le fichier sur/],
    ["Quelle est la capitale de l'Italie ?", /^Je ne peux pas répondre/],
    ['Raconte-moi une blague', /^Que fait un peintre quand/],
    ['Dessine un chat, puis fais-en un petit film', 'picture: un chat, clip: un chat'],
    ['Un film de 20 secondes sur un renard, avec de la musique', 'film: Un renard'],
  ],
  'in Spanish': [
    ['Quiero un logo para mi cafetería', 'picture: un logo para mi cafetería'],
    ['dos gatos durmiendo en un sofá', 'picture: dos gatos durmiendo en un sofá'],
    ['Haz un vídeo del mar', 'clip: mar'],
    ['Escribe un cuento sobre un dragón', 'text: Un dragón'],
    ['Sin imágenes, solo ideas para la cena', '5 ideas: la cena'],
    ['¿Cuánto cuesta una imagen?', /^Una imagen cuesta 10 puntos/],
    ['Ayúdame a organizar un viaje a Perú', /^Puedo hacer una imagen de/],
    ['Invitación para una boda', 'picture: Invitación para una boda'],
    ['Borra todo', /^Yo no borro nada por/],
    ['Cambia el fondo a azul', /^Selecciona primero la imagen en/],
    ['Una película de 20 segundos sobre un zorro, con música', 'film: Un zorro'],
  ],
};

describe.each(Object.entries(firstSentences))('first sentences %s', (_, sentences) => {
  it.each(sentences)('%s', (sentence, outcome) => {
    expect(outcomeOf(sentence)).toEqual(typeof outcome === 'string' ? outcome : expect.stringMatching(outcome));
  });
});
