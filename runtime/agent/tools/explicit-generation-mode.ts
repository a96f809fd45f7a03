import type { GenerationExecutionMode } from './run-interactions.js';

interface ModeWords {
  mode: GenerationExecutionMode;
  /** What a rejection of it means. */
  other: GenerationExecutionMode;
  /** The first group holds what names the mode by itself. The bare word counts only after a negation. */
  words: RegExp;
}

/** "Generate", "run", or "generate all of the pictures", before "automatically". */
const generate =
  '(?:generate|run)(?: (?:it|them|all|everything|this|that|these|those|both|each|of|the|my|our|\\d+|two|three|four|five|six|images?|pictures?|photos?|posters?|videos?|films?|clips?|drafts?|results?|rest)){0,4}';

const modes: readonly ModeWords[] = [
  {
    mode: 'manual',
    other: 'automatic',
    words: new RegExp(
      `(${generate} manually|manual (?:mode|generation)|手动(?:执行|生成|模式))|\\bmanual(?:ly)?\\b|手动`,
      'g',
    ),
  },
  {
    mode: 'automatic',
    other: 'manual',
    words: new RegExp(
      `(${generate} automatically|automatic (?:mode|generation)|自动(?:执行|生成|模式))|\\bautomatic(?:ally)?\\b|自动`,
      'g',
    ),
  },
];

/** The end of a clause: within it, a negation reaches everything that follows. */
const clauseEnd = /[,.;:!?。、\n]|\b(?:but|just|instead)\b|但是?|而是/;
const negation =
  /(?<!why )\bnot\b|\b(?:never|no|without|avoid|don't|won't|can't)\b|不(?:要|用|走|必|想|能|得|许|准|可|是|需要)|无[需须]|勿|禁止|关闭|取消|(?<![分特类区])别(?!的)/;
/** What may stand between a negation and the word that it rejects: "do not use the manual mode". */
const filler =
  / |\b(?:use|using|run|generate|execute|do|choose|want|switch|to|any|the|it|them|this|images?|videos?)\b|[再使采]?用|选择?|进入|开启|给?我/;
const directNegation = new RegExp(`(?:${negation.source})(?:${filler.source})*$`);

/** A whole request, as it stands between commas and words such as "and": only these few forms, with anything after them. */
const automaticRequest = new RegExp(
  [
    '(?:^|[,.;:!?。、\\n]|\\b(?:and|then)\\b|并且?|然后|后) ?',
    '(?:(?:please|just|now|you (?:can|may)|请|帮我|给我|分别|直接|全部|都) ?)*',
    `(?:${generate} automatically\\b|(?:(?:use|choose|run in|switch to|in|with) )?(?:the )?automatic (?:mode|generation)\\b|`,
    '(?:使用|采用|选择?|用|进入|开启)?自动(?:执行|生成|模式))',
  ].join(''),
);
/** "Only make the drafts": who wants no more than that generates by hand. */
const draftsOnly =
  /\b(?:(?:only|just) (?:make|create|prepare)|(?:make|create|prepare) (?:only|just)) (?:me )?(?:the |some |a )?drafts?\b|\b(?:drafts|the draft) only\b|(?<!\b(?:not|than|is|was) )\b(?:only|just) (?:(?:the )?drafts|the draft)(?= ?(?:please|for now|first)? ?(?:[,.;:!\n]|$))|(?<!不)[只仅](?:需要?|要)?(?:创建|新建|制作|准备|做|建)?草稿|\b(?:do not|don't) generate (?:it|them|anything)(?: yet| for now)?(?= ?(?:[,.;:!\n]|$))|(?:先|暂时?)(?:不要?|别|不用)生成(?= ?(?:[,.;:!。、\n]|$))/;

/** "And don't ask me again": who says so has no doubt. It must stand by itself, since "Don't ask me to …" is another wish. */
const unasked =
  /(?<=^|[,.;:!?。、\n] ?|\b(?:and|but|please|just) |\bautomatically |自动(?:执行|生成|模式)|[请也都])(?:(?:do not|don't|dont|never|without|no need to) ask(?:ing)?(?: me)?(?: (?:again|anything|first|any questions|every time|each time|for (?:my )?(?:confirmation|approval|permission)))*|no (?:more |further )?questions(?: asked)?|(?:不用|不要|不必|无需|别)再?(?:问|确认)我?了?)(?= ?(?:[,.;:!?。、\n]|$|and\b|just\b|直接))/g;

/** Words that refuse or doubt in the sentence that names the mode, whatever they are about. */
const refusalOrDoubt =
  /\b(?:no|not|never|none|nor|dont|wont|cant|without|avoid|unless|until|if|whether|but|except|instead|rather|stop|cancel|disable|off|skip|refuse|ask|wait|before|maybe|perhaps|should|could|why|wrong|hate)\b|n't\b|\?|[不勿无没非否吗呢停禁拒免先暂等]|(?<![分特类区])别|取消|关闭|如果|但/;

/** "Generate automatically after I have seen the plan" agrees to nothing yet. A snail who wants to see the sea is no condition. */
const condition =
  /\blater\b|(?<!\bat )\bonce\b|\b(?:after|when|as soon as) (?:i|my|we|our|you)\b|\bapproval\b|(?<!\bwho \w+ ?)\b(?:to|will|can|must|i'll) (?:approve|confirm|review|check|see)\b|\b(?:show|tell) me\b|(?:确认|批准|同意|通过|审核|看过|检查)[了完]?[之以]?后|[给让]我看/;

/** Elsewhere a no counts in a sentence about generating, paying or asking, or between the user and the agent. */
const aboutTheTask =
  /\b(?:generat|pay|paid|spen[dt]|cost|charg|points?\b|money|budget|ask|confirm|approv|permission|automatic|manual|mode\b|drafts?\b|prompts?\b|plan\b)|\b(?:i|i'll|i'd|i'm|i've|we|me|us|you)\b|(?:not|n't|never|dont|stop) (?:make|making|create|creating|draw|drawing|start|begin|run|continue|do)\b|^(?:please )?(?:wait|stop|hold|pause|cancel)\b|生成|付费?|积分|点数|花钱|费用|预算|问|确认|批准|同意|许可|自动|手动|模式|草稿|提示词|方案|[我你您咱]|^请?(?:等|停|暂|取消|先?别)/;
/** "Not yet." */
const isShort = (sentence: string) => (sentence.match(/[a-z']+|\p{Script=Han}/gu) ?? []).length <= 3;

const sentencesOf = (text: string): string[] =>
  (text.match(/[^.;!?。\n]+[.;!?。\n]*/g) ?? []).map((sentence) => sentence.trim());

const holdsBack = (sentence: string) =>
  condition.test(sentence) || (refusalOrDoubt.test(sentence) && (aboutTheTask.test(sentence) || isShort(sentence)));

/**
 * Tells a plain request for automatic generation. It costs money, so no sentence may hold it back. Whoever is not
 * understood is asked, which is harmless.
 */
function asksForAutomatic(text: string): boolean {
  const sentences = sentencesOf(text);
  const naming = sentences.filter((sentence) => automaticRequest.test(sentence));
  return naming.length > 0 && !naming.some((sentence) => refusalOrDoubt.test(sentence)) && !sentences.some(holdsBack);
}

const normalized = (message: string) =>
  message
    .normalize('NFKC')
    .replace(/[‘’]/g, "'")
    .replace(/[^\S\n]+/g, ' ')
    .toLowerCase()
    .trim()
    .replace(unasked, '');

/** A message of the user, with the mode that they have chosen by a button, if any: that says more than the words. */
export interface SaidOfGeneration {
  words: string;
  chosenMode?: 'automatic';
}

/**
 * Infers the mode of a task that goes on: what was said last holds, unless what the user has added since may take it
 * back.
 */
export function inferLatestGenerationExecutionMode(
  messages: readonly SaidOfGeneration[],
): GenerationExecutionMode | undefined {
  return messages.reduce<GenerationExecutionMode | undefined>((known, { words, chosenMode }) => {
    const mode = chosenMode ?? inferExplicitGenerationExecutionMode(words);
    return mode || takesBackGenerationMode(words) ? mode : known;
  }, undefined);
}

/** Whether the words may mean that the user wants to be asked again, however they had chosen before. */
export const takesBackGenerationMode = (words: string): boolean => sentencesOf(normalized(words)).some(holdsBack);

/** How the user wants paid generation to run, when the message says so plainly. "Generate three images" does not. */
export function inferExplicitGenerationExecutionMode(userPrompt: string): GenerationExecutionMode | undefined {
  const text = normalized(userPrompt);
  if (/^(?:手动|manual)$/.test(text)) return 'manual';
  if (/^(?:自动|automatic)$/.test(text)) return 'automatic';
  const said = new Set(text.split(clauseEnd).flatMap((clause) => modes.flatMap((words) => modesIn(clause, words))));
  if (draftsOnly.test(text)) said.add('manual');
  if (said.size !== 1) return undefined;
  return said.has('manual') ? 'manual' : asksForAutomatic(text) ? 'automatic' : undefined;
}

function modesIn(clause: string, { mode, other, words }: ModeWords): GenerationExecutionMode[] {
  return [...clause.matchAll(words)].flatMap(({ 1: phrase, index }) => {
    const before = clause.slice(0, index);
    if (directNegation.test(before)) return other;
    if (!phrase) return [];
    if (!negation.test(before)) return mode;
    // "Do not begin until I run it manually" rejects nothing. Automatic generation costs money: there a doubt is a no.
    return mode === 'automatic' ? other : [];
  });
}
