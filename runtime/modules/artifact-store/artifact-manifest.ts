export const ARTIFACT_MANIFEST_SCHEMA = 'ambrel.artifact-manifest.v1';

export interface ArtifactManifestItem {
  /** The place of the file in its execution, from 0 without gaps. */
  ordinal: number;
  itemId: string;
  fileId: string;
  /** Where the file lies below the artifact root. */
  relativeKey: string;
  size: number;
  sha256: string;
  extension?: string;
  mediaType?: string;
}

/** The files that one execution, such as one paid generation, has put into the store. */
export interface ArtifactManifest {
  schema: typeof ARTIFACT_MANIFEST_SCHEMA;
  executionId: string;
  executionKey: string;
  items: ArtifactManifestItem[];
}

/** Notes who the files belong to, so that nothing ever lies in the store that nobody knows of. */
export interface ArtifactManifestLifecycle {
  /** Called before the first file can be seen. */
  prepare(manifest: ArtifactManifest): Promise<void>;
  /** Called when all files can be seen. */
  markPublished(manifest: ArtifactManifest): Promise<void>;
}
