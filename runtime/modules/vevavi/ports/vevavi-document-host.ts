import type { ArtifactItem, AssetRef, LocalAssetImport } from '../../../../shared/contracts/assets.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import type { VevaviFileBindingInput, VevaviFileJournal } from './vevavi-file-binding.js';
import type { VevaviHost } from './vevavi-host.js';

export type ImportedAsset = Omit<LocalAssetImport, 'contentHash'> & { contentHash?: string };

/** What the services of the canvas itself need besides: files behind cards, and assets that become cards. */
export interface VevaviDocumentHost extends VevaviHost {
  bindTextNodeFile(input: { vevaviId: string; nodeId: string; content: string } & VevaviFileBindingInput): void;
  bindInstructionFile(input: {
    vevaviId: string;
    nodeId: string;
    content: string;
    /** The run of the agent that has written the text. Otherwise it is the user's. */
    agentRunId?: string;
    sourceNodeIds: readonly string[];
    fileJournal: VevaviFileJournal;
  }): void;
  /** Inserts new cards together with their files. */
  insertImportedNodes(input: {
    sessionId: string;
    cards: readonly { node: VevaviDocumentNode; item: ArtifactItem }[];
    sourceNodeIds: readonly string[];
    fileJournal: VevaviFileJournal;
  }): void;
  bindArtifactVersionFile(input: {
    sessionId: string;
    nodeId: string;
    item: ArtifactItem;
    version: number;
    fileJournal: VevaviFileJournal;
  }): void;
  /** Reads the version from where it lies in the project folder. */
  bindMaterialFile(input: {
    sessionId: string;
    nodeId: string;
    item: ArtifactItem;
    sourceNodeIds: readonly string[];
    fileJournal: VevaviFileJournal;
  }): void;

  /** Adds the size of a picture or film that came without one, as films and large pictures do. */
  withMediaSize(asset: ImportedAsset): ImportedAsset;
  /** Serves work that lists many assets, or none if one fails. */
  listTogether<T>(work: () => T): T;
  recordImportedArtifact(input: {
    sessionId: string;
    nodeId: string;
    asset: ImportedAsset;
    sourceNodeIds: readonly string[];
  }): ArtifactItem;
  ingestImportedAsset(sessionId: string, asset: ImportedAsset): AssetRef;
  manageLibraryImport(asset: ImportedAsset): Promise<ImportedAsset>;
  markVersionUsed(sessionId: string, versionId: string): string;

  /** Texts that are stored with the canvas, in the workspace's language. */
  localAssetsCopiedNotice(count: number): string;
  localFileDescription(): string;
  restoredVersionDescription(): string;
  splitDescription(title: string): string;
}
