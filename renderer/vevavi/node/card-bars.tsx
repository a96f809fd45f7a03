import { type ReactNode, useState } from 'react';
import type { CreativeNodeData } from '../context/creative-node-data.js';
import { DirectGenerationBar } from '../direct-generation/direct-generation-bar.js';
import { VevaviAudioGenerationBar } from '../music/vevavi-audio-generation-bar.js';
import { NodeBar } from './node-bar.js';
import { NodeCapabilityTools } from './node-capability-tools.js';
import {
  VevaviExpandImageBar,
  VevaviImageTransformBar,
  VevaviRemoveBackgroundBar,
  VevaviTextGenerationBar,
} from './stand-ins/bars.js';

/** Each bar shows while the card's data holds its input. */
export function CardBars({ data }: { data: CreativeNodeData }): ReactNode {
  const { directGeneration, textGeneration, audioGeneration } = data;
  const [detached, setDetached] = useState(false);
  const { imageTransformDraft, removeBackgroundDraft, expandImageDraft } = data;
  return (
    <>
      {data.capabilityTools && !data.mergedSelection && (
        <NodeBar side="top" keepsKeys>
          <NodeCapabilityTools actions={data.capabilityTools} />
        </NodeBar>
      )}
      {directGeneration && (
        <NodeBar side="bottom" keepsKeys detached={detached}>
          <DirectGenerationBar {...directGeneration} onDetachedChange={setDetached} />
        </NodeBar>
      )}
      {textGeneration && (
        <NodeBar side="bottom" keepsKeys>
          <VevaviTextGenerationBar {...textGeneration} />
        </NodeBar>
      )}
      {audioGeneration && (
        <NodeBar side="bottom" keepsKeys>
          <VevaviAudioGenerationBar {...audioGeneration} />
        </NodeBar>
      )}
      {imageTransformDraft && (
        <NodeBar side="bottom" keepsKeys={false}>
          <VevaviImageTransformBar {...imageTransformDraft} />
        </NodeBar>
      )}
      {removeBackgroundDraft && (
        <NodeBar side="bottom" keepsKeys={false}>
          <VevaviRemoveBackgroundBar {...removeBackgroundDraft} />
        </NodeBar>
      )}
      {expandImageDraft && (
        <NodeBar side="bottom" keepsKeys={false}>
          <VevaviExpandImageBar {...expandImageDraft} />
        </NodeBar>
      )}
    </>
  );
}
