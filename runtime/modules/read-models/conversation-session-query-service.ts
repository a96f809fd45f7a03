import type { ConversationSessionDelta, ConversationSessionSnapshot } from '../../../shared/contracts/application.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import type { ConversationSessionProjectionRepository } from './projection-repositories.js';
import { RevisionStream } from './revision-stream.js';

/** What pages list of conversations. Reads the database when it is built. */
export class ConversationSessionQueryService {
  readonly #repository: ConversationSessionProjectionRepository;
  readonly #stream: RevisionStream;

  constructor({ repository, streamId }: { repository: ConversationSessionProjectionRepository; streamId: string }) {
    this.#repository = repository;
    this.#stream = new RevisionStream(streamId, 'Conversation Session stream ID');
    this.#stream.advance(repository.listActive());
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
    const sessions = this.#repository.listActive();
    this.#stream.advance(sessions);
    return this.#snapshotOf(sessions);
  }

  refresh(): ConversationSessionDelta | undefined {
    const sessions = this.#repository.listActive();
    if (!this.#stream.advance(sessions)) return undefined;
    return this.#stream.delta({ type: 'replace', value: this.#snapshotOf(sessions) });
  }

  #snapshotOf(sessions: SessionSummary[]): ConversationSessionSnapshot {
    const { id, revision } = this.#stream;
    return Object.freeze({ conversationSessionStreamId: id, conversationSessionRevision: revision, sessions });
  }
}
