/*
 * Lets the user order a picture or a film for one card directly from a model, and shows what
 * becomes of that order. DirectGenerationBar derives model and parameters on each render from the
 * card, its references and what is kept under barKey(node.id), and shows the approval question,
 * the progress, or the form with progress or a failure strip beneath it. Choices made in the form
 * go up through onSettingsChange into the kept entry, while the words live in composerDrafts under
 * the same key. Submitting runs generate, which lets onEntered finish before it orders, and
 * forgets what was entered only if the order succeeded and nothing changed meanwhile.
 */
import './direct-generation.css';
import { type KeyboardEvent, type ReactNode, useMemo, useRef, useState } from 'react';
import { cardsForModel, withoutOrigins } from '../../../shared/generation/cards-for-model.js';
import type { DirectModel } from '../../../shared/generation/direct-model.js';
import { replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { ComposerEditor, type ComposerEditorHandle } from '../../agent/composer/composer-editor.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { Translate } from '../../app/locale/translate.js';
import { hasOpenList } from '../../app/ui/has-open-list.js';
import { Icon } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { submitWithKey } from '../../app/ui/submit-with-key.js';
import { useContainerOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import type { DirectGenerationBarInput, DirectGenerationRequest } from '../context/node-bar-inputs.js';
import { isUnderWay, pointsTakenBy } from '../rules/direct-generation-runs.js';
import { referenceDisplayTitle } from '../rules/reference-nodes.js';
import { VevaviNodeThumbnail } from '../rules/vevavi-node-thumbnail.js';
import { BarPopover } from './bar-popover.js';
import {
  candidateModels,
  initialModel,
  modelParameters,
  parameterText,
  promptToBegin,
} from './direct-generation-model.js';
import { generationOutlook, unusedReferences } from './generation-outlook.js';
import { ModelPicker, ParameterPicker, RatioShape } from './model-pickers.js';
import { DirectGenerationFailureStrip, PaidRunApproval, PaidRunProgress, useRefusal } from './paid-run.js';
import { barKey } from './prompt-steps.js';
import { pictureOf, References } from './reference-chips.js';
import type { GenerationSettings } from './store-entries.js';
import type { AgentAtCard } from './use-agent-at-card.js';
import { useBarPrompt } from './use-bar-prompt.js';
import { cardEntry, useCardEntry } from './use-card-entry.js';
import { useDetachablePicker } from './use-detachable-picker.js';
import { useIsWriting } from './use-is-writing.js';
import { useLeaving } from './use-leaving.js';
import { useSentOrder } from './use-sent-order.js';

export interface DirectGenerationBarProps extends DirectGenerationBarInput {
  onDetachedChange(detached: boolean): void;
  /** The agent makes the content of the card, or asks whether it may. Nobody is to pay for it twice. */
  agent?: AgentAtCard;
}

/** Makes the picture or the film of a card with a model of the user's choice, without the agent. */
export function DirectGenerationBar(props: DirectGenerationBarProps): ReactNode {
  const { node, generationRun: run } = props;
  // The memo keeps the identity of this list while card and references stay the same, and the memo
  // of the candidates depends on that.
  const referenceNodes = useMemo(() => withoutOrigins(node, props.referenceNodes), [node, props.referenceNodes]);
  const order = useSentOrder(run);
  const { isRefused, onApprovalRespond } = useRefusal(props);
  const candidates = useMemo(() => candidateModels(node, referenceNodes), [node, referenceNodes]);
  const firstModel = initialModel(node, candidates);
  const entryKey = barKey(node.id);
  const entry = useCardEntry<GenerationSettings>(entryKey, {});
  const isWriting = useIsWriting(node.id);
  // A handle on the same key as entry. It is read at the time of the call, so generate can compare
  // what is kept before and after it has waited, which the values of one render could not tell.
  const settings = cardEntry<GenerationSettings>(entryKey);
  const { model: chosen, parameters } = entry.values;
  // A choice counts only while the card would still begin with the model it was chosen instead of,
  // and while it is still a candidate. If the user took B in place of A, and the card now begins
  // with C, insteadOf is A and no longer fits, so C is shown.
  const model = candidates.find(({ id }) => chosen?.insteadOf === firstModel.id && id === chosen.id) ?? firstModel;
  const shownParameters = modelParameters(node, model, { entered: parameters, references: referenceNodes });
  // Called with a model alone, it passes undefined as parameters, for which modelParameters falls
  // back on what the card asks for and on the defaults. Called with parameters, it expects the
  // full set, of which one value may differ from what is shown.
  const change = (id: string, changed?: Record<string, string>) => {
    // There would be nothing to see when it is undone.
    if (id === model.id && (!changed || isSameChoice(changed, shownParameters))) return;
    const choiceOf = (modelId: string) => ({ id: modelId, insteadOf: firstModel.id });
    // Holds what was visible, not just what had been entered: shownParameters includes values that
    // came from the card or from the defaults of the model.
    const before = { model: choiceOf(model.id), parameters: shownParameters };
    composerDrafts.letGo(entryKey);
    entry.change({ model: choiceOf(id), parameters: changed }, { before });
    void props.onEntered();
  };
  // The order of steps matters: the entries are stored first, then read, then the request goes
  // out, and the state of the order is closed last.
  const generate = async (request: DirectGenerationRequest) => {
    order.begin();
    // What is paid for is what the card asks for.
    await props.onEntered();
    // Taken after onEntered, so that what storing does to the entries does not count as something
    // the user entered since.
    const sent = { words: composerDrafts.read(entryKey).text, settings: settings.read() };
    if (await props.onGenerate(request)) {
      // What was entered since comes next.
      if (settings.read() === sent.settings) settings.forget();
      // Words and settings are judged apart. If the user picks another model while the order is on
      // its way but leaves the text alone, the text is forgotten and the new choice stays. An
      // order that returns false leaves both, so the next try sends the same.
      if (composerDrafts.read(entryKey).text === sent.words) composerDrafts.forget(entryKey);
    }
    order.end();
  };

  // The question takes the place of the form whatever the state of the order. The form can be
  // unmounted for it, because words and settings are kept outside of it.
  if (run?.status === 'waiting_approval' && run.approval) {
    return <PaidRunApproval {...props} run={run} onApprovalRespond={onApprovalRespond} />;
  }
  // A refusal counts before the run does, since the run may still be reported as running after it.
  // While the order is 'sent' the form stays, and once it is 'taken' the progress shows even if
  // the run is not under way yet.
  const isBeingMade = !isRefused && order.state !== 'sent' && (order.state === 'taken' || isUnderWay(run));
  const progress = isBeingMade && <PaidRunProgress {...props} label={model.label} run={run} />;
  // Progress replaces the form, except where the user is writing and the order did not come from
  // this bar, so that order.state is undefined. Then the form keeps its place, and the progress
  // goes beneath it.
  if (progress && !(isWriting && order.state === undefined)) return progress;
  return (
    <>
      <GenerationForm
        key={entryKey}
        {...props}
        referenceNodes={referenceNodes}
        entryKey={entryKey}
        candidates={candidates}
        model={model}
        isSending={order.state === 'sent' || isBeingMade}
        parameters={shownParameters}
        onSettingsChange={change}
        onGenerate={(request) => void generate(request)}
      />
      {progress || <DirectGenerationFailureStrip {...props} run={run} />}
    </>
  );
}

/** What is done at a card takes its turn with the other steps of the canvas. */
const leaveToCanvas = () => false;

/**
 * Looks from one side only: names missing from the first are not compared. { batch: '1' } is the
 * same choice as { batch: '1', 'image-size': '2K' }, but not the other way round.
 */
const isSameChoice = (one: Record<string, string>, other: Record<string, string>) =>
  Object.entries(one).every(([name, value]) => other[name] === value);

/**
 * A single value stands for both lists, so opening one closes the other; undefined means that none
 * is open.
 */
type OpenPicker = 'model' | 'parameters';

/**
 * Here onGenerate returns nothing, unlike that of the bar: the outcome is dealt with in generate,
 * and the form learns of it through isSending.
 */
interface GenerationFormProps extends Omit<DirectGenerationBarProps, 'onGenerate'> {
  entryKey: string;
  candidates: readonly DirectModel[];
  model: DirectModel;
  isSending: boolean;
  /**
   * One value for every option of the model, with defaults filled in, not just what was entered.
   */
  parameters: Record<string, string>;
  onSettingsChange(modelId: string, parameters?: Record<string, string>): void;
  onGenerate(request: DirectGenerationRequest): void;
}

/**
 * Keeps in its own state merely which list is open. Words are kept under entryKey and settings in
 * the bar, so the form may disappear and come back without losing them.
 */
function GenerationForm(props: GenerationFormProps): ReactNode {
  const { node, referenceNodes, model, isSending, parameters, generationBlocked } = props;
  const { t } = useLocale();
  const bar = useRef<HTMLFormElement>(null);
  const editor = useRef<ComposerEditorHandle>(null);
  const [open, setOpen] = useState<OpenPicker>();
  const referenceIds = referenceNodes.map(({ id }) => id);
  const prompt = useBarPrompt(props.entryKey, {
    ownPrompt: promptToBegin(node, referenceNodes),
    referenceIds,
  });
  // The request and the outlook use the trimmed text, while the editor goes on showing what was
  // typed, spaces at the end included.
  const written = prompt.text.trim();
  // References alone are no words: with each token replaced by nothing, a prompt of two tokens and
  // a space trims to the empty string.
  const hasWords = replaceReferenceTokens(written, () => '').trim() !== '';
  const picker = useDetachablePicker(bar, props.onDetachedChange);
  const close = () => setOpen(undefined);
  useContainerOutsideDismiss({
    enabled: open !== undefined,
    containerRef: bar,
    onOutsideDismiss: close,
    pointerCapture: true,
  });
  const leaving = useLeaving(() => void props.onEntered());
  const outlook = generationOutlook({ model, written, parameters, node, references: referenceNodes });
  // Compared with false on purpose of the type: a model that leaves promptRequired out needs
  // words.
  const isComplete = hasWords || model.promptRequired === false;
  // Serves the button as well as onSubmit. A form can also be submitted without its button, so
  // disabling that would not be enough.
  const canGenerate = !isSending && !generationBlocked && !props.agent && !outlook.isRefused && isComplete;
  const windowLabel = t(picker.expanded ? 'directGeneration.restoreEditor' : 'directGeneration.maximizeEditor');

  const onKeyDown = (event: KeyboardEvent<HTMLFormElement>) => {
    submitWithKey(event);
    // While an input method composes, or a list is open, Escape belongs to those and must not
    // shrink the editor as well.
    const isTaken = event.nativeEvent.isComposing || hasOpenList(event.currentTarget);
    if (event.key !== 'Escape' || !picker.expanded || isTaken) return;
    // Keeps handlers further up from acting on the same Escape, which has already restored the
    // editor.
    event.stopPropagation();
    picker.toggleExpanded();
  };
  return (
    <form
      ref={bar}
      className={`generation-bar ${picker.isDetached ? 'is-detached' : ''}`}
      style={picker.style}
      aria-label={t('directGeneration.label')}
      onKeyDown={onKeyDown}
      {...leaving}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        if (!canGenerate) return;
        props.onGenerate({ modelId: model.id, prompt: written, parameters, referenceNodeIds: referenceIds });
      }}
    >
      <div className="generation-bar__windows">
        <IconButton
          icon={picker.expanded ? 'collapse' : 'expand'}
          label={windowLabel}
          small
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => {
            // The handler of mousedown keeps the focus where it was; focusing the editor here also
            // covers a press by keyboard, or a focus that was elsewhere.
            picker.toggleExpanded();
            editor.current?.focus();
          }}
        />
        <IconButton icon="close" label={t('directGeneration.close')} small onClick={props.onDismiss} />
      </div>
      <References
        {...props}
        onInsert={(nodeId) => {
          prompt.insertReference(nodeId);
          editor.current?.focus();
        }}
        onReorder={props.onReferenceOrderChange}
        unused={{ ids: unusedReferences({ model, written, node, references: referenceNodes }), model: model.label }}
        onOpen={close}
      >
        {cardsForModel(node, referenceNodes).includes(node) && <Subject {...props} />}
      </References>
      <ComposerEditor
        ref={editor}
        text={prompt.text}
        caret={prompt.caret}
        editable
        placeholder={prompt.text ? undefined : t(`directGeneration.${model.mediaType ?? 'image'}Placeholder`)}
        references={referenceNodes.map((reference) => ({
          ...pictureOf(reference),
          title: referenceDisplayTitle(reference, t),
        }))}
        aria={{ 'aria-label': t('directGeneration.label') }}
        onChange={prompt.write}
        onInsert={(inserted, { start, end }) =>
          prompt.write(prompt.text.slice(0, start) + inserted + prompt.text.slice(end), start + inserted.length)
        }
        onUndo={leaveToCanvas}
        onRedo={leaveToCanvas}
      />
      <Foot
        {...props}
        open={open}
        note={noteOf(props, outlook, t)}
        canGenerate={canGenerate}
        onToggle={(which) => setOpen(open === which ? undefined : which)}
      />
      <Pickers {...props} open={open} onClose={close} />
      {!picker.expanded && (
        <button
          type="button"
          className="generation-bar__corner"
          title={t('directGeneration.resizeEditorHint')}
          aria-label={t('directGeneration.resizeEditor')}
          {...picker.resizeHandle}
        />
      )}
    </form>
  );
}

/** What the picture or film is made with, what it costs, and the button that makes it. */
function Foot({
  model,
  parameters,
  generationBlocked,
  open,
  note,
  canGenerate,
  onToggle,
}: GenerationFormProps & {
  open?: OpenPicker;
  note: string;
  canGenerate: boolean;
  onToggle(picker: OpenPicker): void;
}): ReactNode {
  const { t } = useLocale();
  const submitLabel = t(generationBlocked ? 'directGeneration.waitingForUpstream' : 'directGeneration.submitWithPower');
  return (
    <div className="row generation-bar__foot">
      <div className="generation-bar__choices">
        <button
          type="button"
          className="btn btn--small"
          aria-expanded={open === 'model'}
          onClick={() => onToggle('model')}
        >
          <Icon name={model.mediaType ?? 'image'} />
          {model.label}
        </button>
        <button
          type="button"
          className="btn btn--small"
          aria-expanded={open === 'parameters'}
          disabled={!model.options.length}
          onClick={() => onToggle('parameters')}
        >
          {parameters['aspect-ratio'] && <RatioShape value={parameters['aspect-ratio']} />}
          <ParameterSummary model={model} parameters={parameters} />
        </button>
        <span className="note" role="status">
          {note}
        </span>
      </div>
      <IconButton icon="send" label={submitLabel} className="icon-btn--solid" type="submit" disabled={!canGenerate} />
    </div>
  );
}

/** The lists over the bar, of which one at most is open. */
function Pickers({ open, onClose, ...props }: GenerationFormProps & { open?: OpenPicker; onClose(): void }): ReactNode {
  const { model, parameters, candidates } = props;
  return (
    <>
      <BarPopover open={open === 'model'} label="directGeneration.modelPicker" onClose={onClose}>
        {() => (
          <ModelPicker
            models={candidates}
            selected={model}
            onSelect={(selected) => {
              // No parameters go along, so values picked for the earlier model are not carried
              // over. This list closes after one choice, while that of the parameters stays open
              // for several.
              props.onSettingsChange(selected.id);
              onClose();
            }}
          />
        )}
      </BarPopover>
      <BarPopover open={open === 'parameters'} label="directGeneration.parameterPicker" onClose={onClose}>
        {() => (
          <ParameterPicker
            model={model}
            parameters={parameters}
            onChange={(name, value) => props.onSettingsChange(model.id, { ...parameters, [name]: value })}
          />
        )}
      </BarPopover>
    </>
  );
}

/** What the card itself gives to a model, as long as it refers to no other. */
function Subject({ node, model }: Pick<GenerationFormProps, 'node' | 'model'>): ReactNode {
  const { t } = useLocale();
  // A card with no picture among its items shows nothing here. If there is one but the model
  // accepts no images, an icon stands in place of the thumbnail, and the title says why.
  const hasPicture = node.data.items?.some(({ kind }) => kind === 'image');
  if (!hasPicture) return null;
  const title = model.acceptsImages
    ? t('directGeneration.reference', { titles: referenceDisplayTitle(node, t) })
    : t('directGeneration.textOnlyModel');
  return (
    <span className="generation-bar__subject" title={title}>
      {model.acceptsImages ? <VevaviNodeThumbnail node={node} /> : <Icon name="image" />}
    </span>
  );
}

/** What would become of the order, or what the last one took: the service names no price beforehand. */
function noteOf(
  {
    agent,
    generationBlocked,
    generationRun,
  }: Pick<GenerationFormProps, 'agent' | 'generationBlocked' | 'generationRun'>,
  { key, values }: ReturnType<typeof generationOutlook>,
  t: Translate,
): string {
  // The first reason that applies is the one told: the agent, then the wait for an earlier card,
  // then the outlook.
  if (agent) return t(`directGeneration.agent.${agent}`);
  if (generationBlocked) return t('directGeneration.waitingForUpstream');
  // Points of the last run replace just the general note about the price. Any other outlook, such
  // as too many references, stays visible. A count of 0 is still shown, since only undefined falls
  // through.
  const count = generationRun && key === 'directGeneration.requiresPower' ? pointsTakenBy(generationRun) : undefined;
  return count === undefined ? t(key, values) : t('directGeneration.tookPower', { count });
}

/** What was chosen. The number of results multiplies the price, so it is never cut off. */
function ParameterSummary({ model, parameters }: Pick<GenerationFormProps, 'model' | 'parameters'>): ReactNode {
  const { t } = useLocale();
  const textOf = (name: string) => parameterText(name, parameters[name] ?? '', t);
  // The options of the model decide what is listed and in which order. With a ratio of 16:9 and a
  // batch of 2 the first span reads "16:9" and may be cut, the second "· ×2" and may not.
  const names = model.options.map(({ name }) => name);
  const others = names.filter((name) => name !== 'batch').map(textOf);
  if (!names.length) return <span className="cut">{t('directGeneration.defaultParameters')}</span>;
  return (
    <>
      {others.length > 0 && <span className="cut">{others.join(' · ')}</span>}
      {names.includes('batch') && <span>{`${others.length ? '· ' : ''}${textOf('batch')}`}</span>}
    </>
  );
}
