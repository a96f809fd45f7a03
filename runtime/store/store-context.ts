import type { VevaviDocumentDelta } from '../../shared/contracts/vevavi-document.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { Clock } from '../kernel/clock.js';
import type { DomainEvent } from '../kernel/domain-event.js';
import type { ArtifactReviewers } from '../modules/artifact-verification/artifact-verification-service.js';
import type { StoreServices } from './store-services.js';

export interface WorkspaceStoreOptions {
  /** The caller has migrated the database already. */
  schemaReady?: boolean;
  /** The caller runs the start-up steps itself, through `bootstrap`. */
  bootstrap?: 'deferred';
  /** Where the transcripts of projects without a folder are kept. */
  agentDataRoot?: string;
  managedImportsRoot?: string;
  managedProjectsRoot?: string;
  sampleVevaviRoot?: string;
  fileIdentityCachePath?: string;
  artifactReviewers?: ArtifactReviewers;
  onVevaviDocumentDelta?: (delta: VevaviDocumentDelta) => void;
  /** Hears that a project is another one now, because somebody has changed it elsewhere. */
  onProjectTakenOver?: () => void;
  onDomainEventsCommitted?: (events: readonly DomainEvent[]) => void;
  onDomainEventProjectionError?: (error: unknown) => void;
}

/** What every wiring function takes. */
export interface StoreContext {
  readonly database: SQLiteConnection;
  readonly clock: Clock;
  readonly now: () => string;
  readonly createId: () => string;
  readonly options: WorkspaceStoreOptions;
  /** Filled call by call: a service of a later call is reached through a function that looks here when it is called. */
  readonly services: StoreServices;
}
