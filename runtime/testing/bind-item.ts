import { changedVevaviNodeUpserts } from '../modules/vevavi/application/changed-vevavi-node-upserts.js';
import type { VevaviFileBindingService } from '../modules/vevavi-files/vevavi-file-binding-service.js';
import type { StoreServices } from '../store/store-services.js';

type Binding = Omit<Parameters<VevaviFileBindingService['bind']>[0], 'fileJournal'>;

/** For tests: gives a card the file of an item, as a change of its own that nobody can undo. */
export function bindItem(services: StoreServices, binding: Binding): void {
  const { mutateVevavi, vevaviDocuments, vevaviDocumentIdentity, vevaviFileBindings } = services;
  const vevaviId = vevaviDocumentIdentity.resolveVevaviId(binding.sessionId);
  mutateVevavi({
    vevaviId,
    plan: (document) => document.revise(),
    write(_plan, { fileJournal }) {
      vevaviFileBindings.bind({ ...binding, fileJournal });
      return changedVevaviNodeUpserts(vevaviDocuments, vevaviId, [binding.nodeId]);
    },
  });
}
