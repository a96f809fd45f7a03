import { skillMediaBaseUrls } from '../../shared/contracts/skill-media-base-urls.js';
import type { SkillMedia } from '../../shared/contracts/skills.js';
import { skillDiscovery } from './skill-discovery.js';

/** What the package says of the pictures of a skill: addresses, or names that stand for a place on the media host. */
export interface ListedSkillMedia {
  cover?: string;
  coverMotion?: string;
  sourceImages?: string[];
}

/** Each kind lies in a folder of its name. */
type MediaKind = 'coverImage' | 'coverVideo' | 'sourceImage';

const fileName = /^[a-z0-9-]+(?:-[1-9][0-9]*)?\.(?:png|jpe?g|webp|gif|avif|svg|mp4|webm)$/i;
/** Names of media: the folders before the last part say only how the package keeps its pictures. */
const names: Readonly<Record<MediaKind, RegExp>> = {
  coverImage: /^\/skill-covers\/(?:[\w.-]+\/)*[\w.-]+(\.(?:png|jpe?g|webp|gif|avif|svg))$/i,
  coverVideo: /^\/skill-covers\/(?:[\w.-]+\/)*[\w.-]+(\.(?:mp4|webm))$/i,
  sourceImage: /^\/skill-covers\/sources\/(?:[\w.-]+\/)*[\w.-]+(\.(?:png|jpe?g|webp|gif|avif))$/i,
};

/**
 * The pictures of an official skill as pages may load them: from the media host and nowhere else, and anew after each
 * update of the package.
 */
export function skillMedia(
  skillName: string,
  listed: ListedSkillMedia,
  packageVersion: string | undefined,
): SkillMedia {
  const { cover, coverMotion, sourceImages } = listed;
  const address = (value: string | undefined, kind: MediaKind, name = skillName) => {
    const found = mediaAddress(value, kind, name);
    if (found === undefined || packageVersion === undefined) return found;
    const versioned = new URL(found);
    versioned.searchParams.set('packageVersion', packageVersion);
    return versioned.href;
  };
  const sources = (sourceImages ?? []).flatMap((value, index, all) => {
    const name = all.length > 1 ? `${skillName}-${index + 1}` : skillName;
    return address(value, 'sourceImage', name) ?? [];
  });
  return {
    cover: address(cover, 'coverImage'),
    coverImage: cover,
    coverMotion: address(coverMotion, 'coverVideo'),
    sourceImages,
    sourceCovers: sources.length > 0 ? sources : undefined,
  };
}

function mediaAddress(value: string | undefined, kind: MediaKind, name: string): string | undefined {
  if (value === undefined || isTrusted(value, kind)) return value;
  const extension = names[kind].exec(value)?.[1];
  return extension && `${skillDiscovery().mediaBaseUrl}/${kind}/${name}${extension.toLowerCase()}`;
}

function isTrusted(value: string, kind: MediaKind): boolean {
  if (!URL.canParse(value)) return false;
  const { protocol, origin, pathname } = new URL(value);
  if (protocol !== 'https:' || !fileName.test(pathname.split('/').at(-1)!)) return false;
  return [skillDiscovery().mediaBaseUrl, ...Object.values(skillMediaBaseUrls)].some((baseUrl) => {
    const base = new URL(baseUrl);
    return base.origin === origin && pathname.startsWith(`${base.pathname.replace(/\/$/, '')}/${kind}/`);
  });
}
