/*
 * Saves fragments of a canvas under a title, lists them and inserts them again. A fragment is
 * exported once and stored as JSON, so later changes to the original cards do not reach it.
 * Listing and inserting both parse that JSON anew, the one for its counts and the other for the
 * import. Each call derives the canvas from the session, and inserting refuses a fragment that was
 * saved on a different one.
 */
import { foldWhiteSpace } from '../../../platform/file-names.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { Clock } from '../../kernel/clock.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import { parseVevaviFragment } from './vevavi-fragment.js';
import type { VevaviFragmentImportResult } from './vevavi-fragment-import-service.js';
import type { VevaviFragmentExportInput, VevaviFragmentService } from './vevavi-fragment-service.js';

/** A fragment that is kept with the canvas from which it was taken. */
export interface VevaviFragmentRecord {
  id: string;
  vevaviId: string;
  title: string;
  /**
   * The whole fragment as text; nodes and edges have no fields of their own in the record.
   */
  fragmentJson: string;
  createdAt: string;
  updatedAt: string;
}

/**
 * The counts are worked out from the JSON whenever a summary is made, so they cannot drift from
 * what is stored.
 */
export interface VevaviFragmentSummary extends Pick<VevaviFragmentRecord, 'id' | 'title' | 'createdAt' | 'updatedAt'> {
  nodeCount: number;
  edgeCount: number;
}

export interface VevaviFragmentRepository {
  insert(record: VevaviFragmentRecord): void;
  /** The newest first. */
  list(vevaviId: string, limit: number): VevaviFragmentRecord[];
  /**
   * Searches by id alone, whatever the canvas, so the caller has to compare `vevaviId` itself.
   */
  find(fragmentId: string): VevaviFragmentRecord | undefined;
}

export interface VevaviFragmentCatalogDependencies {
  fragments: VevaviFragmentService;
  savedFragments: VevaviFragmentRepository;
  clock: Clock;
  createId: () => string;
  host: Pick<VevaviHost, 'getVevaviId' | 'copy'>;
}

const longestTitle = 160;
const mostListed = 100;

/** Keeps copies of cards with their canvas, to be put there again and again. */
export class VevaviFragmentCatalogService {
  readonly #deps: VevaviFragmentCatalogDependencies;

  constructor(deps: VevaviFragmentCatalogDependencies) {
    this.#deps = deps;
  }

  saveFragment(sessionId: string, input: VevaviFragmentExportInput): VevaviFragmentSummary {
    const { fragments, savedFragments, clock, createId, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    // The folded title is the one that is measured, exported and stored, so runs of white space do
    // not use up the 160 characters.
    const title = foldWhiteSpace(input.title);
    if (!title || title.length > longestTitle) {
      throw new Error(`Vevavi Fragment title must contain 1–${longestTitle} characters`);
    }
    const { fragment } = fragments.exportFragment(vevaviId, { title, nodeIds: input.nodeIds });
    // One reading of the clock serves both dates, so a new record has equal `createdAt` and
    // `updatedAt`.
    const now = clock.now().toISOString();
    const fragmentJson = JSON.stringify(fragment);
    const record = { id: createId(), vevaviId, title, fragmentJson, createdAt: now, updatedAt: now };
    savedFragments.insert(record);
    return summaryOf(record);
  }

  listFragments(sessionId: string): VevaviFragmentSummary[] {
    const { savedFragments, host } = this.#deps;
    // Older fragments beyond the limit are not listed, but can still be inserted by id.
    return savedFragments.list(host.getVevaviId(sessionId), mostListed).map(summaryOf);
  }

  /** Inserts the fragment with its upper left corner at the origin; without one, beside all other cards. */
  async insertFragment(sessionId: string, fragmentId: string, origin?: Point): Promise<VevaviFragmentImportResult> {
    const { fragments, savedFragments, host } = this.#deps;
    const saved = savedFragments.find(fragmentId);
    if (!saved) throw new Error('Vevavi Fragment does not exist');
    const { vevaviId, title, fragmentJson } = saved;
    // This must come before the import, because `find` also returns fragments of other canvases.
    if (vevaviId !== host.getVevaviId(sessionId)) {
      throw new Error('Vevavi Fragment does not belong to the current Vevavi');
    }
    // No known files are passed along, unlike when pasting, because the record holds none. The
    // source names the canvas but no session.
    return fragments.importFragment({
      sessionId,
      reason: host.copy('vevavi.reason.insertFragment', { title }),
      fragment: parseVevaviFragment(fragmentJson),
      source: { vevaviId },
      ...(origin && { chooseOrigin: () => origin }),
    });
  }
}

/**
 * Parses the full fragment for two numbers, so the cost of a list grows with the size of what was
 * saved.
 */
function summaryOf({ id, title, fragmentJson, createdAt, updatedAt }: VevaviFragmentRecord): VevaviFragmentSummary {
  const { nodes, edges } = parseVevaviFragment(fragmentJson);
  return { id, title, nodeCount: nodes.length, edgeCount: edges.length, createdAt, updatedAt };
}
