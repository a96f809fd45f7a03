import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviNode, VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import type {
  AudioGenerationBarInput,
  DirectGenerationBarInput,
  ExpandImageBarInput,
  ImageTransformBarInput,
  NodeToolActions,
  RemoveBackgroundBarInput,
  TextGenerationBarInput,
} from './node-bar-inputs.js';

export interface NodeResize {
  nodeId: string;
  width: number;
  height: number;
  /** The conversation for which the card was drawn: a resize that ends in another one is dropped. */
  geometrySessionId?: string;
}

/** The stored data of a card with what the canvas adds. A card may keep callbacks of an earlier projection. */
export type CreativeNodeData = Record<string, unknown> &
  VevaviNodeData & {
    kind?: VevaviNode['kind'];
    agentRunning?: boolean;
    /** True while the agent waits for the user's answer. */
    agentWaiting?: boolean;
    /** Something else is being made first. */
    agentQueued?: boolean;
    mergedSelection?: boolean;
    multiSelectionDragTarget?: boolean;

    groupPreviewNodes?: VevaviNode[];
    groupReferenceNodeCount?: number;
    renamingGroup?: boolean;

    geometrySessionId?: string;
    onToggleGroup?(groupId: string, collapsed: boolean): void;
    onRequestGroupRename?(groupId: string): void;
    onFinishGroupRename?(groupId: string): void;
    onRenameGroup?(groupId: string, title: string): void;
    onResize?(resize: NodeResize): void;
    onQuickCreate?(clientPoint: Point): void;
    onUseGroupAsReference?(clientPoint: Point): void;

    // Each bar shows while its input is given.
    capabilityTools?: NodeToolActions;
    directGeneration?: DirectGenerationBarInput;
    textGeneration?: TextGenerationBarInput;
    audioGeneration?: AudioGenerationBarInput;
    imageTransformDraft?: ImageTransformBarInput;
    removeBackgroundDraft?: RemoveBackgroundBarInput;
    expandImageDraft?: ExpandImageBarInput;
  };
