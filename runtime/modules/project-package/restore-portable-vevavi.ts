/*
 * Restores one canvas: its row, its conversations, its cards and its view, in that order, because
 * the later rows refer to the canvas by its new id. Relations are a separate step, since they need
 * the new ids of the cards at both ends. The caller gets back which conversation the canvas opens
 * with and whether it is archived.
 */
import { findVevaviViewport } from '../../../shared/vevavi/vevavi-viewport.js';
import { isDateText } from '../../project-folder/project-package.js';
import { catalogName } from '../workspace/catalog-names.js';
import type { PortableVevavi } from './portable-project.js';
import type { PortableRestore } from './portable-project-restore.js';
import type { RestoredCards } from './restore-portable-cards.js';
import { insertPortableSession } from './restore-portable-conversations.js';

export interface RestoredVevavi {
  vevaviId: string;
  /** The conversation of the canvas that it opens with. */
  sessionId: string;
  /**
   * True only if the archive date is a valid date text, the same test that fills `archived_at`.
   */
  isArchived: boolean;
}

/** The canvas with its own conversations. Its cards follow with what they show. */
export function restorePortableVevavi(
  restore: PortableRestore,
  vevavi: PortableVevavi,
  cards: RestoredCards,
): RestoredVevavi {
  const { services, ids, projectId, timestamp, text } = restore;
  const { repository } = services;
  const { manifest, archivedAt, directory } = vevavi;
  const vevaviId = ids.vevavi.get(vevavi.id)!;
  repository.insert('canvases', {
    id: vevaviId,
    project_id: projectId,
    title: catalogName(manifest.title) || text.untitledVevavi,
    archived_at: isDateText(archivedAt) ? archivedAt : null,
    directory_path: directory,
    created_at: timestamp,
    updated_at: isDateText(manifest.updatedAt) ? manifest.updatedAt : timestamp,
  });
  const sessions = restore.portableSessionsByVevavi.get(vevavi.id) ?? [];
  // Conversations of scope 'node' are passed over here. The order of the rows matters, because the
  // first one inserted becomes the one that the canvas opens with.
  const ownSessionIds = sessions
    .filter(({ scope }) => scope === 'vevavi')
    .map((row) => insertPortableSession(restore, row));
  // A canvas without a conversation of its own gets a new one, so `sessionId` is filled in either
  // case. It is created without being activated.
  const sessionId =
    ownSessionIds[0] ?? services.sessions.createRecords({ projectId, vevaviId, options: { activate: false } });
  cards.insert(vevavi);
  writeVevaviView(restore, vevavi, vevaviId);
  return { vevaviId, sessionId, isArchived: isDateText(archivedAt) };
}

/** Restores the relations between cards that are there. */
export function restorePortableRelations({ services, ids }: PortableRestore, { id, manifest }: PortableVevavi): void {
  const known = new Set<string>();
  for (const { source, target } of manifest.edges) {
    // As JSON, the pairs ["a","b c"] and ["a b","c"] stay distinct, which a plain join with a
    // space would not ensure. Direction counts: a to b and b to a are both kept, while a repeat or
    // a card linked to itself is skipped.
    const relation = JSON.stringify([source, target]);
    if (source === target || known.has(relation)) continue;
    known.add(relation);
    services.repository.insert('vevavi_edges', {
      id: services.createId(),
      vevavi_id: ids.vevavi.get(id)!,
      source: ids.node.get(source)!,
      target: ids.node.get(target)!,
    });
  }
}

/**
 * An unknown background becomes 'dots'. Without a usable viewport all three of its columns are
 * null.
 */
function writeVevaviView({ services }: PortableRestore, { manifest }: PortableVevavi, vevaviId: string): void {
  const { background } = manifest.view ?? {};
  const viewport = findVevaviViewport(manifest.view?.viewport);
  services.repository.insert('vevavi_views', {
    vevavi_id: vevaviId,
    background: background === 'lines' || background === 'plain' ? background : 'dots',
    viewport_x: viewport?.x ?? null,
    viewport_y: viewport?.y ?? null,
    viewport_zoom: viewport?.zoom ?? null,
  });
}
