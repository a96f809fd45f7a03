/** More in one message would hold up whoever answers, and here nobody could go on with the first answers meanwhile. */
const mostTogether = 500;

interface Asked<Question, Answer> {
  question: Question;
  resolve(answer: Answer): void;
  reject(error: unknown): void;
}

/** Gathers what is asked in one turn, and has it answered together. */
export class GatheredQuestions<Question, Answer> {
  readonly #answerAll: (questions: readonly Question[]) => Promise<readonly Answer[]>;
  #waiting: Asked<Question, Answer>[] = [];

  /** The answers come in the order of the questions. */
  constructor(answerAll: (questions: readonly Question[]) => Promise<readonly Answer[]>) {
    this.#answerAll = answerAll;
  }

  ask(question: Question): Promise<Answer> {
    return new Promise((resolve, reject) => {
      const isFirst = this.#waiting.push({ question, resolve, reject }) === 1;
      if (isFirst) setImmediate(() => void this.#answerWaiting());
    });
  }

  async #answerWaiting(): Promise<void> {
    const asked = this.#waiting;
    this.#waiting = [];
    // The next ones are on their way while the answers to the last are used.
    let last = Promise.resolve();
    for (let first = 0; first < asked.length; first += mostTogether) {
      const next = this.#answerTogether(asked.slice(first, first + mostTogether));
      await last;
      last = next;
    }
  }

  async #answerTogether(asked: readonly Asked<Question, Answer>[]): Promise<void> {
    try {
      const answers = await this.#answerAll(asked.map(({ question }) => question));
      for (const [index, { resolve }] of asked.entries()) resolve(answers[index]!);
    } catch (error) {
      for (const { reject } of asked) reject(error);
    }
  }
}
