import { type ReactNode, useState } from 'react';
import type { CreativeNodeData } from '../context/creative-node-data.js';
import { DirectGenerationBar } from '../direct-generation/direct-generation-bar.js';
import { VevaviAudioGenerationBar } from '../music/vevavi-audio-generation-bar.js';
import { FoldedMediaPrompt, FoldedTextPrompt } from '../node-tools/folded-prompt.js';
import { VevaviExpandImageBar } from '../node-tools/vevavi-expand-image-bar.js';
import { VevaviImageTransformBar } from '../node-tools/vevavi-image-transform-bar.js';
import { VevaviRemoveBackgroundBar } from '../node-tools/vevavi-remove-background-bar.js';
import { VevaviTextGenerationBar } from '../node-tools/vevavi-text-generation-bar.js';
import { isTooLargeForService } from '../rules/longest-service-side.js';
import { transformableImageItem } from '../rules/node-content.js';
import { NodeBar, type PlacedBar } from './node-bar.js';
import { NodeCapabilityTools } from './node-capability-tools.js';

/** The height of the tools with their distance from the card. */
const toolsHeight = 56;

/** Each bar shows while the card's data holds its input. */
export function CardBars({ data }: { data: CreativeNodeData }): ReactNode {
  const { directGeneration, textGeneration, audioGeneration } = data;
  const [detached, setDetached] = useState(false);
  const [generationBar, setGenerationBar] = useState<PlacedBar>();
  const { imageTransformDraft, removeBackgroundDraft, expandImageDraft } = data;
  const hasTools = data.capabilityTools !== undefined && !data.mergedSelection;
  return (
    <>
      {hasTools && data.capabilityTools && (
        <NodeBar side="top" barBelow={directGeneration && !detached ? generationBar : undefined}>
          <NodeCapabilityTools
            actions={data.capabilityTools}
            isTooLarge={isTooLargeForService(transformableImageItem({ data }))}
          />
        </NodeBar>
      )}
      {directGeneration && (
        <NodeBar side="bottom" above={hasTools ? toolsHeight : 0} detached={detached} onPlaced={setGenerationBar}>
          <FoldedMediaPrompt input={directGeneration}>
            <DirectGenerationBar {...directGeneration} onDetachedChange={setDetached} />
          </FoldedMediaPrompt>
        </NodeBar>
      )}
      {textGeneration && (
        <NodeBar side="bottom">
          <FoldedTextPrompt input={textGeneration}>
            <VevaviTextGenerationBar {...textGeneration} />
          </FoldedTextPrompt>
        </NodeBar>
      )}
      {audioGeneration && (
        <NodeBar side="bottom">
          <VevaviAudioGenerationBar {...audioGeneration} />
        </NodeBar>
      )}
      {imageTransformDraft && (
        <NodeBar side="bottom">
          <VevaviImageTransformBar {...imageTransformDraft} />
        </NodeBar>
      )}
      {removeBackgroundDraft && (
        <NodeBar side="bottom">
          <VevaviRemoveBackgroundBar {...removeBackgroundDraft} />
        </NodeBar>
      )}
      {expandImageDraft && (
        <NodeBar side="bottom">
          <VevaviExpandImageBar {...expandImageDraft} />
        </NodeBar>
      )}
    </>
  );
}
