/*
 * Chooses which bars a card gets from the inputs it is handed. CardBars passes the capability
 * tools and one prompt bar to NodeBars, which lays them out. It also holds the detached state,
 * since the generation bar reports it and NodeBars, further up, needs it. The function promptBar
 * picks the bar by a fixed order and wraps it in FoldedPrompt with a line suited to its kind.
 */
import { type ReactNode, useState } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { NodeBars as NodeBarInputs } from '../context/node-bar-inputs.js';
import { DirectGenerationBar, type DirectGenerationBarProps } from '../direct-generation/direct-generation-bar.js';
import { useAgentAtCard } from '../direct-generation/use-agent-at-card.js';
import { VevaviAudioGenerationBar } from '../music/vevavi-audio-generation-bar.js';
import { FoldedPrompt, mediaLine, textLine, toolLine } from '../node-tools/folded-prompt.js';
import { VevaviExpandImageBar } from '../node-tools/vevavi-expand-image-bar.js';
import { VevaviImageTransformBar } from '../node-tools/vevavi-image-transform-bar.js';
import { VevaviRemoveBackgroundBar } from '../node-tools/vevavi-remove-background-bar.js';
import { VevaviTextGenerationBar } from '../node-tools/vevavi-text-generation-bar.js';
import { isTooLargeForService } from '../rules/longest-service-side.js';
import { transformableImageItem } from '../rules/node-content.js';
import { NodeBars } from './node-bar.js';
import { NodeCapabilityTools } from './node-capability-tools.js';

/** The bars of a card. Each shows while its input is there. */
export function CardBars({ node, bars }: { node: VevaviNode; bars: NodeBarInputs }): ReactNode {
  // Changed by DirectGenerationBar alone, through onDetachedChange; the other prompt bars are not
  // given the setter.
  const [isDetached, setDetached] = useState(false);
  // Called for each card, although only direct generation uses the result: a hook may not depend
  // on which bar is shown.
  const agent = useAgentAtCard(node.id);
  const { onOpenTool } = bars;
  return (
    <NodeBars
      nodeId={node.id}
      tools={
        onOpenTool && (
          <NodeCapabilityTools
            onOpenTool={onOpenTool}
            isTooLarge={isTooLargeForService(transformableImageItem(node))}
          />
        )
      }
      prompt={promptBar(node, bars, { onDetachedChange: setDetached, agent })}
      isPromptDetached={isDetached}
    />
  );
}

/** There is one at most. */
function promptBar(
  node: VevaviNode,
  bars: NodeBarInputs,
  state: Pick<DirectGenerationBarProps, 'onDetachedChange' | 'agent'>,
): ReactNode {
  // The order of the checks is the order of precedence: with inputs for both direct generation and
  // text, only the former is drawn, and the image tools come last.
  const { directGeneration, textGeneration, audioGeneration } = bars;
  const { imageTransformDraft, removeBackgroundDraft, expandImageDraft } = bars;
  if (directGeneration) {
    return (
      <FoldedPrompt {...mediaLine(directGeneration)}>
        <DirectGenerationBar {...directGeneration} {...state} />
      </FoldedPrompt>
    );
  }
  if (textGeneration) {
    return (
      <FoldedPrompt {...textLine(textGeneration)}>
        <VevaviTextGenerationBar {...textGeneration} />
      </FoldedPrompt>
    );
  }
  if (audioGeneration) {
    return (
      <FoldedPrompt node={audioGeneration.node} icon="audio" otherwise="musicPackage.library">
        <VevaviAudioGenerationBar {...audioGeneration} />
      </FoldedPrompt>
    );
  }
  // A draft that is undefined or null makes its && yield that same value, and ?? then moves on to
  // the next. With none of the three there, tool itself stays empty.
  const tool =
    (imageTransformDraft && <VevaviImageTransformBar {...imageTransformDraft} />) ??
    (removeBackgroundDraft && <VevaviRemoveBackgroundBar {...removeBackgroundDraft} />) ??
    (expandImageDraft && <VevaviExpandImageBar {...expandImageDraft} />);
  // The bar is folded only if toolLine has a line for it; otherwise it stands unwrapped.
  const line = toolLine(node, bars);
  return line ? <FoldedPrompt {...line}>{tool}</FoldedPrompt> : tool;
}
