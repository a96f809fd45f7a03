import { type ReactNode, type SyntheticEvent, useRef } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { MediaKind, Size } from '../../../shared/contracts/foundation.js';
import { codePreviewLanguage } from '../../../shared/files/code-preview.js';
import { smallestPictureCopy } from '../../../shared/files/picture-copy.js';
import { isLongerThanCard, vevaviItemAspectRatio } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { type Preview, usePreview } from '../../app/bridge/use-preview.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { textLanguage } from '../../app/locale/text-language.js';
import { Icon, type IconName } from '../../app/ui/icon.js';
import { filmHandlers } from '../../app/ui/show-scene.js';
import { isWithoutFile } from '../rules/node-content.js';
import { mayBeTransparent, SharperPictures } from './sharper-pictures.js';
import { WrittenText } from './written-text.js';

export interface AssetTileProps {
  item: ArtifactItem;
  /** A tile without one fills its place. */
  displaySize?: Size;
  /** How many further assets the card holds; the last tile counts them. */
  overflowCount?: number;
  /** Is told the shape of items that do not know their own size. */
  onAspectRatio?(itemId: string, ratio: number): void;
}

/** One asset on a card: its picture, or what can be told of it. */
export function AssetTile({ item, displaySize, overflowCount = 0, onAspectRatio }: AssetTileProps): ReactNode {
  const { t } = useLocale();
  const element = useRef<HTMLDivElement>(null);
  // What is never drawn would keep others waiting for its turn to load.
  const preview = usePreview(lookOf(item).hasPicture ? item : undefined, element, { copy: smallestPictureCopy });
  const learn = (ratio: number) => {
    if (ratio > 0 && Number.isFinite(ratio) && !vevaviItemAspectRatio(item)) onAspectRatio?.(item.id, ratio);
  };
  const showsPage = item.kind === 'html' && item.previewUrl !== undefined && !preview.failed;
  const language = item.previewText && !showsPage ? codePreviewLanguage(item.name) : undefined;
  return (
    <div
      ref={element}
      className="asset-tile asset-preview-surface"
      data-kind={item.kind}
      data-item-id={item.id}
      title={t('node.openDetail', { name: item.name })}
      style={{ backgroundColor: toneOf(item), width: displaySize?.width, height: displaySize?.height }}
    >
      {language ? (
        <section
          className="code-tile"
          data-language={language}
          aria-label={t('node.codePreview', { language, name: item.name })}
        >
          <b>{language}</b>
          {language === 'Markdown' ? (
            <WrittenText text={item.previewText ?? ''} userSized />
          ) : (
            <pre>{item.previewText}</pre>
          )}
        </section>
      ) : (
        <TileContent item={item} preview={preview} onRatio={learn} />
      )}
      {item.kind === 'image' && preview.src && <SharperPictures item={item} tile={element} near={preview.near} />}
      {(item.isDamaged || isWithoutFile(item)) && (
        <span className="asset-tile__damage">{t(item.isDamaged ? 'node.damaged' : 'node.withoutFile')}</span>
      )}
      {item.kind === 'video' && (
        // The graph view hears of the press, as of every click on a card. Who uses keys opens the card.
        <button type="button" className="play-mark" tabIndex={-1} aria-label={t('node.play', { name: item.name })} />
      )}
      {overflowCount > 0 && <span className="asset-tile__more">+{overflowCount}</span>}
    </div>
  );
}

function TileContent({
  item,
  preview,
  onRatio,
}: {
  item: ArtifactItem;
  preview: Preview;
  onRatio(ratio: number): void;
}): ReactNode {
  const { kind, name, previewUrl } = item;
  const { src, failed, triesAgain, onLoad, onError } = preview;
  // A wave says all there is to see, whether the file can be read or not.
  if (kind === 'audio') return <AudioWaveform label={name} />;
  const { icon, hasPicture } = lookOf(item);
  if (!hasPicture || previewUrl === undefined || failed || triesAgain) {
    return (
      <>
        <Icon name={icon} />
        <span className="asset-tile__name first-lines" lang={textLanguage(name)}>
          {name}
        </span>
      </>
    );
  }
  if (!src) return null;
  if (kind === 'html') {
    // As in the viewer, a page can neither run anything nor load from elsewhere.
    return (
      <iframe className="page-tile" sandbox="" src={src} title={name} tabIndex={-1} scrolling="no" onLoad={onLoad} />
    );
  }
  if (kind === 'image') {
    const onImageLoad = ({ currentTarget }: SyntheticEvent<HTMLImageElement>) => {
      onLoad();
      onRatio(currentTarget.naturalWidth / currentTarget.naturalHeight);
      // Not by state: hundreds of tiles would be drawn once more.
      currentTarget.toggleAttribute('data-see-through', mayBeTransparent(item));
      markLong(currentTarget, currentTarget.naturalWidth / currentTarget.naturalHeight);
    };
    return <img src={src} alt={name} draggable={false} decoding="async" onLoad={onImageLoad} onError={onError} />;
  }
  const film = filmHandlers(preview);
  const onMetadata = (event: SyntheticEvent<HTMLVideoElement>) => {
    film.onLoadedMetadata(event);
    const { currentTarget } = event;
    onRatio(currentTarget.videoWidth / currentTarget.videoHeight);
    markLong(currentTarget, currentTarget.videoWidth / currentTarget.videoHeight);
  };
  return (
    <video
      src={src}
      aria-label={name}
      muted
      playsInline
      preload="metadata"
      draggable={false}
      onLoadedMetadata={onMetadata}
      onError={onError}
    />
  );
}

const markLong = (picture: HTMLElement, ratio: number) => picture.toggleAttribute('data-long', isLongerThanCard(ratio));

/** `icon` stands for a file as long as it shows nothing of itself. */
const looks: Readonly<Record<MediaKind, { icon: IconName; hasPicture: boolean }>> = {
  image: { icon: 'image', hasPicture: true },
  video: { icon: 'video', hasPicture: true },
  audio: { icon: 'audio', hasPicture: false },
  html: { icon: 'file', hasPicture: true },
  file: { icon: 'file', hasPicture: false },
};

/** Older records may name a kind that there is no more. */
const lookOf = ({ kind }: ArtifactItem) => looks[kind] ?? looks.file;

/** Older records name a colour that stands for a picture. */
function toneOf(item: ArtifactItem): string | undefined {
  const { tone } = item as { tone?: unknown };
  return typeof tone === 'string' && !item.previewUrl ? tone : undefined;
}

/** The heights of the bars in percent. No file is read for them: they are the sign for sound in general. */
const audioWaveformHeights = [
  22, 44, 68, 36, 78, 52, 88, 62, 34, 72, 96, 56, 82, 42, 66, 90, 48, 76, 30, 58, 86, 64, 40, 74, 92, 54, 80, 46, 70,
  38, 60, 84,
] as const;

const barWidth = 3;
const barDistance = 5;
const width = audioWaveformHeights.length * barDistance - (barDistance - barWidth);
/** One path instead of an element for each bar: a canvas may hold hundreds of them. */
const path = audioWaveformHeights
  .map((height, index) => `M${index * barDistance + barWidth / 2} ${50 - height / 2}v${height}`)
  .join('');

function AudioWaveform({ label }: { label: string }): ReactNode {
  return (
    <svg
      className="waveform"
      viewBox={`0 0 ${width} 100`}
      preserveAspectRatio="none"
      role="img"
      aria-label={label}
      fill="none"
      stroke="currentColor"
      strokeWidth={barWidth}
    >
      <path d={path} />
    </svg>
  );
}
