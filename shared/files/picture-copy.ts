interface Size {
  width: number;
  height: number;
}

/**
 * The longer sides of the copies that stand for a large picture where it is drawn no larger than they are: the first on cards
 * as they begin, the second on those that were enlarged or come close. Hundreds of the first are in view at once.
 */
export const pictureCopySides = [250, 750] as const;
export type PictureCopySide = (typeof pictureCopySides)[number];
export const [smallestPictureCopy, largestPictureCopy] = pictureCopySides;

/**
 * What a picture is multiplied by to get a longer side of this length. Nothing could be seen of a panorama or a long screenshot
 * then, so their shorter side gets `leastAcross`, as far as `mostAlong` allows.
 */
export function reducingScale(
  { width, height }: Size,
  { side, leastAcross, mostAlong }: { side: number; leastAcross: number; mostAlong: number },
): number {
  const [across, along] = [Math.min(width, height), Math.max(width, height)];
  return Math.max(side / along, Math.min(leastAcross / across, mostAlong / along));
}

/** Tiles show only the middle of long pictures, up to 9/5 as wide as high. Browsers and formats refuse very long ones. */
export function pictureCopyScale(picture: Size, side: PictureCopySide): number {
  return reducingScale(picture, { side, leastAcross: Math.round(0.56 * side), mostAlong: 16 * side });
}

/** A copy pays when it has at most a fourth of the pixels. */
export function hasPictureCopy(picture: Size, side: PictureCopySide): boolean {
  return picture.width * picture.height >= 4 * side ** 2 && pictureCopyScale(picture, side) <= 0.5;
}

/** Pictures that do not know their size may have one. */
export function mayHavePictureCopy({ width, height }: Partial<Size>, side: PictureCopySide): boolean {
  return !width || !height || hasPictureCopy({ width, height }, side);
}

/** The address under which the host gives the copy; where there is none, it gives the picture itself. */
export function pictureCopyAddress(
  { previewUrl, ...size }: { previewUrl?: string } & Partial<Size>,
  side: PictureCopySide,
): string | undefined {
  const isOurs = previewUrl?.startsWith('ambrel-asset://');
  return isOurs && mayHavePictureCopy(size, side) ? `${previewUrl}?copy=${side}` : previewUrl;
}

export function requestedPictureCopy(url: string): PictureCopySide | undefined {
  const asked = URL.canParse(url) && new URL(url).searchParams.get('copy');
  return pictureCopySides.find((side) => String(side) === asked);
}
