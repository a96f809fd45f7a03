/** Cards of the material library carry the versions that they stand for. */
export const materialVersionsType = 'application/x-ambrel-material-versions';

export function materialVersionsData(versionIds: string[]): string {
  return JSON.stringify({ versionIds });
}

/**
 * Throws unless the data holds a non-empty array of strings, so `{"versionIds":[]}` is refused
 * like a missing key. Text that is not JSON already throws in `JSON.parse`, with that error
 * instead of this one.
 */
export function parseMaterialVersions(data: string): string[] {
  const payload: unknown = JSON.parse(data);
  const versionIds = typeof payload === 'object' && payload && 'versionIds' in payload ? payload.versionIds : undefined;
  const isValid =
    Array.isArray(versionIds) && versionIds.length > 0 && versionIds.every((id) => typeof id === 'string');
  if (!isValid) throw new Error('Invalid asset drop payload');
  return versionIds;
}
