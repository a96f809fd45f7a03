import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { ArtifactVerificationRequirement } from './artifact-verification.js';

/** Stored with every verdict: whoever asks for more than before gives the policy another version. */
export interface ArtifactVerificationPolicy {
  id: string;
  version: number;
  /** Somebody has to look at it as well. */
  requiresMultimodal: boolean;
  requiresBrowserRender?: boolean;
}

/** An image that a model likes less than this is for a person to judge. */
export const minimumImageScore = 0.72;

const byRules = { version: 1, requiresMultimodal: false } as const;

export const artifactVerificationPolicies = {
  image: { id: 'ambrel.artifact.image-output', version: 1, requiresMultimodal: true },
  video: { ...byRules, id: 'ambrel.artifact.video-output' },
  audio: { ...byRules, id: 'ambrel.artifact.audio-output' },
  file: { ...byRules, id: 'ambrel.artifact.generic-file-output' },
  htmlSelfContained: { ...byRules, id: 'ambrel.artifact.html-self-contained' },
  htmlBrowserRendered: { ...byRules, id: 'ambrel.artifact.html-browser-rendered', requiresBrowserRender: true },
} as const satisfies Record<string, ArtifactVerificationPolicy>;

export function artifactVerificationPolicy(
  { kind }: ArtifactItem,
  { capability }: ArtifactVerificationRequirement,
): ArtifactVerificationPolicy {
  if (kind !== 'html') return artifactVerificationPolicies[kind];
  const { htmlBrowserRendered, htmlSelfContained } = artifactVerificationPolicies;
  return capability === 'document.html.publish' ? htmlBrowserRendered : htmlSelfContained;
}
