import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { withinTimeLimit } from '../../platform/within-time-limit.js';
import { formatOfExtension } from '../../shared/files/media-formats.js';

const answerLimit = { ms: 30_000, what: 'Skill media request' };
const address =
  /^ambrel-asset:\/\/skill-media\/((?:coverImage|coverVideo|sourceImage)\/([a-z\d-]+\.[a-z\d]+)(_preview\.webp)?)(\?.*)?$/;

export interface SkillMediaPlaces {
  /** Folders of covers, which come with the packages of skills. */
  coverFolders: readonly string[];
  /** Where media are found that no package has. */
  mediaBaseUrl: string;
}

export function isSkillMediaAddress(url: string): boolean {
  return url.startsWith('ambrel-asset://skill-media/');
}

/** Pages have no network: pictures of skills reach them from here. It never rejects. */
export async function handleSkillMediaRequest(
  { coverFolders, mediaBaseUrl }: SkillMediaPlaces,
  request: Request,
): Promise<Response> {
  const [, path, file = '', preview = '', query = ''] = address.exec(request.url) ?? [];
  const format = formatOfExtension(extname(file));
  const isMedia = format?.kind === 'image' || format?.kind === 'video';
  if (path === undefined || !isMedia || request.method !== 'GET') return notFound();
  const headers = {
    'Content-Type': format.contentType,
    'Cache-Control': 'private, max-age=86400',
    'X-Content-Type-Options': 'nosniff',
  };
  if (path.startsWith('coverImage/')) {
    // A package need not have the smaller pictures. Its cover is still better than the preview of an older one.
    const covers = coverFolders.flatMap((folder) => [join(folder, file + preview), join(folder, file)]);
    for (const place of covers) {
      const cover = await readFile(place).catch(() => undefined);
      if (cover) return new Response(cover, { headers });
    }
  }
  try {
    // For the answer only: a film may take longer to arrive.
    const response = await withinTimeLimit(answerLimit, (signal) =>
      fetch(`${mediaBaseUrl}/${path}${query}`, { signal }),
    );
    return response.ok ? new Response(response.body, { headers }) : notFound();
  } catch {
    // Offline. The page shows the skill without its picture.
    return notFound();
  }
}

function notFound(): Response {
  return new Response('Not Found', { status: 404 });
}
