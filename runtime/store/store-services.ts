/*
 * Describes the one object that holds the services of the store. `StoreFoundation` is what exists
 * before the wiring functions run, and the wiring files each contribute an interface that
 * `StoreServices` joins to it. Code above the store asks through `Services` for just the names it
 * uses, so it can be handed a smaller object.
 */
import type { AppLocale } from '../../shared/copy/locale.js';
import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import type { WorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import type { FilesystemCheckpoint } from '../kernel/filesystem-checkpoint.js';
import type { TransactionalDomainEventService } from '../kernel/transactional-domain-event-service.js';
import type { UnitOfWork } from '../kernel/unit-of-work.js';
import type { WorkspaceCatalogRepository } from '../modules/workspace/workspace-catalog-repository.js';
import type { AssetLabel } from '../project-folder/asset-file-guards.js';
import type { AgentExecutionServices } from './agent-execution-wiring.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { AssetServices } from './asset-wiring.js';
import type { ConversationServices } from './conversation-wiring.js';
import type { ProjectPackageServices } from './project-package-wiring.js';
import type { ReadModelServices } from './read-model-wiring.js';
import type { ToolEffectServices } from './tool-effect-wiring.js';
import type { VevaviDocumentServices } from './vevavi-document-wiring.js';
import type { VevaviFileServices } from './vevavi-file-wiring.js';
import type { VevaviTransferServices } from './vevavi-transfer-wiring.js';
import type { WorkspaceServices } from './workspace-wiring.js';

export interface StoreFoundation {
  unitOfWork: UnitOfWork;
  domainEvents: TransactionalDomainEventService;
  filesystemCheckpoint: FilesystemCheckpoint;
  workspaceCatalog: WorkspaceCatalogRepository;
  /**
   * Falls back to the default locale when nothing, or something unknown, is stored.
   */
  getAppLocale(): AppLocale;
  /**
   * Takes any string and stores it unchecked: after `fr-FR`, `getAppLocale` answers `zh-CN`.
   */
  setAppLocale(locale: string): void;
  /**
   * The copy of the workspace. Like the next two it reads the locale at each call, so a change reaches the next stored
   * text.
   */
  workspaceCopy: WorkspaceCopy;
  conversationCopy: ConversationCopy;
  /**
   * Has an answer for a blank name too: two spaces become 'Verified asset' under `en-US`.
   */
  safeAssetLabel: AssetLabel;
}

/**
 * At run time this is a single flat object, so two wiring files must not use the same name: the
 * later service would replace the earlier one.
 */
export interface StoreServices
  extends StoreFoundation,
    AssetFoundationServices,
    ConversationServices,
    WorkspaceServices,
    VevaviDocumentServices,
    VevaviFileServices,
    AssetServices,
    VevaviTransferServices,
    AgentExecutionServices,
    ToolEffectServices,
    ProjectPackageServices,
    ReadModelServices {}

/** How everything above the store says what it needs: `Services<'sessions' | 'vevaviRelations'>`. */
export type Services<Names extends keyof StoreServices> = Pick<StoreServices, Names>;
