import type { VevaviTransferDocument } from '../../shared/contracts/vevavi.js';

/*
 * What is asked today of services that nobody has built. Whoever builds one deletes its interface here, and the compiler
 * shows where the service belongs.
 */

/** Writes a canvas into a document, and reads one. */
export interface VevaviTransferService {
  exportDocument(sessionId: string): VevaviTransferDocument;
  importDocument(sessionId: string, document: unknown): { importedNodeIds: string[] };
}
