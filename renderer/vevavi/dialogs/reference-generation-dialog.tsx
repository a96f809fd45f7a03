/*
 * Shows the chosen cards with a prompt and the generation settings, and hands the finished request
 * to the caller. All fields live in one request object, which starts from defaults, then takes
 * over what was kept from an earlier opening. Each change is written to the kept texts and to the
 * state together, so closing loses nothing. Submitting forgets the kept copy before it passes the
 * request on. The selects are drawn from a table, so a setting is added or altered there and not
 * in the markup.
 */
import './dialogs.css';
import { type ReactNode, useState } from 'react';
import { vevaviGenerationAspectRatios } from '../../../shared/contracts/image-generation-brief.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { keptTexts } from '../../app/bridge/kept-texts.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { Translate } from '../../app/locale/translate.js';
import { Dialog, DialogFoot, DialogHead } from '../../app/ui/dialog.js';
import { TextArea } from '../../app/ui/text-area.js';
import type { PresencePhase } from '../../app/ui/use-presence-transition.js';
import { writeOn } from '../../app/ui/write-on.js';
import type { ReferenceGenerationRequest } from '../context/dialog-requests.js';
import { closestAspectRatio } from '../rules/closest-aspect-ratio.js';
import { nodeTitle } from '../rules/node-title.js';
import { VevaviNodeThumbnail } from '../rules/vevavi-node-thumbnail.js';
import { isTooShort } from './is-too-short.js';

const longestPrompt = 1_800;

/** The last step before the agent generates from chosen cards: all that it will be told can still be changed. */
export function ReferenceGenerationDialog({
  sources,
  initialPrompt = '',
  phase,
  onClose,
  onSubmit,
}: {
  /**
   * The first card's id is part of the key for the kept text, and all cards count towards the
   * suggested aspect ratio.
   */
  sources: readonly VevaviNode[];
  initialPrompt?: string;
  phase: PresencePhase;
  onClose(): void;
  onSubmit(request: ReferenceGenerationRequest): void;
}): ReactNode {
  const { t } = useLocale();
  // A press beside the dialog must not cost what was written: who comes back with the same finds it.
  const key = `references:${sources[0]?.id} ${initialPrompt}` as const;
  // Later entries win: kept values override the defaults, and spreading undefined adds nothing
  // when none are kept. The aspect ratio follows the sources, so a 900 × 1200 picture starts at
  // 3:4; 1:1 serves when no ratio is found.
  const [request, setRequest] = useState<ReferenceGenerationRequest>(() => ({
    prompt: initialPrompt,
    aspectRatio: closestAspectRatio(sources, vevaviGenerationAspectRatios) ?? '1:1',
    branchCount: 1,
    quality: 'medium',
    imageSize: '1K',
    background: 'auto',
    ...keptTexts.read<ReferenceGenerationRequest>(key),
  }));
  // Used for checking and sending only. The text area shows the untrimmed text, or a blank typed
  // between two words would vanish at once.
  const prompt = request.prompt.trim();
  // Takes only the changed fields and merges them into the request. An untouched dialog therefore
  // keeps nothing, and its defaults are worked out afresh next time.
  const change = (changed: Partial<ReferenceGenerationRequest>) => {
    const next = { ...request, ...changed };
    keptTexts.keep(key, next);
    setRequest(next);
  };
  return (
    <Dialog
      className="dialog--wide reference-generation"
      phase={phase}
      onClose={onClose}
      onSubmit={() => {
        // The button is disabled for the same reason, but the form's submit handler checks for
        // itself.
        if (isTooShort(prompt)) return;
        // What has been sent is no longer a draft: the next opening with the same cards starts
        // from the defaults again.
        keptTexts.forget(key);
        onSubmit({ ...request, prompt });
      }}
    >
      <DialogHead
        eyebrow={t('dialog.references.eyebrow')}
        heading={t('referenceGeneration.heading')}
        note={t('referenceGeneration.description', { count: sources.length })}
        closeLabel={t('referenceGeneration.close')}
      />
      <ul className="reference-generation__sources" aria-label={t('referenceGeneration.sources')}>
        {sources.map((source) => (
          <li key={source.id} className="chip">
            <VevaviNodeThumbnail node={source} className="chip__kind" />
            <span className="cut">{nodeTitle(source, t)}</span>
          </li>
        ))}
      </ul>
      <label className="field">
        <span className="field__label">{t('referenceGeneration.requirement')}</span>
        <TextArea
          ref={writeOn}
          className="input"
          maxLength={longestPrompt}
          placeholder={t('referenceGeneration.placeholder')}
          value={request.prompt}
          onChange={(event) => change({ prompt: event.currentTarget.value })}
        />
      </label>
      <div className="reference-generation__settings">
        {settings.map(({ name, label, values, text }) => (
          <label key={name} className="field">
            <span className="field__label">{t(label)}</span>
            <select
              className="input"
              value={request[name]}
              onChange={({ target }) => change({ [name]: values[target.selectedIndex] })}
            >
              {values.map((value) => (
                <option key={value} value={value}>
                  {text(value, t)}
                </option>
              ))}
            </select>
          </label>
        ))}
      </div>
      <DialogFoot
        note={<span className="note">{t('referenceGeneration.costNote')}</span>}
        submitLabel={t('referenceGeneration.submit')}
        disabled={isTooShort(prompt)}
      />
    </Dialog>
  );
}

/**
 * One select in the dialog. The name is the field of the request that it reads and changes.
 */
interface Setting {
  name: Exclude<keyof ReferenceGenerationRequest, 'prompt'>;
  label: MessageKey;
  /**
   * The select picks from this list by index, since the DOM gives option values as strings. A
   * branch count of 2 thus stays a number and does not become "2". Options are drawn in the same
   * order, which the index relies on.
   */
  values: readonly (string | number)[];
  text(value: string | number, t: Translate): string;
}

/**
 * The order here is the order on the screen. The values must be ones that the request accepts, as
 * the loose element type does not check them against the field.
 */
const settings: readonly Setting[] = [
  { name: 'aspectRatio', label: 'directModel.option.aspect-ratio', values: vevaviGenerationAspectRatios, text: String },
  {
    name: 'branchCount',
    label: 'referenceGeneration.branches',
    values: [1, 2, 3, 4],
    // 1 takes the "one" message; 2, 3 and 4 take "many", with the number filled in.
    text: (count, t) => t(`referenceGeneration.branch.${count === 1 ? 'one' : 'many'}`, { count }),
  },
  {
    name: 'quality',
    label: 'directModel.option.quality',
    values: ['low', 'medium', 'high'],
    // The cast hides a missing message from the compiler, so a new quality needs its own message
    // under this prefix.
    text: (quality, t) => t(`referenceGeneration.quality.${quality}` as MessageKey),
  },
  { name: 'imageSize', label: 'referenceGeneration.size', values: ['1K', '2K', '4K'], text: String },
  {
    name: 'background',
    label: 'referenceGeneration.background',
    values: ['auto', 'opaque', 'transparent'],
    // "auto" shares the common message; the other values need one under the background prefix.
    text: (background, t) =>
      t(background === 'auto' ? 'common.auto' : (`referenceGeneration.background.${background}` as MessageKey)),
  },
];
