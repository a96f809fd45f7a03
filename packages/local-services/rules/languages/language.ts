import type { Material } from '../application-blocks.js';

/** What the rules understand and say in one language. */
export interface Language {
  /** A code such as "en-US". */
  code: string;
  /** A colon and the blanks that belong to it. */
  colon: string;
  /** Words that tell the language from the others; each match counts. */
  marks: RegExp;
  /** What can be wanted. Of the works that a sentence names, the last one counts: a film poster is a poster. */
  wishes: {
    page: RegExp;
    /** Words about a film: what cannot be one clip. */
    film: RegExp;
    clip: RegExp;
    picture: RegExp;
    cards: RegExp;
    board: RegExp;
    music: RegExp;
    /** Wishes to write something, whatever it is. */
    text: RegExp;

    summary: RegExp;
    arrange: RegExp;
    /** Wishes to draw or paint. */
    drawing: RegExp;
    /** Wishes to change a picture that is there. */
    change: RegExp;
    /** Wishes to change words that are there. A title may also stand in a picture. */
    rewrite: RegExp;

    /** Wishes to hear what the material library holds. */
    stock: RegExp;
    /** Wishes to find what lies twice there. */
    duplicates: RegExp;
    /** Wishes to find or order single materials there, and to make nothing. */
    materials: RegExp;
    /** Wishes to put selected materials on the canvas. */
    place: RegExp;

    /** One more thing, in the middle of a task. */
    also: RegExp;
    stop: RegExp;
    /** Nothing new: what was interrupted. */
    goOn: RegExp;
  };
  grammar: {
    /** Begins a clause that tells what is not wanted. */
    refusal: RegExp;
    /** What ends a wish without changing it: "please", or the music of a film. */
    besides: RegExp;
    /** What stands between the first thing to be done and the next. */
    next: RegExp;
    /** What a work is about, as that does not tell what it is: "a poster | for a music festival". */
    about: RegExp;
    /** What stands before the thing that is wanted: "Can you make me". */
    asking: RegExp;
    /** A topic that was named before: "it". */
    pronoun: RegExp;
    /** Some of the cards, in contrast to all: "these two". */
    someCards: RegExp;
    question: RegExp;
  };
  /**
   * Where the group `topic` says what the work is about. The first that fits counts, and before all of them where it is
   * told by itself: "The hero is".
   */
  topics: Partial<Record<'told' | 'picture' | 'film' | 'board' | 'any', RegExp[]>>;
  /** Questions about the application, which count before any wish in them. */
  help: Answer[];
  /** What people say besides, when they want nothing. */
  smallTalk: Answer[];
  /** Titles and texts of the cards of a board. */
  ideas(topic: string): [title: string, text: string][];
  /**
   * Four lines each, for what can be written without knowing anything: "{topic}", or "{Topic}" where a sentence begins. The last one
   * introduces something to its readers.
   */
  writings: [kind: RegExp, text: string][];
  /** An outline to fill in, for everything else that could be written. */
  outline: string;
  /** A short film that suits any topic. */
  film: {
    look: string;
    lookText(topic: string): string;
    script: string;
    /**
     * Twelve: title, what is seen, and how, with its seconds last. The first ones may name the topic as something new, the later ones
     * as known: "a boat", then "the boat".
     */
    shots(topic: string): string[];
    /** Begins a story with whom it is about, in the group `hero`: "a paper boat | drifts through the rain". */
    hero: RegExp;
    /** Where the same one does the next thing: "and comes to rest". */
    next: RegExp;
    /** Names one of them, by the group `number` or `ordinal`: "shot 3", "the third shot". */
    shot: RegExp;
    /** Tells what a shot is to show instead, in the group `seen`. */
    instead: RegExp;
    done(count: number, seconds: number): string;
  };
  say: {
    /** What else could be done with the user's words, to follow "I can". */
    offers: Record<Offer, string>;
    offer(offers: string): string;
    /** Asks for the subject of a film. */
    aboutWhat: string;
    /** Says what can be changed in a picture instead. */
    keepsPicture: string;
    /** Says that these words would not be seen in a picture. */
    noShape(words: string): string;
    /** Asks whether to draw only this of an order, in the languages that pictures understand. */
    drawKnown?(known: readonly string[]): string;
    cannotSet(setting: string): string;
    cannotSee: string;
    /** Said in place of guessing what is worth points. */
    unsure(next?: string): string;
    /** The answer to a question that rules cannot answer. */
    noAnswer: string;

    /** A topic when the user has named none. */
    anyTopic: string;
    topic: string;
    ideasAbout(topic: string): string;
    howMany: string;
    boardDone(count: number): string;
    cardsDone(count: number): string;
    textDone: string;
    /** Says how the user can change a text that is there. */
    keepsText: string;
    newCard: string;

    newMedia: Record<'image' | 'video', string>;
    newPage: string;
    model: string;
    mediaReady: string;
    mediaDone: Record<'image' | 'video', string>;
    /** Said when there is no picture to change. */
    selectPicture: string;
    noShot(number: number): string;
    /** Says how else a page can be changed. */
    keepsPage: string;
    placed(title: string): string;
    /** Says that there is no music yet, with a link to the settings where it can be downloaded. */
    noMusic: string;
    /** Says what can be done instead of subtitles and spoken words. */
    noSubtitles: string;
    noPoints: string;
    tooBusy: string;

    newSkill: string;
    skillIdea: string;
    skillDone(name: string): string;

    arranged(count: number): string;
    /** Said when some cards are meant, and none is selected. */
    whichCards: string;
    summary(count: number): string;
    nextStep: string;
    emptyCanvas: string;

    /** Tells how many were looked at. */
    materials(count: number): string;
    kinds: Record<Material['kind'], string>;
    favorites: string;
    uncollected: string;
    /** Begins a list of names. */
    duplicates: string;
    noDuplicates: string;
    noMaterials: string;
    /** Says what can be done in the library, and how. */
    inLibrary: string;
    /** Said when not all of the library was looked at. */
    mayHoldMore: string;

    declined: string;
    /** Said to whoever agrees in words to a plan that costs points. */
    choose: string;
    /** Said of work that the rules know nothing about. */
    done: string;
    stopped: string;
    failed(reason?: string): string;
  };
}

export type Answer = [question: RegExp, answer: string];

export type Offer = 'picture' | 'board' | 'film';
