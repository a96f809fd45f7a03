import type {
  PastePlacement,
  VevaviClipboardFileSet,
  VevaviNodeFileLocation,
  VevaviTransferDocument,
} from '../../shared/contracts/vevavi.js';

/*
 * What is asked today of services that nobody has built. Whoever builds one deletes its interface here, and the compiler
 * shows where the service belongs.
 */

/** Writes a canvas into a document, and reads one. */
export interface VevaviTransferService {
  exportDocument(sessionId: string): VevaviTransferDocument;
  importDocument(sessionId: string, document: unknown): { importedNodeIds: string[] };
}

/** Copies cards from canvas to canvas, and tells other programs their files. */
export interface VevaviClipboardService {
  copy(sessionId: string, nodeIds: readonly string[], clipboardId: string): void;
  paste(sessionId: string, clipboardId: string, placement?: PastePlacement): { nodeIds: string[]; groupIds: string[] };
  resolveFiles(sessionId: string, clipboardId: string): VevaviClipboardFileSet;
  resolveNodeFile(sessionId: string, nodeId: string): VevaviNodeFileLocation;
}
