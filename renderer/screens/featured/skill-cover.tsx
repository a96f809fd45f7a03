/*
 * Draws a skill's cover with the pictures it was made from, as thumbnails beside it or as a slider
 * over the first source. Each picture tries its small version, then the full one, and only then
 * reports a failure. Failed addresses are kept in one set, from which cover, sources and motion
 * are worked out on every render. The video is laid over the cover only while its hook returns an
 * address, which depends on view, pointer or focus, and on reduced motion.
 */
import './skill-cover.css';
import { type CSSProperties, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { resourceAddress } from '../../app/bridge/resource-address.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { usePrefersReducedMotion } from '../../app/ui/use-prefers-reduced-motion.js';

export interface SkillCoverProps {
  cover?: string;
  coverMotion?: string;
  /** Pictures that the cover was made from. */
  sourceCovers?: string[];
  /** Small versions, where the service has them. */
  previewImages?: boolean;
  /** A slider between the first source and the cover. */
  comparison?: boolean;
  /** The motion plays by itself, and not under the hand only. */
  autoMotion?: boolean;
  lazy?: boolean;
  onCoverError?(): void;
}

/**
 * Applied after failed sources are filtered out, so a fourth one moves up when one of the first
 * three is lost.
 */
const mostSources = 3;

/** What a skill makes, beside what it was made from. */
export function SkillCover(props: SkillCoverProps): ReactNode {
  const { previewImages = false, autoMotion = true, lazy = true } = props;
  const element = useRef<HTMLSpanElement>(null);
  const [failed, setFailed] = useState<ReadonlySet<string>>(new Set());
  const works = (address: string) => !failed.has(address);
  // React compares state by identity, so the set is copied, not changed. The updater form keeps
  // both addresses when two pictures fail before the next render.
  const fail = (address: string) => setFailed((known) => new Set(known).add(address));

  const cover = props.cover && works(props.cover) ? props.cover : undefined;
  // Without a working cover the sources are dropped too, and the motion below gets no address.
  const sources = cover ? (props.sourceCovers ?? []).filter(works).slice(0, mostSources) : [];
  const [firstSource] = sources;
  // Motion rules the slider out, and without a working first source the plain cover is drawn
  // instead.
  const slider = props.comparison === true && !props.coverMotion && firstSource !== undefined;
  const motion = useMotion(element, {
    address: cover && !slider ? props.coverMotion : undefined,
    automatic: autoMotion,
  });

  const picture = (address: string, alt = '') => (
    <SkillPicture
      key={address}
      address={address}
      alt={alt}
      preview={previewImages}
      lazy={lazy}
      onFailed={() => {
        fail(address);
        // Only the cover is reported to the owner; a lost source just disappears.
        if (address === props.cover) props.onCoverError?.();
      }}
    />
  );
  // An empty list gives `false`, which React does not draw, so no empty wrapper is left behind.
  const thumbnails = (addresses: string[], arrow?: string) =>
    addresses.length > 0 && (
      <span className="skill-cover__sources">
        {addresses.map((address) => picture(address))}
        {arrow && <i aria-hidden="true">{arrow}</i>}
      </span>
    );

  if (slider && cover) {
    return (
      <ComparisonSlider source={(alt) => picture(firstSource, alt)} result={(alt) => picture(cover, alt)}>
        {thumbnails(sources.slice(1))}
      </ComparisonSlider>
    );
  }
  return (
    <span ref={element} className="skill-cover">
      {thumbnails(sources, '→')}
      {cover && picture(cover)}
      {motion && (
        <video
          className="skill-cover__motion"
          src={skillMediaAddress(motion)}
          poster={cover && skillMediaAddress(cover)}
          preload="metadata"
          autoPlay
          loop
          muted
          playsInline
        />
      )}
    </span>
  );
}

function ComparisonSlider({
  source,
  result,
  children,
}: {
  source(alt: string): ReactNode;
  result(alt: string): ReactNode;
  children: ReactNode;
}): ReactNode {
  const { t } = useLocale();
  const [position, setPosition] = useState(50);
  return (
    <span className="skill-cover skill-cover--slider" style={{ '--position': `${position}%` } as CSSProperties}>
      {source(t('skillCover.original'))}
      <span className="skill-cover__result">{result(t('skillCover.result'))}</span>
      {children}
      <span className="skill-cover__divider" aria-hidden="true">
        ↔
      </span>
      <input
        type="range"
        min={0}
        max={100}
        value={position}
        aria-label={t('skillCover.comparePosition')}
        onChange={(event) => setPosition(Number(event.currentTarget.value))}
      />
    </span>
  );
}

function SkillPicture({
  address,
  alt,
  preview,
  lazy,
  onFailed,
}: {
  address: string;
  alt: string;
  preview: boolean;
  lazy: boolean;
  onFailed(): void;
}): ReactNode {
  const [previewFailed, setPreviewFailed] = useState(false);
  // Undefined when the address has no known small version; the full picture is then used at once,
  // and its first failure is final.
  const small = preview && !previewFailed ? previewImageAddress(address) : undefined;
  return (
    <img
      src={skillMediaAddress(small ?? address)}
      alt={alt}
      loading={lazy ? 'lazy' : undefined}
      draggable={false}
      onError={() => (small ? setPreviewFailed(true) : onFailed())}
    />
  );
}

/**
 * Group 1 is the address up to the file extension, group 2 the query with its question mark. File
 * names may hold only letters, digits and hyphens, so `night_1.png` does not match.
 */
const pictureWithPreview =
  /^(https:\/\/[^/?#]+\/(?:desktop\/)?(?:coverImage|sourceImage)\/[a-z\d-]+\.(?:png|jpe?g|webp|gif|avif))(\?.*)?$/i;

/** The service keeps a small version beside each picture of a skill. */
export function previewImageAddress(address: string): string | undefined {
  // `exec` gives null without a match; the empty array then leaves `picture` undefined, and that
  // is returned.
  const [, picture, query = ''] = pictureWithPreview.exec(address) ?? [];
  return picture && `${picture}_preview.webp${query}`;
}

const skillMedia = /^https:\/\/[^?#]+\/((?:coverImage|coverVideo|sourceImage)\/[^/]+)$/;

/** Pages have no network, so the host fetches what the package names on its media host. */
function skillMediaAddress(address: string): string {
  return resourceAddress(address.replace(skillMedia, 'ambrel-asset://skill-media/$1'));
}

/** The address of the motion while it is to play. */
function useMotion(
  element: RefObject<HTMLElement | null>,
  { address, automatic }: { address?: string; automatic: boolean },
): string | undefined {
  const reducedMotion = usePrefersReducedMotion();
  const [wanted, setWanted] = useState(false);
  const possible = address !== undefined && !reducedMotion;
  useEffect(() => {
    const { current } = element;
    // The comparison slider never attaches the ref, so there may be no element to watch.
    if (!possible || !current) return;
    const stop = automatic ? whileInView(current, setWanted) : whileUnderHand(current, setWanted);
    return () => {
      stop();
      // Forgets the last answer; otherwise motion that becomes possible again would play before
      // the new watcher has reported.
      setWanted(false);
    };
  }, [element, possible, automatic]);
  // `possible` is tested again because it can turn false in a render that comes before the cleanup
  // has reset `wanted`.
  return possible && wanted ? address : undefined;
}

function whileInView(element: Element, tell: (inView: boolean) => void): () => void {
  // The viewport is taken as 80px larger on each side, and 15 percent of the cover has to lie
  // inside it.
  const observer = new IntersectionObserver(([entry]) => tell(entry?.isIntersecting ?? false), {
    rootMargin: '80px',
    threshold: 0.15,
  });
  observer.observe(element);
  return () => observer.disconnect();
}

/** Pointer or focus, on the card that holds the cover. */
function whileUnderHand(cover: Element, tell: (under: boolean) => void): () => void {
  // The cover itself takes no focus, so the surrounding button is watched; a cover outside a
  // button is watched alone.
  const card = cover.closest('button') ?? cover;
  // `focusin` and `focusout` bubble, unlike `focus` and `blur`, so focus on something inside the
  // card is noticed as well.
  const events = { pointerenter: true, focusin: true, pointerleave: false, focusout: false };
  const ended = new AbortController();
  for (const [type, under] of Object.entries(events)) {
    card.addEventListener(type, () => tell(under), { signal: ended.signal });
  }
  // One abort removes all the listeners, as they share the signal.
  return () => ended.abort();
}
