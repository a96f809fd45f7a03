import { type ReactNode, useState } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { NodeBars } from '../context/node-bar-inputs.js';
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

/** The bars of a card. Each shows while its input is there. */
export function CardBars({ node, bars }: { node: VevaviNode; bars: NodeBars }): ReactNode {
  const { onOpenTool, directGeneration } = bars;
  const [detached, setDetached] = useState(false);
  const [generationBar, setGenerationBar] = useState<PlacedBar>();
  const { textGeneration, audioGeneration, imageTransformDraft, removeBackgroundDraft, expandImageDraft } = bars;
  const others = {
    text: textGeneration && (
      <FoldedTextPrompt input={textGeneration}>
        <VevaviTextGenerationBar {...textGeneration} />
      </FoldedTextPrompt>
    ),
    audio: audioGeneration && <VevaviAudioGenerationBar {...audioGeneration} />,
    transform: imageTransformDraft && <VevaviImageTransformBar {...imageTransformDraft} />,
    background: removeBackgroundDraft && <VevaviRemoveBackgroundBar {...removeBackgroundDraft} />,
    expand: expandImageDraft && <VevaviExpandImageBar {...expandImageDraft} />,
  };
  return (
    <>
      {onOpenTool && (
        <NodeBar nodeId={node.id} side="top" barBelow={directGeneration && !detached ? generationBar : undefined}>
          <NodeCapabilityTools
            onOpenTool={onOpenTool}
            isTooLarge={isTooLargeForService(transformableImageItem(node))}
          />
        </NodeBar>
      )}
      {directGeneration && (
        <NodeBar
          nodeId={node.id}
          side="bottom"
          above={onOpenTool ? toolsHeight : 0}
          detached={detached}
          onPlaced={setGenerationBar}
        >
          <FoldedMediaPrompt input={directGeneration}>
            <DirectGenerationBar {...directGeneration} onDetachedChange={setDetached} />
          </FoldedMediaPrompt>
        </NodeBar>
      )}
      {Object.entries(others).map(
        ([kind, bar]) =>
          bar && (
            <NodeBar key={kind} nodeId={node.id} side="bottom">
              {bar}
            </NodeBar>
          ),
      )}
    </>
  );
}
