import type { MigrationReport } from '../compatibility/migration.js';
import type {
  ArtifactFamilyDetail,
  ArtifactFamilyPage,
  AssetAccessDescriptor,
  AssetRef,
  MaterialLibraryOptions,
  MaterialLibraryPage,
} from './assets.js';
import type { MediaKind } from './foundation.js';
import type { VevaviClipboardFileSet, VevaviNodeFileLocation, VevaviTransferDocument } from './vevavi.js';
import type { ProjectFolder, WorkspaceCapabilities } from './workspace.js';

/** One file on a canvas, as a session asks for it. */
export interface ArtifactAccessQuestion {
  sessionId: string;
  itemId: string;
  assetRef: AssetRef;
}

export type RuntimeQuery =
  | { type: 'runtime.migration.report' }
  | { type: 'project.deletion.inspect'; projectId: string }
  | { type: 'project.folder.resolve'; projectId: string }
  | {
      type: 'artifact.library.list';
      sessionId: string;
      cursor?: number;
      limit?: number;
      query?: string;
      kind?: MediaKind;
      location?: 'on_vevavi' | 'off_vevavi';
    }
  | { type: 'artifact.family.get'; sessionId: string; familyId: string }
  | ({ type: 'artifact.access.resolve' } & ArtifactAccessQuestion)
  | { type: 'artifact.access.resolveMany'; questions: readonly ArtifactAccessQuestion[] }
  | ({ type: 'material.library.list'; sessionId: string } & MaterialLibraryOptions)
  | { type: 'material.library.access.resolve'; sessionId: string; versionId: string }
  | { type: 'vevavi.clipboard.files.resolve'; sessionId: string; clipboardId: string }
  | { type: 'vevavi.node.file.resolve'; sessionId: string; nodeId: string }
  | { type: 'vevavi.transfer.export'; sessionId: string }
  | { type: 'workspace.capabilities.get'; sessionId: string };

export type RuntimeMigrationReport = { resource: 'workspace-db' } & MigrationReport;

export interface RuntimeQueryAnswers {
  'runtime.migration.report': RuntimeMigrationReport;
  'project.deletion.inspect': { projectId: string; projectName: string; directory?: string; sessionIds: string[] };
  'project.folder.resolve': { id: string; name: string; folder?: ProjectFolder };
  'artifact.library.list': ArtifactFamilyPage;
  'artifact.family.get': ArtifactFamilyDetail;
  'artifact.access.resolve': AssetAccessDescriptor;
  /** One answer for each question, in order; nothing where the file cannot be had. Asked for alone, it says why. */
  'artifact.access.resolveMany': (AssetAccessDescriptor | undefined)[];
  'material.library.list': MaterialLibraryPage;
  'material.library.access.resolve': AssetAccessDescriptor;
  'vevavi.clipboard.files.resolve': VevaviClipboardFileSet;
  'vevavi.node.file.resolve': VevaviNodeFileLocation;
  'vevavi.transfer.export': VevaviTransferDocument;
  'workspace.capabilities.get': WorkspaceCapabilities;
}
