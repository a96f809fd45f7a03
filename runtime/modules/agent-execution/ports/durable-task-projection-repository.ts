export interface DurableTaskProjectionRepository {
  /** The id of the tool call that shows this item. */
  findIdentityOwner(durableTaskId: string, itemId: string): string | undefined;
}
