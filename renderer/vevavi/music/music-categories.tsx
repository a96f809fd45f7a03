/*
 * Lists the categories of an installed music package as folds and lets the user play a track or
 * put it on the given node. Which fold is open, which track plays and which is being placed are
 * each held as a single id, against which every section and line compares its own. Placing goes
 * through a runtime command and changes nothing here itself: the mark of the used track comes from
 * the current revision of the node, so it follows when the node arrives anew.
 */
import { type ReactNode, useState } from 'react';
import type { InstalledMusicPackageCatalog } from '../../../shared/contracts/desktop.js';
import { useErrorMessage } from '../../app/errors/use-error-message.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { invokeRuntimeCommand } from '../../app/replica/invoke-runtime-command.js';
import { Icon } from '../../app/ui/icon.js';
import type { AudioGenerationBarInput } from '../context/node-bar-inputs.js';
import { currentRevision } from '../rules/node-content.js';
import { revisionRecipe } from '../rules/revision-recipe.js';
import { musicMessages } from './music-messages.js';
import { TrackLine } from './track-line.js';

/**
 * React calls this with the section once the opened list is in the document, so its full height
 * counts, and with null when the fold closes. As a constant outside the component it stays the
 * same between renders; a function made in each render would scroll again every time.
 */
const showWhole = (category: HTMLElement | null) => category?.scrollIntoView({ block: 'nearest' });

/** One category is open at a time, and one track is heard. */
export function MusicCategories({
  catalog: { categories, tracks },
  sessionId,
  node,
}: Omit<AudioGenerationBarInput, 'onDismiss'> & { catalog: InstalledMusicPackageCatalog }): ReactNode {
  const { t } = useLocale();
  const errorMessage = useErrorMessage();
  const [openSlug, setOpenSlug] = useState<string>();
  // Because all lines share one id, starting track B turns isPlaying off for track A.
  const [playingId, setPlayingId] = useState<string>();
  const [usingId, setUsingId] = useState<string>();
  const usedId = revisionRecipe(currentRevision(node)).trackId;
  const [failure, setFailure] = useState<string>();

  const placeTrack = async (trackId: string) => {
    // Set before the command is sent: while it holds an id, the buttons of all tracks are
    // disabled, so no second placement can start from here.
    setUsingId(trackId);
    setFailure(undefined);
    try {
      await invokeRuntimeCommand({ type: 'music.track.use', sessionId, trackId, targetNodeId: node.id });
    } catch (error) {
      setFailure(errorMessage(error, 'musicPackage.error.use'));
    }
    // Reached after a failure too, since the catch keeps the error. Otherwise the buttons would
    // stay disabled after the first failed attempt.
    setUsingId(undefined);
  };
  // The package is in English. Later ones may have categories that nobody here knows.
  const nameOf = (slug: string) => {
    const key = `musicPackage.category.${slug}`;
    // A slug without a message yields undefined, and the fold then shows the label from the
    // catalog.
    return key in musicMessages ? t(key as MessageKey) : undefined;
  };
  const labelOf = (trackId: string) => {
    // Comes before the comparison with usedId, so the track on its way says so until the command
    // has ended.
    if (trackId === usingId) return 'musicPackage.using';
    return trackId === usedId ? 'musicPackage.used' : 'musicPackage.use';
  };
  return (
    <>
      <div className="music-categories">
        {categories.map(({ slug, label, trackCount }) => (
          <section key={slug} ref={slug === openSlug ? showWhole : null}>
            <button
              type="button"
              className="fold music-category"
              aria-expanded={slug === openSlug}
              onClick={() => setOpenSlug(slug === openSlug ? undefined : slug)}
            >
              <Icon name="chevron" className="icon--small" />
              {nameOf(slug) ?? label}
              <span className="note">{t('musicPackage.trackCount', { count: trackCount })}</span>
            </button>
            {slug === openSlug && (
              <ul className="tracks">
                {tracks
                  .filter(({ category }) => category === slug)
                  .map((track) => (
                    <TrackLine
                      key={track.id}
                      track={track}
                      isPlaying={track.id === playingId}
                      onPlay={(isPlaying) => setPlayingId(isPlaying ? track.id : undefined)}
                    >
                      <button
                        type="button"
                        className="btn btn--small btn--line"
                        disabled={usingId !== undefined || track.id === usedId}
                        onClick={() => placeTrack(track.id)}
                      >
                        {t(labelOf(track.id))}
                      </button>
                    </TrackLine>
                  ))}
              </ul>
            )}
          </section>
        ))}
      </div>
      {failure && <p role="alert">{failure}</p>}
    </>
  );
}
