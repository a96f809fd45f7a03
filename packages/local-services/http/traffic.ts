import type { LocalServiceName, RecordedRequest, ScriptedAnswer } from '../service-script.js';

/** Tests look at what they have just caused; a person's session may last for days. */
const mostRecordedBytes = 256 * 1024 * 1024;

/** What the services were asked, and what they were told to answer next. */
export class Traffic {
  #scripted: { answer: ScriptedAnswer; left: number }[] = [];
  #recorded: { request: RecordedRequest; bytes: number }[] = [];
  #recordedBytes = 0;

  script(answers: readonly ScriptedAnswer[]): void {
    this.#scripted.push(...answers.map((answer) => ({ answer, left: answer.times ?? 1 })));
  }

  /** The next scripted answer of the service, which is used up by this. */
  take(service: LocalServiceName): ScriptedAnswer | undefined {
    const next = this.#scripted.find(({ answer, left }) => answer.service === service && left > 0);
    if (!next) return undefined;
    next.left -= 1;
    if (next.left === 0) this.#scripted.splice(this.#scripted.indexOf(next), 1);
    return next.answer;
  }

  record(request: RecordedRequest, bodyBytes: number): void {
    const bytes = bodyBytes + 1_000;
    this.#recorded.push({ request, bytes });
    this.#recordedBytes += bytes;
    while (this.#recordedBytes > mostRecordedBytes) this.#recordedBytes -= this.#recorded.shift()?.bytes ?? 0;
  }

  requests(service?: LocalServiceName): RecordedRequest[] {
    const all = this.#recorded.map(({ request }) => request);
    return service ? all.filter((request) => request.service === service) : all;
  }

  reset(): void {
    this.#scripted = [];
    this.#recorded = [];
    this.#recordedBytes = 0;
  }
}
