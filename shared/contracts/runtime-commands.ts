import type { InteractionResponse, MaterialLibraryWorkspaceContext, VevaviNodeWork } from './agent-execution.js';
import type { LocalAssetImport } from './assets.js';
import type { Point, ThinkingLevel } from './foundation.js';
import type { ImageTransform } from './image-transform.js';
import type {
  NodeCreate,
  VevaviNodeGeometryMeasurement,
  VevaviNodeMove,
  VevaviPastePlacement,
  VevaviViewport,
} from './vevavi.js';

export type RuntimeCommand =
  | { type: 'bootstrap' }
  | { type: 'app.locale.set'; locale: 'zh-CN' | 'en-US' }
  | { type: 'component.updates.check' }
  | { type: 'music.package.install' }
  | { type: 'music.track.use'; sessionId: string; trackId: string; targetNodeId: string; sourceNodeIds?: string[] }
  | { type: 'skill.create'; sessionId: string; name: string; description: string; instructions: string }
  | { type: 'skill.package.check'; sessionId: string }
  | { type: 'skill.package.update'; sessionId: string }
  | { type: 'model.catalog.refresh' }
  | { type: 'project.create'; name: string; folder?: { path: string; name: string } }
  | { type: 'project.rename'; projectId: string; name: string }
  | { type: 'project.delete'; projectId: string }
  | { type: 'vevavi.create'; projectId: string; title?: string }
  | { type: 'vevavi.rename'; vevaviId: string; title: string }
  | { type: 'vevavi.setPinned'; vevaviId: string; pinned: boolean }
  | { type: 'vevavi.archive'; vevaviId: string }
  | { type: 'vevavi.restore'; vevaviId: string }
  | { type: 'vevavi.delete'; vevaviId: string; deleteWorkspaceDirectory?: boolean }
  | { type: 'vevavi.setActive'; vevaviId: string }
  | { type: 'session.create'; vevaviId: string; title?: string; model?: string; agentDefinitionId?: string }
  | { type: 'session.setActive'; sessionId: string }
  | { type: 'session.model.set'; sessionId: string; model: string; thinkingLevel?: ThinkingLevel }
  | { type: 'session.approvalMode.set'; sessionId: string; mode: 'smart' | 'allow_all' }
  | {
      type: 'agent.run';
      sessionId: string;
      prompt: string;
      model?: string;
      thinkingLevel?: ThinkingLevel;
      selectedNodeIds?: string[];
      nodeWork?: VevaviNodeWork;
      workspaceContext?: MaterialLibraryWorkspaceContext;
    }
  | {
      type: 'agent.command';
      sessionId: string;
      command: string;
      model?: string;
      thinkingLevel?: ThinkingLevel;
      selectedNodeIds?: string[];
      nodeWork?: VevaviNodeWork;
      workspaceContext?: MaterialLibraryWorkspaceContext;
    }
  | {
      type: 'agent.input';
      sessionId: string;
      runId: string;
      content: string;
      selectedNodeIds?: string[];
      workspaceContext?: MaterialLibraryWorkspaceContext;
    }
  | { type: 'agent.resume'; sessionId: string; runId: string }
  | { type: 'agent.cancel'; sessionId: string; runId: string }
  | {
      type: 'approval.respond';
      sessionId: string;
      runId: string;
      approvalId: string;
      expectedRevision: number;
      decision: 'deny' | 'allow_once' | 'allow_session';
      interactionResponse?: InteractionResponse;
    }
  | {
      type: 'shell.run';
      sessionId: string;
      command: string;
      cwdId?: string;
      access?: 'read' | 'write';
      timeoutMs?: number;
    }
  | { type: 'shell.cancel'; sessionId: string; runId: string }
  | { type: 'material.library.project'; sessionId: string; versionId: string }
  | { type: 'material.library.projectMany'; sessionId: string; versionIds: string[]; position?: Point }
  | { type: 'material.library.favorite.set'; sessionId: string; scopeId: string; assetId: string; favorite: boolean }
  | { type: 'material.library.collection.create'; sessionId: string; scopeId: string; name: string }
  | { type: 'material.library.collection.members.add'; sessionId: string; collectionId: string; assetIds: string[] }
  | { type: 'material.library.collection.members.remove'; sessionId: string; collectionId: string; assetIds: string[] }
  | { type: 'material.library.delete'; sessionId: string; scopeId: string; assetId: string }
  | { type: 'material.library.restore'; sessionId: string; scopeId: string; assetId: string }
  | {
      type: 'asset.addMany';
      sessionId: string;
      assets: LocalAssetImport[];
      destination?: 'vevavi' | 'library';
      sourceNodeIds?: string[];
      position?: Point;
    }
  | ({ type: 'vevavi.node.create'; sessionId: string } & NodeCreate)
  | { type: 'vevavi.node.update'; sessionId: string; nodeId: string; title: string; description?: string }
  | { type: 'vevavi.node.fillText'; sessionId: string; nodeId: string; text: string; sourceNodeIds: string[] }
  | { type: 'vevavi.node.remove'; sessionId: string; nodeIds: string[] }
  | { type: 'vevavi.node.restore'; sessionId: string; nodeIds: string[] }
  | { type: 'vevavi.node.revision.setCurrent'; sessionId: string; nodeId: string; revisionId: string }
  | { type: 'vevavi.node.regenerate'; sessionId: string; nodeId: string; model?: string }
  | { type: 'vevavi.node.splitItems'; sessionId: string; nodeId: string }
  | {
      type: 'vevavi.node.resize';
      sessionId: string;
      nodeId: string;
      width: number;
      height: number;
      /** Where the node lies now, when it was drawn larger to the left or upwards. */
      position?: Point;
    }
  | { type: 'vevavi.group.resize'; sessionId: string; nodeId: string; width: number; height: number }
  | { type: 'vevavi.node.resizeMode.set'; sessionId: string; nodeId: string; mode: 'preserve' | 'free' }
  | {
      type: 'vevavi.nodes.move';
      sessionId: string;
      positions: VevaviNodeMove[];
      expectedRevision?: number;
    }
  | { type: 'vevavi.moveNode'; sessionId: string; nodeId: string; position: Point; expectedRevision?: number }
  | {
      type: 'vevavi.nodeGeometry.report';
      sessionId: string;
      measurements: VevaviNodeGeometryMeasurement[];
    }
  | { type: 'vevavi.viewport.persist'; sessionId: string; viewport: VevaviViewport }
  | { type: 'vevavi.edge.connect'; sessionId: string; relations: { source: string; target: string }[] }
  | { type: 'vevavi.edge.disconnect'; sessionId: string; relations: { source: string; target: string }[] }
  | { type: 'vevavi.autoLayout'; sessionId: string }
  | { type: 'vevavi.undo'; sessionId: string }
  | { type: 'vevavi.redo'; sessionId: string }
  | { type: 'vevavi.history.restore'; sessionId: string; revisionId: string; direction: 'undo' | 'redo' }
  | { type: 'vevavi.group.create'; sessionId: string; title: string; nodeIds: string[]; position?: Point }
  | {
      type: 'vevavi.group.updateMembers';
      sessionId: string;
      assignments: { nodeId: string; groupId?: string | null }[];
    }
  | {
      type: 'vevavi.group.dropNode';
      sessionId: string;
      nodeId: string;
      position: Point;
      groupId: string | null;
      /** Cards that were dragged along, and keep their groups. */
      others?: VevaviNodeMove[];
    }
  | { type: 'vevavi.group.remove'; sessionId: string; groupIds: string[] }
  | { type: 'vevavi.group.setCollapsed'; sessionId: string; groupId: string; collapsed: boolean }
  | { type: 'vevavi.clipboard.copy'; sessionId: string; nodeIds: string[] }
  | { type: 'vevavi.clipboard.paste'; sessionId: string; placement: VevaviPastePlacement }
  | { type: 'vevavi.fragment.copy'; sessionId: string; nodeIds: string[]; clipboardId: string }
  | { type: 'vevavi.fragment.paste'; sessionId: string; clipboardId: string; placement?: VevaviPastePlacement }
  | { type: 'vevavi.transfer.import'; sessionId: string; document: unknown }
  | { type: 'artifact.version.restore'; sessionId: string; familyId: string; version: number }
  | {
      type: 'vevavi.directGenerateImage';
      sessionId: string;
      modelId: string;
      prompt: string;
      parameters: Record<string, string>;
      sourceNodeIds: string[];
      referenceNodeIds?: string[];
    }
  | {
      type: 'vevavi.directRemoveBackground';
      sessionId: string;
      targetNodeId: string;
      sourceNodeId: string;
      sourceVersionId: string;
      maskType: 'autoSubjectSegment' | 'custom';
      customMaskNodeId?: string;
      customMaskVersionId?: string;
      background: { type: 'hex'; value: string } | { type: 'preset'; id: number };
      batch: number;
    }
  | {
      type: 'vevavi.directExpandImage';
      sessionId: string;
      targetNodeId: string;
      sourceNodeId: string;
      sourceVersionId: string;
      width: number;
      height: number;
      fillLeft?: number;
      fillTop?: number;
      batch: number;
    }
  | ({ type: 'image.transform.run'; sessionId: string } & ImageTransform);
export type RuntimeCommandType = RuntimeCommand['type'];
export type RuntimeCommandOf<T extends RuntimeCommandType> = Extract<RuntimeCommand, { type: T }>;
export interface RuntimeCommandCompleted {
  status: 'completed';
  commandType: string;
  sessionId?: string;
  projectId?: string;
  vevaviId?: string;
  nodeIds?: string[];
  groupIds?: string[];
}
