/** What the rules understand and say in one language. */
export interface Language {
  /** Words that tell the language from the others; each match counts. */
  marks: RegExp;
  wishes: {
    board: RegExp;
    cards: RegExp;
    film: RegExp;
    picture: RegExp;
    page: RegExp;
    music: RegExp;
    text: RegExp;
    arrange: RegExp;
    summary: RegExp;
    /** One more thing, in the middle of a task. */
    also: RegExp;
    stop: RegExp;
    /** Nothing new: what was interrupted. */
    goOn: RegExp;
    greeting: RegExp;
    wellbeing: RegExp;
    thanks: RegExp;
    abilities: RegExp;
  };
  /** Where the group `topic` says what ideas or a picture are to be about. The first that fits counts. */
  topics: RegExp[];
  /** Titles and texts of the cards of a board. */
  ideas(topic: string): [title: string, text: string][];
  /** A short film that suits any topic. */
  film: {
    look: string;
    lookText(topic: string): string;
    script: string;
    /** What is seen, then how. */
    shots: [title: string, seen: string, made: string][];
    done(count: number): string;
  };
  say: {
    greeting: string;
    wellbeing: string;
    thanks: string;
    abilities: string;
    /** To a question that rules cannot answer. */
    noAnswer: string;
    /** To anything else, in turn. */
    chat: [string, string, string];

    /** A topic when the user has named none. */
    anyTopic: string;
    topic: string;
    ideasAbout(topic: string): string;
    howMany: string;
    boardDone(count: number): string;
    cardsDone(count: number): string;
    newCard: string;

    newMedia: Record<'image' | 'video', string>;
    newPage: string;
    model: string;
    shape: string;
    mediaReady: string;
    mediaDone: Record<'image' | 'video', string>;
    placed(title: string): string;

    newSkill: string;
    skillIdea: string;
    skillDone(name: string): string;

    arranged(count: number): string;
    nothingToArrange: string;
    summary(count: number): string;
    nothingSelected: string;

    declined: string;
    /** Said of work that the rules know nothing about. */
    done: string;
    stopped: string;
    failed(reason: string): string;
  };
}
