/*
 * Teaches the rules English: patterns that recognise what a user wants, and the sentences, lists
 * and templates that answer. In goalIn a sentence meets the help patterns first; when none fits,
 * the grammar cuts away refusals, extras and topics, and the wishes and writings tell which work
 * is left. The type of a language is taken from this object, so a key that is added, renamed or
 * dropped here changes what the others have to offer. Everything is built once on import, so the
 * prices quoted in one of the answers are those of that moment.
 */
import { pointsPerResult } from '../../media/prices.js';

/**
 * The last answer in `help`, for questions such as "What can you do?". New users copy its examples
 * word by word, so the patterns below have to understand each of them. "Draw a lighthouse at
 * night" names no work, and `drawing` makes it a picture; "Tidy up the canvas" fits `arrange`;
 * "Write a poem about autumn" loses its topic first and becomes a text through the poem in
 * `writings`. Try the examples again when a pattern changes. The constant must stand before
 * `english`, which reads it while it is being built.
 */
const abilities =
  'I follow a few simple rules, so that you can try everything here without an account. Say for example:\n\n- Draw a lighthouse at night\n- Make a clip of waves on a beach\n- Make a board of ideas for a summer party\n- Write a poem about autumn\n- Tidy up the canvas\n- Make a web page of the selection';

/** A text that is there. */
const writing = String.raw`(?:the|this|that|these|my|our|your) (?:[\w’']+ ){0,3}?(?:texts?|story|tale|poem|song|lyrics|titles?|headlines?|captions?|slogans?|wording|spelling|mistakes|sentences?|paragraphs?|letter|post|script|voice-?over)\b`;

/**
 * Serves twice, in `help` for sentences that begin like "Add subtitles" and as `say.noSubtitles`,
 * so that both give the same words. The help pattern has to stay tied to the beginning of the
 * sentence: if it also fitted "Make a film with subtitles", goalIn would find help instead of a
 * wish, and no film would be made.
 */
const noSubtitles = 'I cannot make subtitles or a voice-over. Write on the cards of the shots what one reads or hears.';

type Answer = [question: RegExp, answer: string];

/** What the rules understand and say in a language. The others take from here what answers only the pages, which know no more than Chinese. */
export type Language = typeof english;
/**
 * The union of the keys under `say.offers`, at present picture, board and film, which are also
 * goals in goal.ts. A further key there widens this type, and each language then needs a phrase
 * for it.
 */
export type Offer = keyof Language['say']['offers'];

/**
 * The keys under `wishes` must match the list of works in goal.ts, which looks the patterns up by
 * name and compares where their last matches end: in "a film poster", `clip` ends at 6 and
 * `picture` at 13, so a picture is wanted. Leave the flag g off patterns that are used with
 * `test`, because they would remember their position from one sentence to the next; `film.shot`
 * has it, and goalIn uses `search`, which ignores that position. `grammar.next` must not capture
 * anything, since `split` would put the captured text among the steps.
 */
export const english = {
  code: 'en',
  colon: ': ',
  /** Words that tell the language from the others; each match counts. */
  marks:
    /\b(?:i|it|that|this|to|about|have|but|not|the|an?|is|are|and|for|with|of|my|your|you|what|how|please|make|add|draw|hi|hello|hey|thanks?|ideas?|up|cards?|stop)\b/gi,
  /** What can be wanted. Of the works that a sentence names, the last one counts: a film poster is a poster. */
  wishes: {
    page: /\b(?:web ?(?:page|site)|(?:landing|home) ?page)s?\b/i,
    /** What cannot be one clip. */
    film: /\b(?:storyboard|shot ?list|screenplay)s?\b|\bplan\b.*\b(?:film|movie|video|clip|commercial|trailer)\b/i,
    clip: /\banimate .*|\b(?:film|movie|vid(?:eo)?|clip|commercial|ad|advert|promo|loop|documentary|trailer|animation|animate|reel|tiktok)s?\b|\b(?:sec(?:ond)?|min(?:ute)?)s? (?:spot|teaser)/i,
    picture:
      /\b(?:pic(?:ture)?|image|photo|illustration|drawing|painting|portrait|logo|icon|poster|flyer|banner|invitation|comic(?: strip)?|cartoon|sticker|wallpaper|avatar|(?:album|book) cover|thumbnail|key visual|mock-?up|variation|billboard|pattern|infographic|watercolou?r|(?<=(?:birthday|greeting|christmas|thank.you|business|post) ?)card|card for .*(?:birthday|wedding))s?\b/i,
    cards: /\b(?:add|create|make|put|write|new)\b.*\b(?:cards?|notes?)\b/i,
    board: /\b(?:ideas|(?:idea|mood ?)?boards?|brainstorm\w*|mind ?maps?)\b/i,
    music: /\b(?:music|soundtrack)\b|^(?:add|use|put|set it to) .*(?:piano|guitar|violin)\W*$/i,
    /** Wishes to write something, whatever it is. */
    text: /\b(?:write|compose|fill in)\b/i,
    summary:
      /\b(?:sums? (?:\w+ )?up|summar\w+|recap|what(?:['’]?s| is) on (?:this|the|my) (?:canvas|board)|analy[sz]e)\b/i,
    arrange:
      /\b(?:arrange|tidy|organi[sz]e|align|clean up|sort (?:the|my|these|all))\b|^(?:line .*up|(?:put|place|lay) .*\bin(?:to)? (?:\w+ )?(?:row|column|line|order)s?)\b/i,
    drawing: /\b(?:draw|paint(?! (?:the|my|our|your|it|him|her)\b)|sketch|illustrate)\b/i,
    change:
      /\b(?:turn|change|replace|swap|convert)\b.* (?:into|to|with|by)\b|\b(?:make|turn) (?:(?:the|this|my) \w+|it|him|her|them) (?!\d|(?:about|for|of|with|on)\b)\w+|\b(?:remove|blur|change|brighten|darken|retouch|enhance|restore|sharpen|edit|fix|improve) .*(?:background|colou?r|sky|photo|picture|image)|^(?:it |a bit |a little |much )?(?:same|(?:bigg|small|larg|dark|bright|light|warm|cold|cool|soft|clos|old|young|calm)er|as an?|(?:add|give (?:it|him|her|them)) (?:an?|some|more) )\b|^(?:the|my|this|that|your) (?:\w+ )?(?:picture|image|photo|drawing|poster|logo)s? (?:is|are|looks?|has|have)\b|^(?:combine|merge|put .*(?:logo|picture|image|photo)s?)\b/i,
    /** Wishes to change words that are there. A title may also stand in a picture. */
    rewrite: new RegExp(
      String.raw`^(?:(?:rewrite|rephrase|translate|proofread|shorten|lengthen)\b(?!.*\b(?:clip|film|video|movie|shot)s?\b)|(?:(?:change|fix|correct|check|make|add .* to) )?${writing}(?!.*\b(?:in)?to an?\b)|(?:(?:make|write) it )?(?:a bit |a little |much |even )?(?:(?:short|long|funni|simpl)er|more formal)\W*$)`,
      'i',
    ),
    stop: /^\W*(?:please )?(?:stop|cancel|enough|halt|never mind)\b/i,
    /** Nothing new: what was interrupted. */
    goOn: /^\W*(?:please )?(?:go on|continue|carry on|keep going)(?: please)?\W*$/i,
  },
  grammar: {
    refusal:
      /^\W*(?:(?:please|i|we|and|but|just) )*(?:don['’]?t|do not|can['’]?(?:t|not)|no(?!,? i (?:mean|want))|not|without|never|instead of|nothing)\b/i,
    /** What ends a wish without changing it: "please", or the music of a film. */
    besides:
      /(?<=\S)(?:,?\s*(?:(?:with|from|using) (?:all )?(?:these|those|the selected) \w+|with music|for me|please|(?:can|could) you help(?: me)?)|[,.!?] (?:thanks|thank you))+(?=[\s.!?]*(?:$|,))/i,
    /** What stands between the first thing to be done and the next. */
    next: /[,;.]?\s+(?:and\s+)?(?:then|after that)\b[,:]?\s+|(?:,|,?\s+and)\s+(?=(?:make|create|draw|paint|illustrate|write|animate|turn|film|add)\b|(?:an?|another|one) (?:\w+ )?(?:picture|image|photo|drawing|clip|video|film) (?:of|about)\b)/i,
    /** What a work is about, as that does not tell what it is: "a poster | for a music festival". */
    about:
      /(?!.*\binto .*(?:clip|film|movie|video)\b)\s(?:about|for(?!.*(?:birthday|wedding))|of|with|on|showing)\s(?<topic>.+)/is,
    asking:
      /^\W*(?:(?:no|i mean|maybe|hi|hello|hey|there|thanks|please|now|and|ok|then|quickly|(?:can|could|will|would) (?:(?:yo)?u|i (?:get|have))|i(?: want(?: you to)?| need|['’]d (?:like|love)| would like)|let['’]?s|help me(?: with)?|have|just|only|add|put|compose|do|collect|make|turn|create|design|generate|draw|paint|sketch|illustrate|tell|give|as|write|plan|me(?! and\b)|us|to)[\s,.!]+)+/i,
    pronoun:
      /^(?:it|(?:an? )?picture|(?:another )?one|this|that|them|these|those|him|her|me|us|(?:\w+ )?(?:variation|version|alternative)s?|(?:the|this|that|my|our) (?:\w+ )?(?:picture|image|photo|drawing|storyboard|idea|film|video|clip)s?|(?:\w+ ){1,2}(?:story|poem|text|slogans|caption|titles?|lines|voice-?over))(?: again| into an? [\w ]+)?$/i,
    question: /^\W*(?:how|what|why|when|where|who|which|is|are|does|do (?:you|i|we|they)|did)\b|\?\s*$/i,
  },
  /** Where the group `topic` says what the work is about. The first that fits counts, `told` before all others. */
  topics: {
    told: [/^\W*(?:about|the (?:hero|heroine|subject|topic|theme) is)\s+(?<topic>.+)/i],
    film: [/\banimate\s+(?<topic>.+)/i, /^(?<topic>.+) into .*(?:clip|film|movie|video)\b/i],
    picture: [/\b(?:pic(?:ture)?|image|photo|illustration|drawing|painting)s? (?:of|with|showing)\s+(?<topic>.+)/i],
    any: [/\bfor\s+(?<topic>.+)/i],
  } as Partial<Record<'told' | 'picture' | 'film' | 'board' | 'any', RegExp[]>>,
  /** Questions about the application, which count before any wish in them. */
  help: [
    [
      /^(?:my|the) (?:\w+ )?(?:picture|image|photo|clip|video|film|file|card)s?(?: \w+)* (?:gone|disappeared|vanished|missing|lost)\W*$|^(?:where(?:['’]s| is| are)|i (?:can['’]?t|cannot) (?:see|find)) (?:my|the)\b/i,
      'Everything lies on the canvas: “Show the whole canvas”, at the bottom left, brings it into view. The files are in the folder of your project.',
    ],
    [
      /\b(?:open|go to|change|where|switch|turn|set)\b.*\b(?:settings|(?:dark|light) mode|the language)\b/i,
      'Click your account at the bottom left and choose “Settings”: the language is there, and light or dark.',
    ],
    [/^(?:add|make|write|create|put) (?:\w+ )?subtitles\b/i, noSubtitles],
    [
      /^(?:add|insert) .*\bshots?\b/i,
      'The shots are yours to change: double-click one to rewrite it, or say “Replace shot 3 with …”.',
    ],
    [
      /^(?:crop|upscale|extend|expand|resize|rotate|flip)\b/i,
      'Select the picture: the buttons above it expand it, enlarge it, crop it or turn it.',
    ],
    [
      /^(?:group|connect|select|zoom|move)\b|\btoo (?:big|large|small|tiny)\b/i,
      'That is quicker by hand. Drag a corner of a card to resize it, click cards with Shift to group them, drag from the circle beside a card to connect it, and turn the wheel to zoom.',
    ],
    [
      /\b(?:all|each|every|both)\b.* shots?\b/i,
      'I make one shot after the other, because each costs points. Begin with “a picture of shot 1”.',
    ],
    [
      /^(?:make(?=.*er\W*$)|cut|trim|shorten|lengthen|speed up|slow down) \w+ (?:clip|video|film|movie)\b/i,
      'I cannot change a clip, but I can make another: tell me what it shows, and how long it lasts.',
    ],
    [
      /^(?:make|create|open|start|add|rename) \w+ (?:new )?(?:canvas|project)\W*$/i,
      'Canvases are listed on the left: the plus makes a new one, and the menu of each renames it. The name above them leads to all projects.',
    ],
    [
      /^(?:undo|redo|revert|(?:take|bring) \w+ back|go back\b)/i,
      'The arrow above the canvas (Ctrl+Z) takes back the last step, also one of mine.',
    ],
    [
      /^(?:how|where)\b.*\b(?:save|export|download|share|print)\b|^(?:export|download|share|print)\b/i,
      'Everything is saved by itself, in the folder of your project. For a copy elsewhere, right-click it on the canvas and choose “Save as”.',
    ],
    [
      /^(?:how much|what\b.*\b(?:costs?|price)|(?:is|are) \w+ free|do i (?:have|need) to pay)\b/i,
      `A picture costs ${pointsPerResult.image} points and a clip ${pointsPerResult.video}. You are asked each time. Everything else costs a point or two.`,
    ],
    [
      /^(?:how|where|(?:can|may) i)\b.*\b(?:add|import|upload|insert|put|use|open)\b.*\b(?:picture|image|photo|file|logo)s?\b|^(?:upload|import|(?:add|use) my) (?:\w+ )?(?:picture|image|photo|file)s?\W*$/i,
      'Drag the file onto the canvas, or copy it and paste it there.',
    ],
    [
      /^(?:(?:how|where|can you)\b.*)?\b(?:delete|remove|erase|clear)\b(?!.*\b(?:from|in|background)\b).*\b(?:everything|all|cards?|notes?|canvas|it|this|that|them|pictures?|clips?|shots?|last|music|sound)\b/i,
      'I delete nothing on my own. Select what you no longer need and press Delete. Ctrl+Z brings it back.',
    ],
    [
      /^(?:how|where) (?:do|can|to|could|should)\b.*\b(?:make|create|draw|generate|get|write|start|begin)\b|^(?:can|do) you (?:draw|paint|write|make \w+s)\W*$|\b(?:who are you|what (?:can|do) you do|what is this(?: \w+)?\W*$|help me\W*$)|^help\W*$|\bhow does (?:this|it) work\b|^i (?:don['’]?t|do not) know (?:what|how|where) to \w+\W*$/i,
      abilities,
    ],
  ] as Answer[],
  smallTalk: [
    [
      /\bbored\b|\bwhat (?:should|could|can) i \w+(?: here)?\W*$|\bsurprise me\b/i,
      'How about “a red fox in the snow”, or “a film about a lost umbrella”? Say one of them, and I begin.',
    ],
    [/\b(?:thanks|thank you|thx)\b/i, 'You are welcome! Just say what comes next.'],
    [
      /^\W*(?:(?:yes|yeah|yep|ok(?:ay)?|sure|fine|cool|nice|great|good|perfect|lovely|wow|lol|well done|love it)\W*)+$/i,
      'All right! Just say what comes next.',
    ],
    [
      /^\W*(?:i (?:don['’]?t like|hate) (?:it|this|that)|(?:that|this|it)\b.* (?:ugly|bad|wrong|awful|terrible)|(?:try )?again|another one|onc?e more)\b.{0,20}$/i,
      'Tell me what should be different, for example “Make the sky red”. For another try with the same words, select the card and press Generate.',
    ],
    [/\bjokes?\b/i, 'Why did the picture go to prison? It was framed.'],
    [
      /^\W*(?:hi|hello|hey|how (?:are you|is it going)|good (?:morning|afternoon|evening))\b/i,
      'Hello! What shall we make today? I can draw a picture, make a clip, collect ideas or tidy up your cards.',
    ],
  ] as Answer[],
  // Number, order and titles have to stay the same whatever the topic is. ideaBoard takes the
  // first entries, askForBrief calls this merely to count them, and the title tells whether a card
  // has been made already, so a title that changed with the topic would bring the card a second
  // time. With six entries the question offers 3, 4, 5 and 6 ideas; the usual five leave out "A
  // small start", and a wish for nine ends at six. The topic follows a colon or "of", so it should
  // read as a noun phrase.
  ideas: (topic: string): [title: string, text: string][] => [
    ['Who it is for', `Picture one person who will love this: ${topic}. What do they need most?`],
    ['The mood', `Three words for how it should feel. Which colours and sounds say the same?`],
    ['The opening', `The very first thing that people see of it. What makes them stay?`],
    ['A surprise', `Something that nobody expects of ${topic}: small, but worth telling a friend.`],
    ['The opposite', `What would the dullest version look like? Turn each point around.`],
    ['A small start', `What could be ready by tomorrow? Make that, show it to someone, then go on.`],
  ],
  /** What can be written without knowing anything: "{topic}", or "{Topic}" where a sentence begins. The last one introduces something. */
  writings: [
    [
      /\b(?:poems?|haikus?|verses?|rhymes?|songs?|lyrics)\b/i,
      '{Topic},\nand nobody in a hurry.\nA little light stays on the table.\nI leave it there for you.',
    ],
    [
      /\b(?:story|stories|tales?)\b/i,
      'This is a story about {topic}.\n\nFor a long time nothing happened. Then, one morning, something small was missing.\n\nIt took all day to look for it, and the whole neighbourhood helped.\n\nWhat they found in the end was better.',
    ],
    [
      /\b(?:slogans?|taglines?|mottos?)\b/i,
      '- {Topic}. As it should be.\n- {Topic}. You will be back.\n- Today is a good day for {topic}.\n- First {topic}, then everything else.',
    ],
    [
      /\b(?:posts?|captions?)\b/i,
      'Something new: {topic}.\n\nWe have worked on it for a while, and now it is yours.\n\nCome by, try it, and tell us what you think.\n\nWhoever brings a friend makes us twice as happy.',
    ],
  ] as Answer[],
  /** What anything else begins with that could be written. */
  outline: '**{Topic}**\n\n- In one sentence:\n- What matters most:\n- What should happen next:',
  film: {
    look: 'Look',
    // Markdown with the topic in bold and a list of three points below it. Nothing but the topic
    // varies, and it goes in as it is, so asterisks within it would mix with those that make it
    // bold.
    lookText: (topic: string) =>
      `**${topic}**\n\n- **Feeling:** quiet at first, warm at the end\n- **Light:** soft and low\n- **Colours:** three at most, one of them bright`,
    script: 'Script',
    // Each entry has three parts between bars: a title, what is seen, and the camera with the
    // sound after a middle dot. The first three shots introduce the topic as it was given, the
    // later ones speak of it as known: "a paper boat" becomes "the paper boat", while "my dog" or
    // "rain" stays as it is. The replacement looks for a small letter at the very beginning, so "A
    // paper boat" is not changed either. "Getting ready" names no topic at all. The twelve shots
    // tell one story, and the last returns to the place of the first, so their order matters.
    shots: (topic: string, known = topic.replace(/^an? /, 'the ')) => [
      `The place | Nobody there yet. One thing tells already: this is about ${topic}. | Wide, still · only the wind`,
      `A detail | Very close, a first detail of ${topic}. We do not see the whole yet. | Close, from above · small sounds`,
      `First sight | Now we see ${topic}, whole and quiet. | Medium, slow push in · a breath`,
      `Somebody else | Somebody stops, looks at ${known}, and says nothing. | From behind · steps`,
      `The wish | Again ${known}, and close by what is missing. Nobody says it. | Over the shoulder · music begins`,
      `The first try | Something goes wrong with ${known}, and that is a little funny. | Handheld · the music stops`,
      `The pause | For a moment nothing moves around ${known}. Only the light changes. | Wide, still · silence`,
      `The idea | A small thing from the beginning turns out to be the key to ${known}. | Very close · one clear note`,
      'Getting ready | Hands at work, quick and sure. We can only guess what comes of it. | Close · a beat begins',
      `It works | Everything moves around ${known}, and others come to see. | Wide, slow rise · full music`,
      `The faces | One face after the other, all turned to ${known}. | Close, slow pan · full music`,
      `The last look | The same place as at first, now with ${known}. Nothing is as it was. | Wide, still · the wind again`,
    ],
    /** Begins a story with whom it is about: "a paper boat | drifts through the rain". */
    hero: /^(?<hero>(?:an?|the|my|our|two|three|four|some)(?: (?!(?:who|that|which|in|on|at|of|with|from|for|to|and)\b)[\w'-]+)+?)(?= (?:\w+ (?:an?|the|his|her|its|their|off|out|up|to|into|through)\b|\w*[^s\W]s |(?<=^(?:two|three|four|some) .*s )(?!\w+ing\b)\w+ ))/i,
    /** Where the same one does the next thing: "and comes to rest". */
    next: /,?\s+(?:and|then)\s+(?:then\s+)?(?=\w*[^s\W]s\b)/i,
    shot: /\bshot (?:no\.? |number )?(?<number>\w+)|\b(?<ordinal>\w+)(?= shot\b)/gi,
    instead: /\bshot\b[^:]*?\s(?:with|by)\b:?\s*(?<seen>.+)/i,
    // The wording is always plural, which agrees with shotsIn, as that passes over a count of one.
    // The request it suggests has to be one that the rules understand: "a picture of shot 1" loses
    // " of shot 1" to `grammar.about`, and what remains names a picture.
    done: (count: number, seconds: number) =>
      `The film is on the canvas as a plan: a storyboard of ${count} shots in ${seconds} seconds. Change what you like, then ask me for a picture or a clip of shot 1.`,
  },
  say: {
    offers: { picture: 'make a picture of it', board: 'collect ideas for it', film: 'plan a film about it' },
    offer: (offers: string) => `I can ${offers}. Which one would you like?`,
    aboutWhat: 'What should the film be about? One sentence is enough, such as “a paper boat drifts through the rain”.',
    keepsPicture:
      'I cannot make that change. In my own pictures I can change things, colours, light, weather, season and background: “Make it night”. For another shape, order a new picture: “Draw a cat, 9:16”.',
    // The quotation marks set the words apart, so that several of them, or a word that would not
    // fit the grammar, still leave a readable sentence.
    noShape: (words: string) => `I know no shape for “${words}”, so a picture would not show it.`,
    drawKnown: (known: readonly string[]) => `Shall I draw what I know: ${known.join(', ')}?`,
    // The setting ends the sentence without a full stop, so a value or a whole phrase can stand
    // there, and any punctuation has to come with it.
    cannotSet: (setting: string) => `This cannot be ordered: ${setting}`,
    cannotSee: 'I follow simple rules and cannot see pictures, so I have no words for this one.',
    // The first sentence is fixed; `next` replaces the hint after it and should be a complete
    // sentence with its own full stop. The example about the lighthouse appears when the argument
    // is left out or undefined.
    unsure: (next = 'Tell me one thing at a time, such as “Draw a lighthouse at night”.') =>
      `I am not sure what you mean, because only a few simple rules are at work here. ${next}`,
    noAnswer: 'I cannot answer that, because only a few simple rules are at work here.',
    anyTopic: 'something new',
    topic: 'Topic',
    // Used in several places of the idea board: as the title of its heading card, as the title of
    // the question and of its single step, and as the first line when the ideas are listed in a
    // conversation. It therefore has to work as a title, without a full stop.
    ideasAbout: (topic: string) => `Ideas: ${topic}`,
    howMany: 'How many ideas?',
    // Gets the number of ideas that were wanted, not of all cards made. A board of five ideas has
    // a heading card as well, and perhaps cards that the user added in between, but the sentence
    // still says 5.
    boardDone: (count: number) => `The board is ready, with ${count} ideas. Which one shall we follow?`,
    // Only a count of exactly one takes the singular; 3 gives "The 3 cards are on the canvas."
    cardsDone: (count: number) =>
      count === 1 ? 'The card is on the canvas.' : `The ${count} cards are on the canvas.`,
    textDone: 'A few lines to begin with are on the canvas. Change what you like.',
    keepsText: 'I cannot rewrite what is there, but you can: double-click its card, copy it or delete it.',
    newCard: 'New card',
    newMedia: { image: 'New picture', video: 'New clip' },
    newPage: 'New page',
    model: 'Model',
    mediaReady: 'The card is ready. Press Generate on it when you like.',
    mediaDone: { image: 'Your picture is on the canvas.', video: 'Your clip is on the canvas.' },
    selectPicture: 'Select the picture on the canvas first, then tell me again what to change.',
    // Takes a number and not the words of the user, so a caller has to turn "third" into 3 first.
    // The way out that it suggests is understood: the word "storyboard" alone fits `wishes.film`.
    noShot: (number: number) => `I find no shot ${number} on this canvas. Say what it shows, or ask for a storyboard.`,
    keepsPage: 'I cannot change a page. Right-click it and choose “Reveal in folder”: edits to its file show at once.',
    // Keep these quotation marks among those that `names` in goal.ts knows. When a user repeats a
    // title together with its marks, instructionIn takes it out, so a card called “Summary” does
    // not ask for a summary.
    placed: (title: string) => `“${title}” is on the canvas.`,
    // Lists the titles in the order given, with commas between them. Call it with at least one
    // title, because an empty list would leave nothing after the colon.
    notOnPage: (titles: readonly string[]) => `The page cannot show: ${titles.join(', ')}.`,
    noSubtitles,
    noMusic: 'There is no music yet. Get it in the [music settings](#ambrel-settings-music-package), then ask again.',
    noPoints: 'You have too few points left. The card waits on the canvas until there are more.',
    tooBusy: 'The service is too busy, so nothing was made. Press Generate on the card in a few minutes.',
    newSkill: 'New skill',
    skillIdea: 'What should it do for you? One sentence is enough.',
    // The name becomes part of a command that the user types or copies, so it must be the exact
    // name of the skill and not a title made for reading. It stands last and without a full stop,
    // which could otherwise be copied along with it.
    skillDone: (name: string) => `The skill is ready. From your next message on you can use it: /skill:${name}`,
    whichCards: 'Which cards? Select them and ask me again, or say “Tidy up the canvas” for all of them.',
    // Here the verb changes with the number as well, so the two cases are whole sentences: 1 gives
    // "The card is in its place.", and 4 gives "4 cards are in order."
    arranged: (count: number) => (count === 1 ? 'The card is in its place.' : `${count} cards are in order.`),
    // Ends with a colon in both cases, so the summary itself has to follow. A single card is not
    // counted: "In short:" says enough.
    summary: (count: number) => (count === 1 ? 'In short:' : `${count} cards in short:`),
    nextStep: 'Next, you could select some cards and ask me for a web page, or for a picture of one.',
    emptyCanvas: 'The canvas is still empty. Tell me what to begin with.',
    materials: (count: number) => (count === 1 ? 'I looked at one material.' : `I looked at ${count} materials.`),
    kinds: { image: 'Pictures', video: 'Videos', audio: 'Audio', html: 'Web pages', file: 'Other files' },
    favorites: 'Favorites',
    uncollected: 'In no collection',
    duplicates: 'These have the same name and size, so they may be duplicates:',
    noDuplicates: 'I found no duplicates: no two materials have the same name and size.',
    noMaterials: 'There are no materials to see here.',
    inLibrary:
      'Here I can only review what you see, and find duplicates. The magnifier beside “Import” finds materials by name. Select some to put them on the canvas, collect or delete them.',
    mayHoldMore: 'There may be more in the library that I have not looked at.',
    declined: 'All right, I leave everything as it is.',
    thisFirst: 'First this plan, then what you have just ordered.',
    choose: 'Because this costs points, please choose with one of the buttons.',
    done: 'That is done.',
    stopped: 'I have stopped. What is done so far stays on the canvas.',
    // Without a reason, or with an empty one, the sentence ends with a full stop instead of an
    // open colon. A given reason is added unchanged, so it has to bring its own punctuation and be
    // in the language of the user.
    failed: (reason?: string) => (reason ? `That did not work: ${reason}` : 'That did not work.'),
    changed: 'You have changed something there meanwhile, so I have left it. Ask me again if you still want this.',
  },
};
