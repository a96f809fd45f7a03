import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { ModelOption, OpenOrder } from '../../../shared/contracts/application.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Size } from '../../../shared/contracts/foundation.js';
import type { ImageTransform } from '../../../shared/contracts/image-transform.js';
import type { RuntimeCommandOf } from '../../../shared/contracts/runtime-commands.js';
import type { DraftImageTransform, VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { ApprovalAnswer } from './agent-commands.js';

// What the bars at a card get. Bars collect a request; the canvas sends it.

export type ImageToolMode = DraftImageTransform['mode'];
export type NodeTool = ImageToolMode | 'remove-background' | 'expand-image';

/** What a bar can do whose work can be seen and stopped. */
export interface RunBarActions {
  onDismiss(): void;
  onStop(runId: string): Promise<void>;
}

/** What the bar of a tool gets, whether its picture has a card already or not. */
export interface ToolBarInput extends RunBarActions {
  /** The place where the page keeps what is entered there. */
  entryKey: string;
  /** A tool was just set to work for this card. */
  isAtWork?: boolean;
  /** The user does not want the picture. */
  onCancel(): void;
}

export interface PaidBarInput extends RunBarActions {
  /** What the account still has, if that is known. */
  balance?: number;
  /** What is made before this: its card, where it has one. */
  waitsFor?: { card?: VevaviNode };
  /** What can be said of an earlier order for this card that has brought nothing. */
  openOrder?: OpenOrder['state'];
  /** Gets what was paid for and did not arrive. */
  onFetchPaid(): Promise<void>;
  /** Lets the same be ordered again in its place. */
  onGiveUpPaid(): Promise<void>;
  onApprovalRespond(answer: ApprovalAnswer): Promise<void>;
}

export interface ReferenceInput {
  node: VevaviNode;
  referenceNodes: VevaviNode[];
  referenceCandidates: VevaviNode[];
  onAddReference(nodeId: string): void;
  onRemoveReference(nodeId: string): void;
}

export interface DirectGenerationRequest {
  modelId: string;
  prompt: string;
  parameters: Record<string, string>;
  referenceNodeIds: string[];
}

/** Bars that say what a draft is to become. */
export interface DraftBarInput {
  /** Settles when a draft has got what was entered at its bar. */
  onEntered(): Promise<void>;
}

export interface DirectGenerationBarInput extends PaidBarInput, ReferenceInput, DraftBarInput {
  /** A card before this one has still to be generated. */
  generationBlocked: boolean;
  generationRun?: AgentRun;
  onReferenceOrderChange(nodeIds: string[]): void;
  /** Settles when the generation has ended, as that of every bar, and answers whether it went well. */
  onGenerate(request: DirectGenerationRequest): Promise<boolean>;
}

export interface TextGenerationBarInput extends ReferenceInput, RunBarActions, DraftBarInput {
  models: ModelOption[];
  defaultModel: string;
  historicalPrompt?: string;
  busy: boolean;
  /** The agent answers in the conversation, or writes another text, and comes to this one afterwards. */
  waitsForAgent?: boolean;
  run?: AgentRun;
  onGenerate(request: { prompt: string; modelId: string }): Promise<boolean>;
}

export interface AudioGenerationBarInput {
  sessionId: string;
  node: VevaviNode;
  onDismiss(): void;
}

export type ImageTransformRequest = Omit<ImageTransform, 'sourceNodeId' | 'targetNodeId' | 'versionId'>;

export interface ImageTransformBarInput extends ToolBarInput {
  sourceNode: VevaviNode;
  sourceItem: ArtifactItem;
  transform: DraftImageTransform;
  run?: AgentRun;
  /** `size` is that of the new picture, or of its first piece. */
  onGenerate(request: ImageTransformRequest, size: Size): Promise<boolean>;
}

export interface PaidImageInput extends PaidBarInput, ToolBarInput {
  /** The tool was opened for another picture than the one that is there now. */
  isOtherPicture?: boolean;
  sourceNode: VevaviNode;
  sourceItem: ArtifactItem;
  generationBlocked: boolean;
  generationRun?: AgentRun;
}

/** What a bar asks for: which card and picture it is about, the canvas knows. */
type ToolRequest<Type extends 'vevavi.directRemoveBackground' | 'vevavi.directExpandImage'> = Omit<
  RuntimeCommandOf<Type>,
  'type' | 'sessionId' | 'targetNodeId' | 'sourceNodeId' | 'sourceVersionId'
>;
export type RemoveBackgroundRequest = ToolRequest<'vevavi.directRemoveBackground'>;
export type ExpandImageRequest = ToolRequest<'vevavi.directExpandImage'>;

export interface RemoveBackgroundBarInput extends PaidImageInput {
  maskNode?: VevaviNode;
  maskCandidates: VevaviNode[];
  onMaskChange(previousNodeId?: string, nodeId?: string): void;
  onGenerate(request: RemoveBackgroundRequest): Promise<boolean>;
}

export interface ExpandImageBarInput extends PaidImageInput {
  onGenerate(request: ExpandImageRequest): Promise<boolean>;
}

/** The bars of a card. Each shows while its input is there. */
export interface NodeBars {
  onOpenTool?(tool: NodeTool): void;
  directGeneration?: DirectGenerationBarInput;
  textGeneration?: TextGenerationBarInput;
  audioGeneration?: AudioGenerationBarInput;
  imageTransformDraft?: ImageTransformBarInput;
  removeBackgroundDraft?: RemoveBackgroundBarInput;
  expandImageDraft?: ExpandImageBarInput;
}
