import type { ConversationSessionDelta, ConversationSessionSnapshot } from '../../../shared/contracts/application.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import { listChange } from '../../../shared/replica/list-change.js';
import type { ConversationSessionProjectionRepository } from './projection-repositories.js';
import { RevisionStream } from './revision-stream.js';

/** What pages list of conversations. Reads the database when it is built. */
export class ConversationSessionQueryService {
  readonly #repository: ConversationSessionProjectionRepository;
  readonly #stream: RevisionStream;
  /** What the present revision stands for. */
  #sessions: SessionSummary[];

  constructor({ repository, streamId }: { repository: ConversationSessionProjectionRepository; streamId: string }) {
    this.#repository = repository;
    this.#stream = new RevisionStream(streamId, 'Conversation Session stream ID');
    this.#sessions = repository.listActive();
  }

  /** The conversations as they are now, whatever pages have heard of them. */
  sessions(): SessionSummary[] {
    return this.#repository.listActive();
  }

  /**
   * The snapshot for a page that takes everything anew: a change since the last reading goes into it, and makes no
   * delta.
   */
  snapshot(): ConversationSessionSnapshot {
    this.#advance();
    const { id, revision } = this.#stream;
    return Object.freeze({
      conversationSessionStreamId: id,
      conversationSessionRevision: revision,
      sessions: this.#sessions,
    });
  }

  refresh(): ConversationSessionDelta | undefined {
    const earlier = this.#sessions;
    if (!this.#advance()) return undefined;
    return this.#stream.delta({ type: 'entries', sessions: listChange(earlier, this.#sessions) });
  }

  #advance(): boolean {
    const sessions = this.#repository.listActive();
    if (sessions === this.#sessions) return false;
    this.#sessions = sessions;
    this.#stream.step();
    return true;
  }
}
