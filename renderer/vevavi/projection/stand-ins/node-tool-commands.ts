/*
 * Offers the commands of the card tools with their full signatures, while each of them is the same
 * function, which ignores its arguments and returns a rejected promise. Callers have to handle
 * that rejection.
 */
import type {
  ExpandImageRequest,
  ImageTransformBarInput,
  ImageTransformRequest,
  NodeTool,
  RemoveBackgroundRequest,
} from '../../context/node-bar-inputs.js';
import type { VevaviContext } from '../../context/vevavi-context.js';

// Holds the place of `node-tools/node-tool-commands.ts`.

const refuse = () => Promise.reject(new Error('The tools of a card are not built yet'));

/**
 * The type is written out because `refuse` takes no parameters: callers are still checked against
 * the real arguments. The promise is made at the call, so importing this rejects nothing.
 */
export const createNodeToolDraft: (context: VevaviContext, nodeId: string, tool: NodeTool) => Promise<void> = refuse;
export const runImageTransforms: (
  context: VevaviContext,
  input: Omit<ImageTransformBarInput, 'onGenerate'>,
  requests: ImageTransformRequest[],
) => Promise<void> = refuse;
export const generateText: (
  context: VevaviContext,
  nodeId: string,
  request: { prompt: string; modelId: string },
) => Promise<void> = refuse;
export const removeBackground: (
  context: VevaviContext,
  nodeId: string,
  request: RemoveBackgroundRequest,
) => Promise<void> = refuse;
export const changeMask: (
  context: VevaviContext,
  nodeId: string,
  change: { previousNodeId?: string; nodeId?: string },
) => Promise<void> = refuse;
export const expandImage: (context: VevaviContext, nodeId: string, request: ExpandImageRequest) => Promise<void> =
  refuse;
