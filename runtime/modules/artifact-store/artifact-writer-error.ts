/** The names of these three are stored with failures and compared later on: keep them. */
export class ArtifactWriterError extends Error {
  override name = 'ArtifactWriterError';
}

/** The server has answered, and does not give the file. */
export class ArtifactRefusedError extends ArtifactWriterError {
  readonly httpStatus: number;

  constructor(httpStatus: number) {
    super(`Artifact download failed (HTTP ${httpStatus})`);
    this.httpStatus = httpStatus;
  }
}

/** Another content has the place. Trying again does not help. */
export class ArtifactCollisionError extends ArtifactWriterError {
  override name = 'ArtifactCollisionError';

  constructor(relativeKey: string) {
    super(`Artifact final key already exists with different content: ${relativeKey}`);
  }
}

export class ArtifactLimitError extends ArtifactWriterError {
  override name = 'ArtifactLimitError';

  constructor(limit: number) {
    super(`Artifact exceeds the ${limit}-byte limit`);
  }
}
