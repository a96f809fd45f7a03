/** No file holds the content of a version now: it is lost, or on a drive that is not connected. */
export class ReplicaUnavailableError extends Error {
  override readonly name = 'ReplicaUnavailableError';

  constructor() {
    super('Asset replica is currently unavailable');
  }
}
